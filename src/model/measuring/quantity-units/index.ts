export { colourName } from "./colourNames";
export * from "./labelUnits";
export * from "./measureTools";
export * from "./scaleRatios";
export * from "./texts";
export * from "./toolInputs";
export * from "./unitRules";
export * from "./volumes";
