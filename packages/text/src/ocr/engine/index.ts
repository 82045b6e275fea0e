export { OcrEngine, type OcrEngineParams, ocrEngineParams, ocrFolderUrl, startOcrEngine } from "./ocrEngine";
export { pageHasText } from "./pageHasText";
export {
  lineInkShare,
  type OcrMode,
  type OcrPageKind,
  ocrMinConfidence,
  ocrModeFor,
  pageKindFromLines,
} from "./pageKind";
export { drawPageForOcr, ocrReadPage, ocrRenderScale, type ReadPageOptions } from "./readPage";
export { ocrPrepOptions, prepareScanForOcr, releaseCanvases, unrotateOcrPoint } from "./scanPreparation";
