export { AuthorNamePrompt } from "./AuthorNamePrompt";
export { DiscardDrawingConfirm } from "./DiscardDrawingConfirm";
export { QuestionDialog, SaveChangesDialog } from "./SaveChangesDialog";
export { ToastView } from "./ToastView";
