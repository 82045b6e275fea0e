import { appStore } from "@app/state/app-store/appStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { StyleEdit } from "@app/state/engine-access/operations/styles";

/** Changes how the selected markups look. A control whose popup should stay open says so. */
export function applyBarStyle(edit: StyleEdit, closesPopup = true): void {
  if (closesPopup) appStore.set({ popup: null });
  callEngine("Changing the style", (adapter) => adapter.editMarkupStyles(appStore.get().selection, edit));
}
