export { curvePoints, fontForResource, glyphPolygons } from "./rasterFont";
export {
  loadStandardFonts,
  missingStandardFonts,
  resetStandardFontSource,
  standardFaceKey,
  standardFontProgram,
  symbolCaptionGlyphs,
} from "./standardFonts";
