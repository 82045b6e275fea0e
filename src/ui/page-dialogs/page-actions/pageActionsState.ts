import { Store } from "@app/state/store";
import type { PageNumber } from "@quorvel/core/pageCounting";

interface PageActionsState {
  /** The page whose actions are being chosen. */
  readonly dialogPage: PageNumber | null;
  /** An address that a page asks to open. */
  readonly link: string | null;
}

export const pageActionsState = new Store<PageActionsState>({ dialogPage: null, link: null });

/** Opens the dialog for what happens when the page is shown or left. */
export function openPageActionsDialog(page: PageNumber): void {
  pageActionsState.set({ dialogPage: page });
}

export function closePageActions(): void {
  pageActionsState.set({ dialogPage: null });
}

export function closeOpenLink(): void {
  pageActionsState.set({ link: null });
}
