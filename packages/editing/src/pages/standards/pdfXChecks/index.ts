export { CHECK_NOTICE, checkPdfX, checkPdfXDoc, type PdfXCheck, type PdfXCheckRule } from "./checkPdfX";
export { type PdfXReport, preflightX, preflightXDoc } from "./preflightX";
