export { closeTopmost, findText, installMenuCommands, runCommand, toggleArcNext } from "./runCommand";
export { setShortcuts, setViewerSetting, shortcutCommands } from "./settings";
export { handleViewKey, zoomKeyCommands } from "./viewKeys";
