import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";

/** The longest name of an attached file that can be typed. */
export const MAX_ATTACHMENT_NAME_CHARS = 120;

export function closePageDialog(): void {
  pagePanelStore.set({ dialog: null });
}
