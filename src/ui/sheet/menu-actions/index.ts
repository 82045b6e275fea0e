export { copySelectedText } from "./copySelectedText";
export { openFieldMenu, openPageMenu, openSelectionMenu, selectionTarget } from "./openMenus";
export { openTextMenu } from "./openTextMenu";
export { runMenuAction, selectionClientBox } from "./runMenuAction";
export { commentOnSelectedText, markTextEdit, markTextSelection, redactSelectedText } from "./textMarkups";
