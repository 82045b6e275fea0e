/*
 * Lists the tool sets that aren't hidden as menu rows, with a row for a new set first, and carries
 * out the row that was picked. The row id alone carries the choice between the two functions: a
 * set's name behind a fixed prefix, or the id of the new-set row.
 */
import { appStore } from "@app/state/app-store/appStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { chestSets } from "@app/toolchest/model/toolChest";
import { requestNewSet, saveMarkupsAsTools } from "@app/toolchest/using-tools/savingMarkups";
import type { ContextMenuRow } from "@app/ui/menus/contextMenuModel";

const SET = "chest:";

/** The tool sets that the selected markups can be saved to. */
export function toolSetMenuItems(): readonly ContextMenuRow[] {
  const sets = chestSets().filter(({ hidden }) => !hidden);
  return [{ id: "chestNew", label: "New tool set" }, ...sets.map(({ name }) => ({ id: SET + name, label: name }))];
}

/** Runs such a row; false for any other. */
export function saveToToolSet(id: string): boolean {
  if (id !== "chestNew" && !id.startsWith(SET)) return false;
  const { selection } = appStore.get();
  const ids = callEngine("Reading the selection", (adapter) => selection.map((markup) => adapter.groupRootId(markup)));
  // With no ids there is nothing to save, but the row was one of these, so the caller still hears
  // that it was handled.
  if (!ids || ids.length === 0) return true;
  if (id === "chestNew") requestNewSet({ kind: "save", ids: [...new Set(ids)] });
  else saveMarkupsAsTools(ids, id.slice(SET.length));
  return true;
}
