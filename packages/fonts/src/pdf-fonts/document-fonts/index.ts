export { type DocumentFont, fontCharWidth, surrogatePairCode } from "./documentFont";
export { cachedEmbeddedCMap } from "./embeddedCMaps";
export { dropDocumentFonts, FONT_CACHE_LIMITS, fontReadBudget, readFontStream } from "./fontCache";
export { readFontFile2, type TrueTypeFile } from "./fontPrograms";
export { documentFont, readPdfFont } from "./readPdfFont";
export {
  type CaptionFont,
  STANDARD_FONT_ABBREVIATIONS,
  type StandardFontName,
  standardFaceOf,
  usableCaptionFont,
} from "./standardFace";
export { addSupplementaryCodes } from "./type0Font";
export { readWidthArray } from "./widthArrays";
