export * from "./dates";
export * from "./freeText";
export * from "./keptExtras";
export { popupElement } from "./kinds";
export type { MeasureLookup } from "./measure";
export { colourOperands, numberText } from "./values";
export * from "./writeElement";
