export { AbortError } from "../abortError";
export { type AdoptingDocument, adoptBytes } from "./adoptBytes";
export { cMapLoader, cmapBaseUrl } from "./dataFolders";
export { DocumentFile } from "./documentFile";
export { documentOpener } from "./openDrawing";
export { openPdfWithRenderer } from "./openPdfWithRenderer";
export { PasswordCancelledError } from "./passwordPrompt";
export { useSharedPdfWorker } from "./spareWorker";
export type {
  DocumentOptions,
  DrawingSource,
  OpenDrawingOptions,
} from "./types";
export { readWholeBytes } from "./wholeBytes";
export { workerBootstrap } from "./workerScript";
