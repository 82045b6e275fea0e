export * from "./documentProperties";
export { encodePdfText, pdfDateToXmp, xmlEscape } from "./metadataText";
export * from "./xmp";
