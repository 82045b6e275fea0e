export { addEscapeStep, useEscape } from "./escape";
export { type PlaceRule, Popup, type PopupAnchor } from "./Popup";
export * from "./placing";
export { keepFromDrawing, useDismiss } from "./useDismiss";
export { useFocusReturn } from "./useFocusReturn";
