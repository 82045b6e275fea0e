export {
  composeWordPicture,
  type WordPictureRequest,
  type WordPictureResult,
  wordPicturePlace,
} from "./composeWordPicture";
export { checkPOrLShape, deriveMissingLetters } from "./derivedLetters";
export { paperAround, patchPaperFromScan, roomToRight } from "./paperPatches";
