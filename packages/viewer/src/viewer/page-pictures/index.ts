export { settled } from "./bitmapCanvas";
export type { BuiltPage } from "./builtPage";
export { CanvasPool } from "./canvasPool";
export { FirstPaint } from "./firstPaint";
export { fillMemoryProbe } from "./memoryProbe";
export {
  backdropImages,
  buildPage,
  destroyPage,
  destroyPages,
  dropPictures,
  placePage,
} from "./pageElements";
export type { PageImage } from "./pictureSlot";
export { prerenderRequests } from "./prerendering";
export { requestBytes } from "./requestBytes";
export { showPicture, wantsPartial } from "./showPicture";
