export { type ImportedLayer, importLayerIntoFile, type LayerImport } from "./importAsLayer";
export { LAYER_LIMITS, type LayerFacts, type OrderEntry, readLayerFacts } from "./layerFacts";
