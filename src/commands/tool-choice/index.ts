export { applyToolToEngine } from "@app/state/engine-access";
export {
  chooseRibbonTab,
  chooseTool,
  installToolMemory,
  isOnlyOffered,
  offerTool,
  setSnapModes,
  setTextFont,
  setToolStyle,
  takeUpLastTool,
} from "./chooseTool";
export {
  isToolOfTab,
  type RibbonTabInfo,
  ribbonTabs,
  tabOfTool,
  tabTools,
  toolsById,
} from "./ribbonTabs";
export { exportSavedTools, importToolsFile, saveCurrentTool, setSavedTools } from "./savedTools";
export { stampStatuses, swatchColours } from "./styleOffers";
