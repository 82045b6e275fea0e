export { walkContent } from "./contentWalk";
export { type DecodedImageSize, decodedImageSizes, drawingListPages } from "./drawingLists";
export { heavyPage } from "./heavyPages";
export { setImageAreaBudgeting } from "./imageAreas";
export { listTransferStats, startRecycling } from "./recycling";
export { drawAhead, render } from "./render";
export { RenderState } from "./renderState";
export type { DrawnDocument, RenderProgressOptions } from "./types";
