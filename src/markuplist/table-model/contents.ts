import type { ColumnStore } from "@app/model/custom-columns/columnTypes";
import type { MarkupRow } from "@app/model/markupRow";
import { type CustomSort, type MarkupListSort, sortRows } from "./sorting";
import { filterInSteps, type Steps } from "./steps";
import { type CustomFilters, listRowTest, type TableFilter } from "./tableFilters";
import { type GroupField, groupRows, type TableGroup } from "./tableGroups";

/** Everything that decides what the markup list shows, and in which order. */
export interface ListRequest {
  readonly markups: readonly MarkupRow[];
  readonly filter: TableFilter;
  readonly customFilters: CustomFilters;
  readonly sort: MarkupListSort;
  readonly customSort: CustomSort | null;
  readonly defs: ColumnStore;
  readonly levels: readonly GroupField[];
}

export interface ListContents {
  /** The markups that pass the filters, sorted. */
  readonly rows: readonly MarkupRow[];
  /** The same rows in groups; null when they aren't grouped. */
  readonly groups: readonly TableGroup[] | null;
}

export const NO_CONTENTS: ListContents = { rows: [], groups: null };

export function* listContents(
  { markups, filter, customFilters, sort, customSort, defs, levels }: ListRequest,
  before: readonly MarkupRow[] = [],
): Steps<ListContents> {
  const isShown = listRowTest(filter, customFilters, defs);
  const shown = isShown ? yield* filterInSteps(markups, isShown) : markups;
  const rows = yield* sortRows(shown, sort, customSort, defs, before);
  return { rows, groups: levels.length > 0 ? yield* groupRows(rows, levels) : null };
}

/** A line of the list: a markup, or the head of a group. */
export type DisplayRow =
  | { readonly kind: "markup"; readonly row: MarkupRow; readonly level: number }
  | { readonly kind: "group"; readonly group: TableGroup; readonly isCollapsed: boolean };

/** The lines of the list from top to bottom, without what lies in collapsed groups. */
export function displayRows({ rows, groups }: ListContents, collapsed: ReadonlySet<string>): readonly DisplayRow[] {
  if (!groups) return rows.map((row) => ({ kind: "markup", row, level: 0 }));
  const lines: DisplayRow[] = [];
  const add = (group: TableGroup) => {
    const isCollapsed = collapsed.has(group.path);
    lines.push({ kind: "group", group, isCollapsed });
    if (isCollapsed) return;
    for (const child of group.children) add(child);
    for (const row of group.rows) lines.push({ kind: "markup", row, level: group.level + 1 });
  };
  for (const group of groups) add(group);
  return lines;
}
