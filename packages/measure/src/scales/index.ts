export * from "./drawingScale";
export * from "./lengthText";
export * from "./pdfMeasure";
export * from "./scale";
export * from "./scaleRegistry";
export * from "./scaleText";
