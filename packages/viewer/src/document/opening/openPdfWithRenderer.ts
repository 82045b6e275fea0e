import { PdfDocument } from "../pdf-document/pdfDocument";
import { documentOpener } from "./openDrawing";

/** Opens a drawing. Fails with `AbortError`, `PasswordCancelledError` or the renderer's error, and leaves nothing running. */
export const openPdfWithRenderer = documentOpener((renderer, options) => PdfDocument.create(renderer, options));
