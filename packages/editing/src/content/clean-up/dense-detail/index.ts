export {
  type DetailRenderRequest,
  type FlattenDetailOptions,
  type FlattenReport,
  flattenDenseDetail,
} from "./flattenDenseDetail";
export { type SplitDetail, type SplitDetailOptions, splitSmallDetail } from "./splitSmallDetail";
