export * from "./documentProperties";
export { encodePdfText, pdfDateText, pdfDateToXmp, xmlEscape } from "./metadataText";
export * from "./xmp";
