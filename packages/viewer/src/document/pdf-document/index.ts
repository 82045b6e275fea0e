export type { NewDocumentOptions } from "./firstPages";
export type { PageSlot } from "./pageOrder";
export { type FirstPage, PdfDocument } from "./pdfDocument";
