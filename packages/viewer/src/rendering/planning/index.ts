export {
  backdropFromCache,
  coverageFraction,
  covers,
  regionKey,
  requestKey,
  sameWholeRequest,
} from "./comparing";
export { type CullCounter, cullFilter, regionCullBox } from "./culling";
export { FirstClaim } from "./firstClaim";
export {
  clampPixelRatio,
  growRect,
  pagePixels,
  planRenders,
  type RenderPlanOptions,
} from "./planRenders";
export {
  type AllocatedCanvas,
  allocateRenderCanvas,
  type PixelRect,
  pixelRect,
  transparentCanvasOf,
} from "./renderCanvas";
export type { RenderRequest, RenderResult } from "./types";
