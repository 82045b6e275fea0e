export { startOcrEngine } from "./ocrEngine";
export { pageHasText } from "./pageHasText";
export { drawPageForOcr, ocrReadPage } from "./readPage";
export { releaseCanvases } from "./scanPreparation";
