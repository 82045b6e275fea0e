/**
 * What the views over the sheet call elsewhere. One that isn't built yet is a promise; whoever builds it hands it on
 * here. `menus/features.ts` holds those that the menus need, too.
 */

import type { PageIndex } from "@quorvel/core/pageCounting";

export { followFileLink, pickLinkedFile } from "@app/commands/drawing-set/fileLinks";
export {
  attachedFileAt,
  goToClipPage,
  mediaFileName,
  playableClipAt,
  playSoundClip,
  refreshDocumentMedia,
} from "@app/commands/pages/media";
export { toolSetMenuItems } from "@app/ui/panels/markup-popup/toolSetMenu";

// src/commands/drawing-set

/** Goes to a page of another file of the set that is open; false when none is. */
export const followSetLink: (fileName: string, page: PageIndex) => boolean = () => false;
