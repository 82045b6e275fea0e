import "./popups.css";

export { LinkDialog } from "./LinkDialog";
export { LinkPopup } from "./LinkPopup";
export { FileLinkConfirm, LinkConfirm } from "./linkQuestions";
export { SheetMenu } from "./SheetMenu";
export { TextPopup } from "./TextPopup";
