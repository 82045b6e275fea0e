export {
  arrangeSelected,
  chosenLines,
  clearChoice,
  deleteChosenLines,
  deleteSelectedObject,
  moveChosenLines,
  moveLines,
  moveObject,
  recolourChosenLines,
  resizeImage,
  restyleSelectedText,
  setTextWidth,
} from "./chosenObjects";
export { canTurnVertical, editableText, editorDirection, textFacesFor } from "./editedText";
export { canEditText } from "./scannedText";
export { closeTextEditor, noteTyping, openTextEditor } from "./textEditor";
export { commitTextEdit, type TypedText } from "./typedText";
export { editorColumnHeight, verticalColumnCount } from "./verticalBoxes";
