export type { SignatureNote } from "./controls";
export { FileLooks, place } from "./fileLooks";
export { FormsLayer, type FormsLayerOptions } from "./formsLayer";
