export { closeOpenDrawing } from "./closeDrawing";
export { openBytes, openNewFile } from "./openBytes";
export { openFile, openPdfDialog, openPdfFile, openPdfFiles } from "./openFiles";
export { type OpenRequest, runOnceOpen } from "./openInTurn";
export { openPdfUrl } from "./openUrl";
