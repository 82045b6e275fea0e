import type { MarkupRow } from "@app/model/markupRow";
import { rowsById } from "@app/model/rowsById";
import { commonStyleProperties, type StyleProperty } from "@app/model/tool-registry/styleProperties";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useDeferredValue, useMemo } from "react";

const NO_ROWS: readonly MarkupRow[] = [];
/** What tells of more selected markups may show a little after they were selected. */
const MANY_SELECTED = 2000;

/** The rows of the selected markups, in the order in which they were selected. */
export function useSelectedRows(): readonly MarkupRow[] {
  const markups = useAppStore((state) => state.markups);
  const selected = useAppStore((state) => state.selection);
  const later = useDeferredValue(selected);
  const selection = selected.length > MANY_SELECTED ? later : selected;
  return useMemo(() => selectedRows(markups, selection), [markups, selection]);
}

/** What was asked for last: several views show the same thousands. */
let last = { markups: NO_ROWS, selection: [] as readonly string[], rows: NO_ROWS };

export function selectedRows(markups: readonly MarkupRow[], selection: readonly string[]): readonly MarkupRow[] {
  if (selection.length === 0) return NO_ROWS;
  if (last.markups === markups && last.selection === selection) return last.rows;
  const byId = rowsById(markups);
  const rows = selection.map((id) => byId.get(id)).filter((row) => row !== undefined);
  last = { markups, selection, rows };
  return rows;
}

/** What can be changed on all of them together: nothing where one is locked or somebody else's. */
export function editableProperties(rows: readonly MarkupRow[]): StyleProperty[] {
  return rows.some(({ notMine }) => notMine) ? [] : commonStyleProperties(rows);
}
