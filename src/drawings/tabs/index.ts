export { findTabOf } from "./pickedFile";
export { replacedFileNote } from "./replacedFile";
export { activeDrawing } from "./showing";
export { activate, close, cycle, installTabs, move, openInNewTab, tabsInstalled } from "./tabs";
