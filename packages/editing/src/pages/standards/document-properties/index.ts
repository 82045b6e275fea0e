export * from "./documentProperties";
export { encodePdfText, pdfDateText, pdfDateToXmp } from "./metadataText";
export * from "./xmp";
