export { levelRect, levelText } from "./levelText";
export { placeWordPictures, type WordPicture } from "./placeWordPictures";
export { planScanWords, replaceScanWords } from "./replaceScanWords";
export { guessScanFace } from "./scanFace";
export {
  diffScanWords,
  isScanTextBlock,
  type ScanWordChange,
  scanEditWords,
  scanWordsInLines,
} from "./scanWords";
export type { ScanEditOptions, ScanEditResult, ScanEditStyle } from "./typedEditPlan";
