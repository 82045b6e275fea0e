export type { BackdropPainter, CanvasContext } from "./canvas";
export { paintDrawingList } from "./paintDrawingList";
export { DataImageCache, drawPagePicture, type PictureData, type PictureSource } from "./pictures";
export { quadsDrawingList } from "./quads";
export { askedFontsSettled, canvasTextMeasurer, fontLoadsAsked } from "./textMeasurer";
