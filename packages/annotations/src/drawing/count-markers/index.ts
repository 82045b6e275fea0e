export { countLabelWidth } from "../../measuring/labels/captions/labelSizes";
export * from "./countMarkerDrawing";
export * from "./countStyle";
export * from "./countSummary";
export { haloText, labelTextItem } from "./haloText";
export * from "./symbols";
