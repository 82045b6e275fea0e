export { AuthorNamePrompt } from "./AuthorNamePrompt";
export { DiscardDrawingConfirm } from "./DiscardDrawingConfirm";
export { ToastView } from "./ToastView";
