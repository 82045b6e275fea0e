export { checkPdfX, type PdfXCheck, type PdfXCheckRule } from "./checkPdfX";
export { blockedRule, type PdfXReport, preflightX, preflightXDoc, reportOf, unknownStandard } from "./preflightX";
