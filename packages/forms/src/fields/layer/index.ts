export { FileLooks } from "./fileLooks";
export { FormsLayer, type FormsLayerOptions } from "./formsLayer";
