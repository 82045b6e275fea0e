import { readShortcutOverrides, type ShortcutOverrides } from "@app/model/shortcuts/overrides";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import type { ClientRect } from "../engine-access/operations/paging";
import type { CompareState } from "./compareState";
import type { TabList } from "./tabList";
import { readViewerSettings, type ViewerSettings } from "./viewerSettings";

/** What the interface shows around the drawing. Its points and boxes are those of the window, in pixels. */
export interface ViewerState {
  readonly settings: ViewerSettings;
  readonly shortcuts: ShortcutOverrides;
  readonly menu: ContextMenuState | null;
  readonly textSelection: TextSelectionState | null;
  readonly linkDialog: LinkDialogState | null;
  /** The link under the pointer. */
  readonly linkHover: LinkHover | null;
  /** A web link that waits for the user's consent. */
  readonly linkConfirm: { readonly uri: string } | null;
  readonly fileLink: FileLink | null;
  /** Marquee zoom: the mode, and the box while it is being dragged. */
  readonly marquee: boolean;
  readonly marqueeBox: ClientRect | null;
  readonly presentation: boolean;
  readonly readMode: boolean;
  readonly compare: CompareState | null;
  readonly tabs: TabList;
  readonly media: MediaLists;
  /** Something on the sheets of the drawing in front is damaged, or too much to be shown. */
  readonly isPartlyShown: boolean;
  /** The name of the open dialog. */
  readonly dialog: string | null;
  readonly help: boolean;
  /** The label of the text field that help was asked for. */
  readonly helpField: string | null;
  /** The sound that is played. Whoever clears it revokes the address. */
  readonly audio: { readonly url: string; readonly name: string } | null;
}

export interface ContextMenuState {
  readonly at: Point;
  readonly target: MenuTarget;
  readonly page: PageIndex | null;
  /** The point of the page under the pointer. */
  readonly pdf: Point | null;
  readonly linkId: string | null;
}

/** What a context menu is about. */
export type MenuTarget =
  | { readonly kind: "field"; readonly count: number }
  | { readonly kind: "page"; readonly canPaste: boolean; readonly pagesOff: boolean }
  | {
      readonly kind: "markup";
      /** Markups of one group count once. */
      readonly count: number;
      /** At least one is. */
      readonly locked: boolean;
      /** Others aren't: they can still be locked. */
      readonly partlyLocked?: true;
      readonly canGroup: boolean;
      readonly canUngroup: boolean;
      readonly canPaste: boolean;
      /** False when the user may not edit some of them, locked or not. */
      readonly mayEdit: boolean;
      readonly stampStatus?: string;
    }
  | { readonly kind: "text" }
  | { readonly kind: "link"; readonly editable: boolean; readonly web: boolean };

export interface TextSelectionState {
  readonly page: PageIndex;
  /** Characters of the page's text. */
  readonly start: number;
  readonly end: number;
  readonly text: string;
  /** Kept here: elsewhere the texts of other pages may take its place. */
  readonly pageText: PageText;
  readonly box: ClientRect;
}

export interface LinkDialogState {
  readonly mode: "text" | "markup" | "edit";
  readonly tab: "url" | "page";
  readonly uri: string;
  /** As it is typed. */
  readonly page: string;
  /** The link that is edited. */
  readonly linkId: string | null;
}

export interface LinkHover {
  readonly id: string;
  readonly label: string;
  /** Whether it leads to an address. */
  readonly web: boolean;
  /** Whether it is a markup of this drawing. */
  readonly editable: boolean;
  readonly box: ClientRect;
}

/** A link to another file that waits to be followed. */
export interface FileLink {
  readonly file: string;
  readonly page: PageIndex;
  readonly missing: boolean;
}

/** What the open drawing carries beside its sheets. */
export interface MediaLists {
  readonly scripts: readonly MediaScript[];
  readonly files: readonly MediaFile[];
  readonly sounds: readonly MediaSound[];
  readonly clips: readonly MediaClipRow[];
}

export interface MediaScript {
  readonly where: string;
  readonly source: string;
  /** The texts that it would show. */
  readonly alerts: readonly string[];
}

export interface MediaFile {
  readonly index: number;
  readonly name: string;
  readonly description: string;
  readonly size: number;
  readonly isPdf: boolean;
}

export interface MediaSound {
  readonly index: number;
  readonly name: string;
  readonly page: PageIndex;
  readonly rect: Rect;
}

export interface MediaClipRow {
  readonly index: number;
  readonly name: string;
  readonly kind: "richMedia" | "screen" | "movie" | "3d";
  readonly type: string;
  readonly page: PageIndex;
  readonly assets: readonly { readonly name: string; readonly size: number }[];
  readonly playable: boolean;
}

export const NO_MEDIA: MediaLists = Object.freeze({ scripts: [], files: [], sounds: [], clips: [] });

export function startViewerState(): ViewerState {
  return {
    settings: readViewerSettings(),
    shortcuts: readShortcutOverrides(),
    menu: null,
    textSelection: null,
    linkDialog: null,
    linkHover: null,
    linkConfirm: null,
    fileLink: null,
    marquee: false,
    marqueeBox: null,
    presentation: false,
    readMode: false,
    compare: null,
    tabs: { tabs: [], active: null },
    media: NO_MEDIA,
    isPartlyShown: false,
    dialog: null,
    help: false,
    helpField: null,
    audio: null,
  };
}
