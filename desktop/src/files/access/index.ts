export {
  atomicWrite,
  atomicWriteReleasing,
  clearAbandoned,
  type MayReplace,
  type RetryOptions,
  retryWhileBusy,
  type SavingPlace,
  saveErrorMessage,
  savingPlace,
  writeFlushed,
} from "./atomicWrite";
export { FileRegistry, pathKey } from "./fileRegistry";
export { FileTurns } from "./fileTurns";
export { asOnlyWriter } from "./onlyWriter";
export { displayName, isAcceptablePickedPath, isPdfPath, pdfPathsFromArgv } from "./paths";
export { placeNoOverwrite } from "./placeNoOverwrite";
export { copyPart, isWrittenOver, putInPlace } from "./putInPlace";
export { bufferBytes, MAX_FILE_BYTES, readPdf, statPdf } from "./reading";
export { suggestedFileName, withExtension } from "./saveNames";
export { behindLinks } from "./unfinishedFiles";
