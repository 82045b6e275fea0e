export { attachedFileAt, goToClipPage, playableClipAt, playSoundClip, refreshDocumentMedia } from "./documentMedia";
export { mediaFileName } from "./mediaFileName";
