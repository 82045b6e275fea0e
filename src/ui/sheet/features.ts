/**
 * What the views over the sheet call elsewhere. `menus/features.ts` holds what the menus need, too.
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

/** Goes to a page of another file of the set that is open; false when none is, and no set can be opened. */
export const followSetLink: (fileName: string, page: PageIndex) => boolean = () => false;
