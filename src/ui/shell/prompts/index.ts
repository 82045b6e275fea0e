export { AuthorNamePrompt } from "./AuthorNamePrompt";
export { DiscardDrawingConfirm } from "./DiscardDrawingConfirm";
export { SaveChangesDialog } from "./SaveChangesDialog";
export { ToastView } from "./ToastView";
