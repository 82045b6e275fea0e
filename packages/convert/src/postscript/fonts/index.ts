export { type FaceStyle, type ShownGlyph, type VectorFaces, type VectorFont, vectorFont } from "./vectorFont";
