import { appStore } from "@app/state/app-store";
import { callEngine, type StyleEdit } from "@app/state/engine-access";

/** Changes how the selected markups look. A control whose popup should stay open says so. */
export function applyBarStyle(edit: StyleEdit, closesPopup = true): void {
  if (closesPopup) appStore.set({ popup: null });
  callEngine("Changing the style", (adapter) => adapter.editMarkupStyles(appStore.get().selection, edit));
}
