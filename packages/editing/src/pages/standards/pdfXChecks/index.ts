export { checkPdfX, type PdfXCheck, type PdfXCheckRule } from "./checkPdfX";
export { type PdfXReport, preflightX, preflightXDoc } from "./preflightX";
