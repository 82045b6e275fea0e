import { matchesMarkupFilter } from "./filtering";
import {
  compareTimes,
  type MarkupListFilter,
  type MarkupListOptions,
  type MarkupListRow,
  type MarkupSortKey,
  type TypeLabel,
} from "./markupListRow";
import { type KnownDays, type MarkupGroupKey, markupListGroup, sortMarkupRows } from "./ordering";

/** Numbers the rows from 1 in the order in which they were made, by id; those without a time come last. */
export function numberByCreation(rows: readonly Pick<MarkupListRow, "id" | "createdAt">[]): Map<string, number> {
  // Colleagues read the same numbers, whatever their language.
  const idOrder = new Intl.Collator("en", { sensitivity: "base", numeric: true });
  const sorted = [...rows].sort((a, b) => {
    if ((a.createdAt === null) !== (b.createdAt === null)) return a.createdAt === null ? 1 : -1;
    return compareTimes(a.createdAt, b.createdAt) || idOrder.compare(a.id, b.id);
  });
  return new Map(sorted.map(({ id }, index) => [id, index + 1]));
}

export interface MarkupGroup {
  readonly key: MarkupGroupKey;
  readonly items: readonly MarkupListRow[];
}

function sameGroupKey(a: MarkupGroupKey, b: MarkupGroupKey): boolean {
  // What a key holds besides its kind is called like that kind.
  return a.kind === b.kind && Reflect.get(a, a.kind) === Reflect.get(b, b.kind);
}

/** The sorted rows, cut where the group changes: a group comes back when the order puts other rows between. */
export function groupMarkupRows(
  rows: readonly MarkupListRow[],
  sortKey: MarkupSortKey,
  options: MarkupListOptions = {},
): MarkupGroup[] {
  const groups: { key: MarkupGroupKey; items: MarkupListRow[] }[] = [];
  const { now = Date.now() } = options;
  const days: KnownDays = new Map();
  for (const row of sortMarkupRows(rows, sortKey, options)) {
    const key = markupListGroup(row, sortKey, now, days);
    const last = groups.at(-1);
    if (last && sameGroupKey(last.key, key)) last.items.push(row);
    else groups.push({ key, items: [row] });
  }
  return groups;
}

/** How many parts of a filter are in use, besides its text. */
export function activeFilterCount(filter: MarkupListFilter): number {
  const { authors, types, colours, statuses, measuredOnly } = filter;
  return [authors, types, colours, statuses].filter((list) => list.length > 0).length + (measuredOnly ? 1 : 0);
}

export function filterMarkupRows(
  rows: readonly MarkupListRow[],
  filter: MarkupListFilter,
  typeLabel?: TypeLabel,
): MarkupListRow[] {
  return rows.filter((row) => matchesMarkupFilter(row, filter, typeLabel));
}
