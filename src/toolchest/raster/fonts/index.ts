export { curvePoints, fontForResource, glyphPolygons } from "./rasterFont";
export {
  loadStandardFonts,
  missingStandardFonts,
  resetStandardFontSource,
  symbolCaptionGlyphs,
} from "./standardFonts";
