export { FileLooks, place } from "./fileLooks";
export { FormsLayer, type FormsLayerOptions } from "./formsLayer";
