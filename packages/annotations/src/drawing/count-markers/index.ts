export * from "../../model/data-records/countStyle";
export * from "../../model/quantities/countSummary";
export { countLabelWidth } from "../captions/labelSizes";
export * from "./countMarkerDrawing";
export { haloText, labelTextItem } from "./haloText";
export * from "./symbols";
