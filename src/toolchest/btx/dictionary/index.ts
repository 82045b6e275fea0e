export { BTX_TYPE_PREFIX, type BtxMarkupKind, btxMarkupKind } from "./annotationTypes";
export { markupToBtxAnnotation } from "./fromMarkup";
export { btxMeasureOf } from "./measureText";
export { parseMarkupDictionary } from "./syntax";
export { type BtxReading, btxAnnotationToMarkup } from "./toMarkup";
export type * from "./types";
