export { formatCell } from "./numberFormats";
export { pdfFromXlsx } from "./pdfFromXlsx";
export { readXlsx, type SheetModel } from "./readXlsx";
