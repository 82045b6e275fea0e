export { MARKUP_UPDATE_LIMITS, type MarkupUpdate, markupUpdateByRange } from "./markupUpdate";
