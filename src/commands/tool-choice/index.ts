export { applyToolToEngine } from "@app/state/engine-access";
export {
  cameWithTab,
  chooseRibbonTab,
  chooseTool,
  installToolMemory,
  setSnapModes,
  setTextFont,
  setToolStyle,
} from "./chooseTool";
export {
  isMeasureTool,
  isToolOfTab,
  type RibbonTabInfo,
  ribbonTabs,
  tabOfTool,
  tabTools,
  toolsById,
  toolsByKey,
} from "./ribbonTabs";
export { exportSavedTools, importToolsFile, saveCurrentTool, setSavedTools } from "./savedTools";
export { stampStatuses, swatchColours } from "./styleOffers";
