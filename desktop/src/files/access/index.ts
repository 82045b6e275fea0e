export { atomicWrite, atomicWriteReleasing, type RetryOptions, saveErrorMessage } from "./atomicWrite";
export { FileRegistry, pathKey } from "./fileRegistry";
export { FileTurns } from "./fileTurns";
export { displayName, isAcceptablePickedPath, isPdfPath, pdfPathsFromArgv } from "./paths";
export { bytesOf, MAX_FILE_BYTES, readPdf, statPdf } from "./reading";
export { suggestedFileName, withExtension } from "./saveNames";
