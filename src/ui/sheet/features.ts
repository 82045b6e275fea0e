/**
 * What the views over the sheet call elsewhere. One that isn't built yet is a promise; whoever builds it hands it on
 * here. `menus/features.ts` holds those that the menus need, too.
 */

import type { EngineHandles } from "@app/state/engine-access";
import { notBuilt } from "@quorvel/core/notBuilt";
import type { PageIndex } from "@quorvel/core/pageCounting";

export { followFileLink, pickLinkedFile } from "@app/commands/drawing-set/fileLinks";
export { toolSetMenuItems } from "@app/ui/panels/markup-popup/toolSetMenu";

// src/commands/drawing-set

/** Goes to a page of another file of the set that is open; false when none is. */
export const followSetLink: (fileName: string, page: PageIndex) => boolean = () => false;

// src/commands/pages/media

/** Reads what the drawing carries beside its sheets into `media` of viewerStore. */
export const refreshDocumentMedia: (handles: EngineHandles) => Promise<void> = async () => {};
export const playSoundClip: (index: number) => void = notBuilt;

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
