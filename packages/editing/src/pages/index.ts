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
export {
  type Destination,
  DestinationLookup,
  NAME_LIMITS,
  resolveDest,
} from "./navigation/destinations";
export * from "./navigation/named-destinations";
export * from "./navigation/outlines";
export * from "./navigation/pageActions";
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
export * from "./size/shrinkPictures";
