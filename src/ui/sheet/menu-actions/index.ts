export { copySelectedText } from "./copySelectedText";
export { openMenuByKey, openTextMenu } from "./menuKey";
export { openFieldMenu, openPageMenu, openSelectionMenu, selectionTarget } from "./openMenus";
export { runMenuAction, selectionClientBox } from "./runMenuAction";
export { commentOnSelectedText, markTextEdit, markTextSelection, redactSelectedText } from "./textMarkups";
