export type { ShownGlyph, VectorFaceStyle, VectorFaces, VectorFont } from "./types";
export { vectorFont } from "./vectorFont";
