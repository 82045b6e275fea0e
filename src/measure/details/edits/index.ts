export { canChangeMarkup } from "./editMeasurement";
export * from "./measureDetails";
export * from "./measurementScale";
export * from "./shapeEdits";
export * from "./takeoffInputs";
export * from "./toolInputs";
export * from "./typedInputs";
