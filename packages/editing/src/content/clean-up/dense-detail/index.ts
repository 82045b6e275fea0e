export { type FlattenOptions, type FlattenReport, flattenDenseDetail, type RenderRequest } from "./flattenDenseDetail";
export { type SplitDetail, type SplitOptions, splitSmallDetail } from "./splitSmallDetail";
