export * from "../../model/kept-extras/keptExtras";
export { daFontName } from "../../model/moves-and-reactions/daFontName";
export { colourOperands, numberText } from "../../model/numberTexts";
export * from "./dates";
export * from "./freeText";
export { popupElement } from "./kinds";
export type { MeasureLookup } from "./measure";
export * from "./writeElement";
