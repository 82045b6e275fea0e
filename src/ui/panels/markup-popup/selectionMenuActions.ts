/*
 * Carries out those entries of the sheet's menus that need a panel, a page dialog or the engine.
 * `installSelectionMenuActions` puts `runSelectionMenuAction` into the menu hooks, and the menu
 * then passes it the entry's id and page. Ids not listed in the switch go on to `saveToToolSet`,
 * whose answer becomes the result.
 */
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { menuHooks } from "@app/state/engine-access/hooks/interfaceHooks";
import { renameInPanel } from "@app/state/noteFocus";
import { type PageDialogState, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { saveToToolSet } from "./toolSetMenu";

/** Entries of the sheet's menus that panels and page dialogs handle. False leaves an entry to the menu itself. */
export function runSelectionMenuAction(id: string, page: PageNumber): boolean {
  switch (id) {
    case "rename":
      renameFirst();
      return true;
    case "rotateMarkupCw":
      turnSelection(-90);
      return true;
    case "rotateMarkupCcw":
      turnSelection(90);
      return true;
    case "longPage":
      return openPageDialog("longPage", page);
    case "deletePage":
      // The last page gets a message and no dialog. The entry still counts as handled, so the menu
      // doesn't act on it as well.
      if (appStore.get().doc.pages.length > 1) return openPageDialog("delete", page);
      showToast("A drawing keeps at least one page.", "error");
      return true;
    default:
      return saveToToolSet(id);
  }
}

/** Gives the function that ends it. */
export function installSelectionMenuActions(): () => void {
  menuHooks.contextAction = runSelectionMenuAction;
  return () => {
    delete menuHooks.contextAction;
  };
}

function renameFirst(): void {
  const [first] = appStore.get().selection;
  // The name goes to the root of the group that the first selected markup is in. With nothing
  // selected the engine isn't asked.
  const id = first === undefined ? undefined : callEngine("Renaming", (adapter) => adapter.groupRootId(first));
  if (id !== undefined) renameInPanel(id);
}

/** Anticlockwise, in degrees. */
function turnSelection(angle: number): void {
  if (appStore.get().selection.length > 0) callEngine("Rotating", (adapter) => adapter.turnSelection(angle));
}

function openPageDialog(kind: PageDialogState["kind"], page: PageNumber): boolean {
  // Opens the dialog and closes the menu in one change of the store.
  pagePanelStore.set({ dialog: { kind, pages: [page] }, menu: null });
  return true;
}
