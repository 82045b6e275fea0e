export { derivedLabel, hasDerivedLabel } from "./derivedLabel";
export { type DisplayUnitChooser, setDefaultDisplayUnit } from "./displayUnit";
export { markupQuantity } from "./markupQuantity";
export { areaOutline, type BulgedPoints, circleRadius } from "./outlines";
export * from "./pdfViewports";
export * from "./texts";
export * from "./types";
export * from "./viewports";
