export {
  type EdgeScrollDrag,
  type EdgeScrollOptions,
  edgeScrollDrag,
  isAutoScrolling,
  stopEdgeScroll,
} from "./edgeScroll";
export { isEditable } from "./editable";
export { listenToInput } from "./listening";
export type { ViewerKey, ViewerPointer } from "./types";
export { toViewerPointer } from "./viewerPointer";
