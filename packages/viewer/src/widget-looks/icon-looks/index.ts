export type { Box, CaptionLayout, CaptionPlacement } from "./captionBox";
export { captionLayout, DEFAULT_CAPTION_FONT } from "./captionLayout";
export { captionOperand, cleanCaption, latin1Text, pdfLiteralText } from "./captionText";
export { captionWidth } from "./captionWidth";
export { fillColourOp, iconLookContent, strokeColourOp, widgetNumber } from "./iconLookContent";
export { iconLookForm, refText, rotationFormMatrix } from "./iconLookForm";
export { WIDGET_LIMITS } from "./limits";
export { annotationOperatorFilter } from "./operatorFilter";
export { type AppearanceSlots, trimAppearanceCache, widgetCanvasCount, widgetRenderScale } from "./pictures";
export { readWidgetLook } from "./readWidgetLook";
export {
  loadSymbolFaces,
  type SymbolFontName,
  type SymbolGlyph,
  type SymbolGlyphSource,
  setSymbolGlyphSource,
  symbolCaptionGlyphs,
} from "./symbolGlyphs";
export { canDrawIcons, needAppearancesSet, readMkColour, readNumberArray, streamRefOf } from "./values";
export { verticalCaptionLayout } from "./verticalLayout";
