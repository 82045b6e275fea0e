export { daFill } from "./fieldLooks";
export { type FlattenOptions, type FlattenResult, flattenDoc, flattenPdf, MAX_FLATTEN_ANNOTS } from "./flatten";
export { MAX_PLACEMENT, noRotateMatrix, placementMatrix } from "./placement";
