export { activeDrawing, switchingTabs } from "./showing";
export { activate, close, cycle, installTabs, move, openInNewTab, replaceActive, tabsInstalled } from "./tabs";
