export { type DownloadProgress, downloadSessionZip } from "./downloadSessionZip";
export { saveReport } from "./reports";
export { revitViewports } from "./revitViewports";
