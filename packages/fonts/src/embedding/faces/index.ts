export { EmbeddedFace, type FaceKind, type GlyphPart, TYPE3_CODES } from "./embeddedFace";
export { type FaceDescriptor, type FaceParts, type FaceProgram, type Type3Parts, toUnicodeMap } from "./faceParts";
export { paddedLength, writeSfnt } from "./sfntWriter";
export { subsetCmap } from "./subsetCmap";
export { subsetTrueType, type TrueTypeSubset } from "./subsetTrueType";
export { unicodeTextOf } from "./unicodeText";
