export { isUnedited } from "./editedElsewhere";
export { annotationToXfdf, isReadableMarkup } from "./foreignMarkup";
export { carryIdStampState, idStampsFor, markIdStampsDone, stampAnnotationIds } from "./idStamps";
export { HIDING_FLAGS, type KeptAppearance, keptAppearanceOf, MARKUP_SOURCE_LIMITS } from "./keptAppearance";
export {
  isMarkupAnnotation,
  isMarkupSubtype,
  isStandIn,
  type MarkupEntry,
  type MarkupSubtype,
  markupEntries,
  pageAnnotations,
  ReplyTargets,
  SETTLED_ELEMENT,
  standInFor,
} from "./markupEntries";
export { type PdfAnnotations, readPdfAnnotations } from "./readPdfAnnotations";
export { reviewStatuses } from "./reviewStatuses";
export { fixedNumbersIn, textIn } from "./values";
export { noteWrittenState, pdfNames, TELLING_KEYS } from "./writtenState";
