export { OperatorListTransfer } from "./operatorListTransfer";
export {
  DEFAULT_RECYCLE_PLAN,
  type RecyclePlan,
  RendererRecycler,
  releasesAfterWorkerDraw,
} from "./rendererRecycler";
export { RenderStats } from "./renderStats";
