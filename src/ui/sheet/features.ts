/**
 * What the views over the sheet call elsewhere. One that isn't built yet is a promise; whoever builds it hands it on
 * here. `menus/features.ts` holds those that the menus need, too.
 */
import type { MenuRow } from "@app/ui/menus/contextMenuModel";
import type { LinkTarget } from "@quorvel/core/links/linkRecord";
import { notBuilt } from "@quorvel/core/notBuilt";

// src/ui/sheet/links

/** Links the selected text, or the first selected markup; false when there is none. */
export const addLinkFromSelection: (target: LinkTarget, mode: "text" | "markup") => boolean = notBuilt;
export const setLinkTarget: (linkId: string, target: LinkTarget) => void = notBuilt;
/** Checks the address once more before it opens. */
export const openWebLink: (address: string) => void = notBuilt;

// src/commands/drawing-set/fileLinks.ts: both follow `fileLink` of viewerStore, and clear it once they do

export const followFileLink: () => Promise<void> = notBuilt;
export const pickLinkedFile: () => void = notBuilt;

// src/commands/pages/media

export interface CarriedFile {
  readonly name: string;
  readonly bytes: Uint8Array;
}
/** Null when its drawing is no longer there. */
export const attachedFileAt: (index: number) => CarriedFile | null = notBuilt;
export const playableClipAt: (index: number) => (CarriedFile & { readonly mime: string }) | null = notBuilt;
export const goToClipPage: (index: number) => void = notBuilt;
/** A name that is safe to save under, with the ending of the media type. */
export const mediaFileName: (name: string, type: string) => string = notBuilt;

// src/ui/panels/markup-popup

/** The tool sets that the selected markups can be saved to. */
export const toolSetMenuItems: () => readonly MenuRow[] = notBuilt;
