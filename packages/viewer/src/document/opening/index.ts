export { cmapBaseUrl } from "./dataFolders";
export { openPdfWithRenderer } from "./openPdfWithRenderer";
