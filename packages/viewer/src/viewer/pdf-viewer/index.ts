export type { KeptView } from "./keptView";
export type { ViewerLayer } from "./layer";
export type { DragAutoScroll, FitKind, RenderSettings, ViewerEvents, ViewerOptions } from "./options";
export type { PageTurn } from "./pageChanges";
export { PdfViewer } from "./pdfViewer";
export type { PointOnPage } from "./viewerState";
