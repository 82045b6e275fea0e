export { readJsonSync, writeJson, writeJsonSync } from "./jsonFiles";
export { parseRecent, pushRecent, recentForPage, removeRecent } from "./recentList";
export { APP_BAR_HEIGHT, barColours, loadingColour, parseBarColours, readTheme, usesOverlayFrame } from "./windowLook";
export {
  MIN_SIZE,
  nextWindowPlace,
  parseWindowState,
  placeWindow,
  type WindowPlace,
  windowStateFile,
} from "./windowPlace";
