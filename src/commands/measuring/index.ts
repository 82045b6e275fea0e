export { showsMeasureDetails } from "@app/state/floatingSurfaces";
export * from "./choices";
export * from "./detailFields";
export { rescaleWithMarkups } from "./pageScaleStep";
export * from "./placesInBounds";
export * from "./precision";
export * from "./scaleMenu";
export * from "./typedLengths";
