export { annotationToXfdf, isReadableMarkup } from "./foreignMarkup";
export { carryIdStampState, idStampsFor, markIdStampsDone, stampAnnotationIds } from "./idStamps";
export { type KeptAppearance, keptAppearanceOf, MARKUP_SOURCE_LIMITS, OWN_APPEARANCE_KEY } from "./keptAppearance";
export {
  isMarkupAnnotation,
  isMarkupSubtype,
  type MarkupEntry,
  type MarkupSubtype,
  markupEntries,
  OWN_XFDF_KEY,
  pageAnnotations,
  ReplyTargets,
} from "./markupEntries";
export { OTHER_XFDF_KEY, type PdfAnnotations, readPdfAnnotations } from "./readPdfAnnotations";
export { reviewStatuses } from "./reviewStatuses";
export { textIn } from "./values";
