export type { NewDocumentOptions } from "./firstPages";
export type { PageSlot } from "./pageOrder";
export { PdfDocument } from "./pdfDocument";
