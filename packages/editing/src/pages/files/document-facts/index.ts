export type { CheckRule, PdfAPart } from "./checkReport";
export { type DocumentFacts, hasSignature, readDocumentFacts } from "./documentFacts";
export { type PdfAReport, type PreflightOptions, preflight, preflightDoc } from "./preflight";
