export {
  builtOperatorLists,
  buttonStateOf,
  pageProxyId,
  type RenderProgress,
  rendererWorkerOf,
  renderProgress,
} from "./innerState";
export { handOverInSlices } from "./listHandover";
export { loadRenderer, RENDERER_PRELUDES, RENDERER_WORKER_SCRIPT } from "./library";
export { sendChunkBudget, sendImageArea } from "./memoryHints";
export { COMMON_OBJECT_PREFIX, OPERATION } from "./operations";
export * from "./types";
export { newWorkerLike, swapRendererWorker } from "./workerSwap";
export {
  type MessageChannelHandler,
  OPERATOR_LIST_MESSAGE,
  type OperatorListChunk,
  type RendererWorker,
} from "./workers";
