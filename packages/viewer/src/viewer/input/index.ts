export { type EdgeScrollDrag, edgeScrollDrag, isEdgeScrolling, stopEdgeScroll } from "./edgeScroll";
export { isEditable } from "./editable";
export { listenToInput } from "./listening";
export type { EdgeScrollOptions } from "./runningEdgeScroll";
export type { ViewerKey, ViewerPointer } from "./types";
export { toViewerPointer } from "./viewerPointer";
