export { isUnedited } from "./editedElsewhere";
export { annotationToXfdf, isReadableMarkup } from "./foreignMarkup";
export { carryIdStampState, idStampsFor, markIdStampsDone, stampAnnotationIds } from "./idStamps";
export {
  DRAWN_KEY,
  HIDING_FLAGS,
  type KeptAppearance,
  keptAppearanceOf,
  MARKUP_SOURCE_LIMITS,
  OWN_APPEARANCE_KEY,
  UPRIGHT_KEY,
} from "./keptAppearance";
export {
  isMarkupAnnotation,
  isMarkupSubtype,
  type MarkupEntry,
  type MarkupSubtype,
  markupEntries,
  OWN_XFDF_KEY,
  pageAnnotations,
  ReplyTargets,
  SETTLED_ELEMENT,
} from "./markupEntries";
export { OTHER_XFDF_KEY, type PdfAnnotations, readPdfAnnotations } from "./readPdfAnnotations";
export { reviewStatuses } from "./reviewStatuses";
export { fixedNumbersIn, textIn } from "./values";
export { keysOf, noteWrittenState, TELLING_KEYS } from "./writtenState";
