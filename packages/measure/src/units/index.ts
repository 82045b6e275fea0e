export * from "./format";
export { plainFractions } from "./fractionGlyphs";
export * from "./parse";
export { defaultPrecision, type NumberStyle, normalisePrecision, type Precision } from "./precision";
export * from "./significant";
export * from "./units";
