export { AuthorNamePrompt } from "./AuthorNamePrompt";
export { DiscardDrawingConfirm } from "./DiscardDrawingConfirm";
export { ReplaceFileDialog, SaveChangesDialog } from "./SaveChangesDialog";
export { ToastView } from "./ToastView";
