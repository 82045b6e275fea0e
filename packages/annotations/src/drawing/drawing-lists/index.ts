export { captionItem, readableAngle } from "./captions";
export { smoothInkStroke } from "./curves";
export { dynamicStampDrawing } from "./dynamicStamps";
export { gappedLinePath, labelTurnedOutside, lineLabelGap } from "./lines";
export { type DrawingListOptions, markupDrawingList } from "./markupDrawingList";
export { redactionDrawing } from "./redactionMarks";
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
