export { type LabelPlacementCache, newLabelCache } from "./cache";
export * from "./lineFit";
export * from "./obstacles";
export type { LabelPlacementOptions } from "./options";
export { placeMeasureLabels } from "./placeMeasureLabels";
export * from "./requestExtras";
export * from "./sizes";
export * from "./types";
