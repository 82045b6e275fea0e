export { type CidHeights, type CidWidths, cidHeights, cidWidths } from "./cidWidths";
export { FALLBACK_FONT } from "./fallbackFont";
export { fontFromDict } from "./fontFromDict";
export type { FontInfo, VerticalMetrics } from "./fontInfo";
export { descriptorMetrics } from "./fontSource";
export { glyphNameText, standardFontFor } from "./glyphNames";
export { FontCache, ResourceScope } from "./resourceScope";
