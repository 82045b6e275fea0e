export { closeTopmost, installMenuCommands, runCommand, showTextSearch, toggleArcNext } from "./runCommand";
export { setShortcuts, setViewerSetting, shortcutCommands } from "./settings";
export { handleViewKey, zoomKeyCommands } from "./viewKeys";
