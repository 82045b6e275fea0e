export { curvePoints, fontForResource, glyphPolygons } from "./rasterFont";
export {
  loadStandardFonts,
  missingStandardFonts,
  resetStandardFontSource,
  standardCaptionGlyphs,
  standardFaceKey,
  standardFontProgram,
} from "./standardFonts";
