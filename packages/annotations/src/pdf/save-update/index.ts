export { MARKUP_UPDATE_LIMITS, type MarkupUpdate, markupUpdateByRange } from "./markupUpdate";
export { type UpdatedObject, type UpdateTarget, updateTarget, writeUpdateSection } from "./updateSection";
