export { daFill } from "./fieldLooks";
export { type FlattenOptions, type FlattenResult, flattenPdf } from "./flatten";
export { noRotateMatrix, placementMatrix } from "./placement";
