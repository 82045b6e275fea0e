export { cssFont } from "./cssFont";
export { interTable, type MetricsFamily, metricsFamily, table } from "./families";
export { type FontSpec, fontWeight } from "./fontSpec";
export { setTextMeasurer, type TextMeasurer, textWidth, withBuiltInWidths } from "./installedMeasurer";
export { kerningFace, kerningOf, kerningPair } from "./kerning";
export { standardTextWidth } from "./standardWidth";
