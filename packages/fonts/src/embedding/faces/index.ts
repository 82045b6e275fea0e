export { EmbeddedFace, type FaceKind, type GlyphPart, TYPE3_CODES } from "./embeddedFace";
export type { FaceDescriptor, FaceParts, FaceProgram, Type3Parts } from "./faceParts";
export { subsetCmap } from "./subsetCmap";
export { subsetTrueType, type TrueTypeSubset } from "./subsetTrueType";
export { unicodeTextOf } from "./unicodeText";
