export { freeTextDrawing } from "./freeText";
export { legendSymbolDrawing } from "./legendSymbol";
export { legendTableDrawing } from "./legendTable";
export { textMarkupDrawing } from "./textMarkups";
export { textNoteDrawing } from "./textNote";
