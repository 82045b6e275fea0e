import { type ClickKeys, clickSelection, selectionForMenu, togglePage } from "@app/commands/pages/pageSelection";
import { appStore } from "@app/state/app-store/appStore";
import { goTo } from "@app/state/engine-access/engineCommands";
import { type PageDialogState, pagePanelStore, selectionForPage } from "@app/state/panel-stores/pagePanelStore";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** What a press on a page, or the key that stands for one, does to the selection. */
export function pickPage(page: PageNumber, keys: ClickKeys): void {
  const { selected, anchor, selecting } = pagePanelStore.get();
  if (selecting && !keys.shift) {
    pagePanelStore.set({ selected: togglePage(selected, page), anchor: page });
    return;
  }
  pagePanelStore.set(clickSelection({ selected, anchor }, page, keys, appStore.get().page));
  if (!selecting) goTo(page);
}

export function clearPageSelection(): void {
  pagePanelStore.set({ selected: [], anchor: null, selecting: false });
}

export function selectAllPages(): void {
  const { pages } = appStore.get().doc;
  pagePanelStore.set({ selected: pages.map(({ number }) => number), anchor: 1 });
}

export function openPageDialog(kind: PageDialogState["kind"], pages: readonly PageNumber[]): void {
  pagePanelStore.set({ dialog: { kind, pages } });
}

export function openInsertDialog(kind: "insert" | "insertFile", page: PageNumber, where: "before" | "after"): void {
  pagePanelStore.set({ dialog: { kind, pages: [page], where } });
}

/** Opens the menu of a page at a point of the window. It is for the whole selection where the page is in it. */
export function openThumbnailMenu(page: PageNumber, { x, y }: { readonly x: number; readonly y: number }): void {
  pagePanelStore.set((state) => ({ ...selectionForMenu(state, page), menu: { x, y, page } }));
}

/** What the buttons of a page are for. */
export function targetsOf(page: PageNumber): PageNumber[] {
  return selectionForPage(pagePanelStore.get().selected, page);
}
