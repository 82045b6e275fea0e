export { countPdfPages } from "./countPdfPages";
export * from "./limits";
export { matchingIndexes } from "./matchingIndexes";
export { RecentList } from "./recentList";
export {
  addFilesToSet,
  type CountedFile,
  matchSetEntries,
  moveSetEntry,
  newSetFromFiles,
  type ReorderedSet,
  removeSetEntry,
} from "./setEditing";
export { isSetFileTooLarge, parseSetFile, type SetFileResult, setFileName, writeSetFile } from "./setFileFormat";
export { findSheet, pagesOfSet, setPageAt, setPageOf } from "./setPages";
export { fileNameOf, findSetEntryByLink, isSafeSetPath, isSetPdfPath, relativeSetPath } from "./setPaths";
export { cleanSetText } from "./setText";
export { mergeSheetInfo, type SheetChange, setSheetInfo } from "./sheetEditing";
export { type SheetBookmark, sheetNumberInText, sheetsFromPageLabels } from "./sheetGuesses";
export type * from "./types";
export { type WheelMovement, type WheelState, wheelCrossing } from "./wheelCrossing";
