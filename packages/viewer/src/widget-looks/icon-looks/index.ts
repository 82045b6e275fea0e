export { captionLayout, DEFAULT_CAPTION_FONT } from "./captionLayout";
export { captionOperand, cleanCaption, pdfLiteralText, withLatin1Only } from "./captionText";
export { buttonCaptionWidth } from "./captionWidth";
export { fillColourOp, iconLookContent, widgetNumber } from "./iconLookContent";
export { iconLookForm, refText } from "./iconLookForm";
export { WIDGET_LIMITS } from "./limits";
export { annotationOperatorFilter } from "./operatorFilter";
export { type AppearanceSlots, trimAppearanceCache, widgetCanvasCount, widgetRenderScale } from "./pictures";
export { readWidgetLook } from "./readWidgetLook";
export {
  loadSymbolFaces,
  type SymbolGlyphSource,
  setSymbolGlyphSource,
  symbolCaptionGlyphs,
} from "./symbolGlyphs";
export { canDrawIcons, needAppearancesSet } from "./values";
