export { pdfFromImages, type SourceFile } from "./imagePages";
export * from "./limits";
export { DocumentPictures, newDocument } from "./newDocument";
export * from "./packageXml";
export { type CreateKind, createKind, type ImageInfo, imageInfo } from "./pictureFiles";
export { ZipError, ZipPackage } from "./zipPackage";
