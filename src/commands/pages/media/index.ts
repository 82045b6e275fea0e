export {
  attachedFileAt,
  goToClipPage,
  listDocumentMedia,
  playableClipAt,
  playSoundClip,
  refreshDocumentMedia,
} from "./documentMedia";
export { mediaFileName } from "./mediaFileName";
