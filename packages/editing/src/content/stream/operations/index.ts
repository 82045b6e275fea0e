export * from "./contentOp";
export { ContentOpReader, parseContentStream } from "./parseContentStream";
export { formatOperand, formatPdfName, formatPdfNumber, formatPdfString, serializeContent } from "./serializeContent";
