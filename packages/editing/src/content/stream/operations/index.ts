export * from "./contentOp";
export { parseContentStream } from "./parseContentStream";
export { formatOperand, formatPdfName, formatPdfNumber, formatPdfString, serializeContent } from "./serializeContent";
