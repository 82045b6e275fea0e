export { levelRect, levelText } from "./levelText";
export { placeWordPictures, type WordPicture } from "./placeWordPictures";
export { planScanWords, replaceScanWords } from "./replaceScanWords";
export { guessScanFace } from "./scanFace";
export { diffScanWords, isScanTextBlock, scanEditWords, scanWordsInLines } from "./scanWords";
export type { ScanEditOptions, ScanEditStyle } from "./typedEditPlan";
