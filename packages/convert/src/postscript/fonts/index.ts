export { type ShownGlyph, type VectorFaceStyle, type VectorFaces, type VectorFont, vectorFont } from "./vectorFont";
