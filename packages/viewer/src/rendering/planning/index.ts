export {
  backdropFromCache,
  coverageFraction,
  covers,
  regionKey,
  requestKey,
  sameWholeRequest,
} from "./comparing";
export { type CullBox, type CullCounter, cullFilter, regionCullBox } from "./culling";
export { FirstClaim } from "./firstClaim";
export {
  clampPixelRatio,
  growRect,
  pagePixels,
  planRenders,
  type RenderFrame,
  type RenderPlanOptions,
} from "./planRenders";
export {
  type AllocatedCanvas,
  allocateRenderCanvas,
  type CanvasLimits,
  canvasDraws,
  isLargeCanvas,
  type PixelRect,
  pixelRect,
  transparentCanvasOf,
} from "./renderCanvas";
export type { RenderRequest, RenderResult } from "./types";
