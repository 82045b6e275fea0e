export { importLayerIntoFile } from "./importAsLayer";
export { LAYER_LIMITS } from "./layerFacts";
