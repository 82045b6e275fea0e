import type { Turn } from "@app/state/drawing/turns";
import { Store } from "@app/state/store";
import type { DetailPattern, PatternMatch } from "@app/widgets/view-aids/findPatterns";
import type { Annotation, RedactMarkup } from "@quorvel/annotations/model/markupRecord";
import type { Colour, Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PathObject, PictureObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import { defaultTextStyle, type TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import type { TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { type OpOptions, op } from "../../pages/command-frame/op";
import { dropContentHandle } from "../contentHandle";

/** A text or a picture of the page that people choose and change. */
export type ContentObject = TextBlock | PictureObject;

/** What new redaction marks have written over their place. */
export interface OverlayLook {
  readonly text: string;
  readonly fontSize: number;
  /** Both as "#rrggbb". */
  readonly textColour: string;
  readonly fill: string;
  readonly align: "left" | "centre" | "right";
  /** Fills the whole area with the text. */
  readonly repeat: boolean;
}

/** A place in the text of a page, or of a markup or a field on it. */
export interface SearchResult extends PatternMatch {
  readonly key: string;
  readonly page: PageIndex;
  /** Where it stands, for what is no text of the page itself. */
  readonly quads?: readonly Quad[];
  /** With `quads`, the markups of the page as they were searched. */
  readonly markups?: readonly Annotation[];
}

/** The search for what has to go. */
export interface RedactionSearchState {
  /** Words parted by commas, or with `regex` one regular expression. */
  readonly terms: string;
  /** In the order in which they were chosen. */
  readonly patterns: readonly DetailPattern[];
  readonly regex: boolean;
  readonly results: readonly SearchResult[];
  /** The keys of results. */
  readonly picked: readonly string[];
  readonly busy: boolean;
  readonly error: string | null;
  /** A search has ended, and its results aren't used up. */
  readonly ran: boolean;
}

export interface ChosenObject {
  readonly page: PageIndex;
  readonly object: ContentObject;
}

export interface ChosenPaths {
  readonly page: PageIndex;
  readonly object: PathObject;
  /** Further ones, in the order in which they were chosen. */
  readonly extra: readonly PathObject[];
}

/** The text field over the page. */
export interface TextEditorState {
  /** Another one for each time that the field opens. */
  readonly opening: number;
  readonly page: PageIndex;
  /** The page's own name, which goes along when pages move. */
  readonly pageId: string | undefined;
  /** Null for a new text. */
  readonly block: TextBlock | null;
  /** What the block fills, or what was drawn for a new text. */
  readonly box: Rect;
  readonly style: TextStyle;
  /** Where it differs from the block's: what was typed before and could not be written. */
  readonly text?: string;
  /** Where the person goes on typing; without it at the end, or with all of the block's text selected. */
  readonly caret?: number;
}

export interface SnippedArea {
  readonly page: PageIndex;
  readonly rect: Rect;
}

/** The state of redaction and of the tools that change what a page shows. */
export interface PageEditState {
  /** The redaction marks of the drawing in front, in the order of its markups. */
  readonly marks: readonly RedactMarkup[];
  /** The text under each text mark, by the mark's id; empty while it is read. */
  readonly previews: ReadonlyMap<string, string>;
  readonly overlay: OverlayLook;
  readonly pageDialog: boolean;
  /** The marks that the person is asked about before they are applied. */
  readonly confirm: readonly string[] | null;
  readonly search: RedactionSearchState;
  /** The label of the work that runs. */
  readonly busy: string | null;
  readonly selected: ChosenObject | null;
  readonly path: ChosenPaths | null;
  readonly editing: TextEditorState | null;
  /** Of new texts, with the size in points of paper. */
  readonly textStyle: TextStyle;
  readonly snip: SnippedArea | null;
  /** How many columns a vertical text that is being drawn would have, and where the pointer is in the window. */
  readonly regionColumns: (Point & { readonly n: number }) | null;
  readonly snipOpt: { readonly scale: "screen" | "2x" | "dpi300"; readonly format: "png" | "jpeg" };
}

const NEW_TEXT_COLOUR: Colour = { r: 16, g: 24, b: 40, a: 1 };

export const pageEditStore = new Store<PageEditState>({
  marks: [],
  previews: new Map(),
  overlay: { text: "", fontSize: 18, textColour: "#ff0000", fill: "#000000", align: "left", repeat: false },
  pageDialog: false,
  confirm: null,
  search: {
    ...{ terms: "", patterns: [], regex: false, results: [], picked: [] },
    ...{ busy: false, error: null, ran: false },
  },
  busy: null,
  selected: null,
  path: null,
  editing: null,
  textStyle: { ...defaultTextStyle, size: 12, colour: NEW_TEXT_COLOUR },
  snip: null,
  regionColumns: null,
  snipOpt: { scale: "screen", format: "png" },
});

/**
 * Runs one change of what the pages show, as a page command: the drawing stays in front meanwhile. Undefined when it was
 * not done: other work was busy, or it failed, which the person is told.
 */
export async function runBusy<Result>(
  label: string,
  work: (turn: Turn) => Promise<Result>,
  options?: OpOptions,
): Promise<Result | undefined> {
  if (pageEditStore.get().busy) return undefined;
  pageEditStore.set({ busy: label });
  const results: Result[] = [];
  try {
    const isDone = await op(
      label,
      async (turn) => {
        results.push(await work(turn));
      },
      options,
    );
    if (isDone) return results[0];
    dropContentHandle(); // the work may have stopped half-way through the loaded copy
    return undefined;
  } finally {
    pageEditStore.set({ busy: null });
  }
}
