export type { PageSlot } from "./pageOrder";
export { type NewDocumentOptions, PdfDocument } from "./pdfDocument";
