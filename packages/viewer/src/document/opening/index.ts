export { AbortError } from "../abortError";
export { type AdoptingDocument, adoptBytes } from "./adoptBytes";
export { cMapLoader, cmapBaseUrl, pdfSource } from "./dataFolders";
export { type Derivation, DocumentFile } from "./documentFile";
export { documentOpener } from "./openDrawing";
export { openPdfWithRenderer } from "./openPdfWithRenderer";
export { PasswordCancelledError } from "./passwordPrompt";
export { useSharedPdfWorker } from "./spareWorker";
export type {
  CreateDocument,
  DeriveDocument,
  DocumentOptions,
  DrawingSource,
  OpenedDocument,
  OpenOptions,
} from "./types";
export { readWholeBytes, type WholeReadOptions } from "./wholeBytes";
export { workerBootstrap } from "./workerScript";
