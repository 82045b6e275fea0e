export { BoundedReader } from "./boundedReader";
export {
  type CjkRegion,
  cjkRegionOfCMapName,
  cjkRegionOfFontName,
  cjkRegionOfOrdering,
  familyFromFontName,
} from "./cjkRegions";
export {
  CJK_FACE_FILES,
  cjkFaceFolder,
  type FaceLoader,
  loadCjkFallbackFaces,
  pageFaceLoader,
} from "./fallbackFaces";
export { type VerticalOrientation, verticalOrientation } from "./orientation";
export {
  type CjkFontTraits,
  cjkFontTraits,
  hasEmbeddedFontFile,
  pageCjkFonts,
} from "./pageCjkFonts";
export { findGsubTable, readCoverage, readSingleSubstitutions, VERTICAL_FORM_LIMITS } from "./substitutions";
export { readVerticalForms, type VerticalForms, verticalGlyph } from "./verticalForms";
