/** Operations on the pages and the structure of whole PDF files: bytes in, bytes or a report out. */
export {
  embedStandardFonts,
  type StandardFontFiles,
  subsetFonts,
  subsetTrueType,
  trueTypeMetrics,
} from "./content/fonts";
export {
  downsample,
  type ImageDetail,
  type ImageOptions,
  type ImageResult,
  optimiseImages,
  psnr,
  scanImages,
} from "./content/pictures";
export {
  type AttachmentList,
  addAttachments,
  addPageAttachments,
  type EmbeddedAttachment,
  type FileToAttach,
  listAttachments,
  listAttachmentsIn,
  PAGE_ATTACH_LIMITS,
  PAGE_ATTACH_SIZE,
  type PageAttachment,
  pdfDateToIso,
  readAttachment,
  readPageAttachment,
  removeAttachments,
  removePageAttachment,
  setPageAttachmentRect,
} from "./files/attachments";
export * from "./files/combineFiles";
export * from "./files/document-facts";
export * from "./files/mediaClips";
export { type PdfSink, SINK_PART_BYTES, savePdfToSink } from "./files/pdfWriter";
export * from "./files/portfolio";
export * from "./files/splitFiles";
export {
  collectGarbage,
  fromPoints,
  isSignedFile,
  isSignedPdf,
  type LengthUnit,
  loadPdf,
  MAX_CHECK_BYTES,
  MAX_INPUT_BYTES,
  MAX_PAGE_SIDE,
  MIN_PAGE_SIDE,
  matchPaperSize,
  orient,
  PAPER_SIZES,
  PagesError,
  type PagesErrorCode,
  type PaperSize,
  POINTS_PER,
  severReferences,
  toPoints,
  validPageSize,
} from "./frame";
export * from "./hidden-information/sanitise";
export {
  applyLayerConfig,
  applyLayerVisibility,
  type LayerConfiguration,
  readLayerConfigs,
} from "./layers/layerConfigs";
export * from "./layers/layerEdits";
export * from "./layers/layerIds";
export * from "./layers/list-and-import";
export {
  type Destination,
  DestinationLookup,
  NAME_LIMITS,
  resolveDest,
} from "./navigation/destinations";
export * from "./navigation/named-destinations";
export * from "./navigation/outlines";
export * from "./navigation/pageActions";
export * from "./output/flatten";
export * from "./output/imposition";
export * from "./output/picturePages";
export {
  boxToFractions,
  buildPrintPdf,
  type CommentReply,
  type CommentSummaryEntry,
  inkBounds,
  type PixelBox,
  type PrintRequest,
  type PrintWatermark,
  printable,
} from "./output/print-pdf";
export * from "./output/stamps";
export {
  type AppliedPlan,
  applyPlan,
  applyPlanToDoc,
  extractPages,
  type PlanOptions,
  type PlanReport,
  pruneEmptyFields,
} from "./sequence/apply-plan";
export * from "./sequence/pageGeometry";
export * from "./sequence/pageLabels";
export * from "./sequence/pagePlan";
export * from "./sequence/pageRanges";
export * from "./size/audit-and-reduce";
export { type OptimiseOptions, type OptimiseReport, optimisePdf } from "./size/optimise";
export * from "./size/shrinkPictures";
export {
  cmykProfileInfo,
  makeCmm,
  PDFX_INTENT,
  PDFX_PROFILE_SHA256,
  srgbProfile,
} from "./standards/colour-profiles";
export * from "./standards/pdfA";
export * from "./standards/pdfX";
export * from "./standards/pdfXChecks";
export { type PdfXPart, type PressPart, standardName } from "./standards/pdfXStandards";
export * from "./standards/printCheck";
