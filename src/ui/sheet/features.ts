/**
 * What the views over the sheet call elsewhere. `menus/features.ts` holds what the menus need, too.
 */
export { followFileLink, pickLinkedFile } from "@app/commands/drawing-set/fileLinks";
export { followSetLink } from "@app/commands/drawing-set/open-set";
export {
  attachedFileAt,
  goToClipPage,
  listDocumentMedia,
  mediaFileName,
  playableClipAt,
  playSoundClip,
  refreshDocumentMedia,
} from "@app/commands/pages/media";
export { toolSetMenuItems } from "@app/ui/panels/markup-popup/toolSetMenu";
