export type { PageSlot } from "./pageOrder";
export { type CreateOptions, PdfDocument } from "./pdfDocument";
