/** Running steps over many files. The views that use it are loaded when they open. */
export { runActionOnOpenDrawing } from "./openDrawing";
export { BATES_NAME_LIMITS, batesPartNames, folderFileName } from "./outputNames";
export { batchReportCsv, batchSummary, batchTextReport, type FileRecord, fileSizeText } from "./records";
export { type BatchFile, type BatchProgress, checkBatchFiles } from "./runBatch";
export { desktopFolderSink, downloadSink, pickedFolderSink, type ResultSink, sweepStaleMarkers } from "./sinks";
export { TimeLeft } from "./timeLeft";
