export { MarkupPopup } from "./MarkupPopup";
