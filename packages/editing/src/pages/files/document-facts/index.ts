export type { CheckRule } from "./checkReport";
export { type DocumentFacts, hasSignature, readDocumentFacts } from "./documentFacts";
export { type PdfAPart, type PdfAReport, type PreflightOptions, preflight, preflightDoc } from "./preflight";
