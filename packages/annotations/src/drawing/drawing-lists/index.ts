export { captionItem, readableAngle } from "./captions";
export { smoothInkStroke } from "./curves";
export { gappedLinePath, labelTurnedOutside, lineLabelGap } from "./lines";
export { type DrawingListOptions, markupDrawingList } from "./markupDrawingList";
export {
  lineEndingItem,
  markupFill,
  markupHatch,
  markupStroke,
  pathItem,
  shapeItems,
  showsMeasureCaption,
} from "./shapes";
export type * from "./types";
