export { isUnedited } from "./editedElsewhere";
export { fixedNumbersIn, textIn } from "./entryValues";
export { annotationToXfdf, isReadableMarkup } from "./foreignMarkup";
export { carryIdStampState, idStampsFor, markIdStampsDone } from "./idStampState";
export { stampAnnotationIds } from "./idStamps";
export { HIDING_FLAGS, type KeptAppearance, keptAppearanceOf, MARKUP_SOURCE_LIMITS } from "./keptAppearance";
export {
  isMarkupAnnotation,
  isStandIn,
  type MarkupEntry,
  markupEntries,
  pageAnnotations,
  ReplyTargets,
  SETTLED_ELEMENT,
  standInFor,
} from "./markupEntries";
export { isMarkupSubtype, type MarkupSubtype } from "./markupSubtypes";
export { type PdfAnnotations, readPdfAnnotations } from "./readPdfAnnotations";
export { noteWrittenState, pdfNames, TELLING_KEYS } from "./writtenState";
