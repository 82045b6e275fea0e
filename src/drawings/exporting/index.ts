export { downloadBlob, drawingBaseName, type KeptFile, keepCsv, keepFile } from "./downloads";
export {
  allMarkupsHidden,
  countHiddenMarkups,
  countHiddenMarkupsStrict,
  hiddenLeftOutText,
  hiddenMarkupIdSet,
  hiddenStaysSigned,
  hideModeOfView,
  recordsForExport,
  recordsOnceRead,
  signedCopyWarning,
} from "./hiddenMarkups";
export {
  copyOfOpenPdf,
  downloadWithMarkups,
  hiddenPdfLayers,
  type PdfCopy,
  shownContentOfOpenPdf,
  withShownLayers,
} from "./pdfCopies";
export { drawingAheadOf, presentBytes, presentContent, presentFile, presentFiles } from "./presentFiles";
export { exportMarkupsXfdf, hasFileOf, loadXfdfFile, saveMarkups, saveMarkupsAsXfdf } from "./saveMarkups";
export { agreesToBreak } from "./signatureWarning";
export { downloadMarkupsCsv, downloadMarkupsSummary, downloadMeasurementSummary, summaryHooks } from "./summaries";
