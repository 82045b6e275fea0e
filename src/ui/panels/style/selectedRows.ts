import type { MarkupRow } from "@app/model/markupRow";
import { rowsById } from "@app/model/rowsById";
import { commonStyleProperties, type StyleProperty } from "@app/model/tool-registry";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useMemo } from "react";

const NO_ROWS: readonly MarkupRow[] = [];

/** The rows of the selected markups, in the order in which they were selected. */
export function useSelectedRows(): readonly MarkupRow[] {
  const markups = useAppStore((state) => state.markups);
  const selection = useAppStore((state) => state.selection);
  return useMemo(() => selectedRows(markups, selection), [markups, selection]);
}

export function selectedRows(markups: readonly MarkupRow[], selection: readonly string[]): readonly MarkupRow[] {
  if (selection.length === 0) return NO_ROWS;
  const byId = rowsById(markups);
  return selection.flatMap((id) => byId.get(id) ?? []);
}

/** What can be changed on all of them together: nothing where one is locked or somebody else's. */
export function editableProperties(rows: readonly MarkupRow[]): StyleProperty[] {
  return rows.some(({ notMine }) => notMine) ? [] : commonStyleProperties(rows);
}
