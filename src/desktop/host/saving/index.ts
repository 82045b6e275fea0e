export { exportXfdfToDisk, keepAllDrawings, saveAllDrawings, saveDrawing, saveDrawingAs } from "./saveDrawing";
export { noteSaveTimes, type SaveTiming } from "./saveTimes";
export { runShellCommand } from "./shellCommands";
