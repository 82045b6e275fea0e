import { pagePanelStore } from "@app/state/panel-stores";

export { countText, fileTypeTag, formatFileSize } from "@app/model/wording";
export { DialogButtons } from "./DialogButtons";
export { DialogShell } from "./DialogShell";
export { PageRangeField, usePageRangeText } from "./PageRangeField";
export { Question } from "./Question";

/** The longest name of an attached file that can be typed. */
export const MAX_ATTACHMENT_NAME_CHARS = 120;

export function closePageDialog(): void {
  pagePanelStore.set({ dialog: null });
}
