export { takePaths } from "./answers-ahead/pathTexts";
export { watchContentSize } from "./contentSize";
export { FrameCanvas } from "./frameCanvas";
export {
  builtOperatorLists,
  buttonStateOf,
  pageProxyId,
  parsingWorkerOf,
  type RenderProgress,
  rendererWorkerOf,
  renderProgress,
  stopParsing,
} from "./innerState";
export { loadRenderer, RENDERER_PRELUDES, RENDERER_WORKER_SCRIPT } from "./library";
export { handOverInSlices } from "./listHandover";
export { withPackedPaths } from "./listPacking";
export { sendChunkBudget, sendImageArea } from "./memoryHints";
export { followStreams } from "./openStreams";
export { COMMON_OBJECT_PREFIX, LINE_OPERATION, OPERATION, PATH_PAINTING } from "./operations";
export { PathUnpacker } from "./packedPaths";
export * from "./types";
export { newWorkerLike, swapRendererWorker } from "./workerSwap";
export type { RendererWorker } from "./workers";
