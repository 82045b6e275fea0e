export { HighlightLayer, type HighlightStyle } from "./highlightLayer";
export { MarkupCanvasLayer, type MarkupLayerSettings } from "./markupCanvasLayer";
export type { LivePreview, MarkupPictures, MarkupSource, OwnLook } from "./markupSource";
