export { curvePoints, fontForResource, glyphPolygons, type RasterFont } from "./rasterFont";
export {
  loadStandardFonts,
  missingStandardFonts,
  resetStandardFontSource,
  symbolCaptionGlyphs,
} from "./standardFonts";
