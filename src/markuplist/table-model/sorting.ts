import { parseIsoDate } from "@app/model/custom-columns/columnText";
import type { ColumnStore, CustomColumn } from "@app/model/custom-columns/columnTypes";
import { columnValueIn } from "@app/model/custom-columns/columnValues";
import { columnCellText } from "@app/model/custom-columns/formula/cellText";
import type { MarkupRow } from "@app/model/markupRow";
import { type ListColumnId, listSortKey } from "./listColumns";
import { mapInSteps, type Steps, sortInSteps } from "./steps";
import { filterNumber } from "./tableFilters";

export type SortDirection = "asc" | "desc";

export interface MarkupListSort {
  readonly column: ListColumnId;
  readonly direction: SortDirection;
}

/** A sort by a custom column. The built-in one then decides among equals. */
export interface CustomSort {
  /** Of the column. */
  readonly id: string;
  readonly direction: SortDirection;
}

export const FIRST_SORT: MarkupListSort = { column: "page", direction: "asc" };

/** The same column turns round; another one starts upwards. */
export function toggleSort(sort: MarkupListSort, column: ListColumnId): MarkupListSort {
  return { column, direction: sort.column === column && sort.direction === "asc" ? "desc" : "asc" };
}

/** Up, down, and then the built-in sort alone again. */
export function nextCustomSort(sort: CustomSort | null, id: string): CustomSort | null {
  if (sort?.id !== id) return { id, direction: "asc" };
  return sort.direction === "asc" ? { id, direction: "desc" } : null;
}

/** A row with what it is compared by. */
interface Entry {
  readonly row: MarkupRow;
  readonly key: number | string;
  /** Null stands last, whichever way the column is sorted. */
  readonly customKey: number | string | null;
  /** Its place in the drawing. */
  readonly place: number;
}

type Compare = (a: Entry, b: Entry) => number;

const builtInOrder = new Intl.Collator("en", { numeric: true, sensitivity: "base" });
const localOrder = new Intl.Collator();

/**
 * The rows in the order that the list shows. `before` is the order of last time: rows that are still there then cost
 * next to nothing.
 */
export function* sortRows(
  rows: readonly MarkupRow[],
  sort: MarkupListSort,
  customSort: CustomSort | null,
  defs: ColumnStore,
  before: readonly MarkupRow[] = [],
): Steps<MarkupRow[]> {
  const column = defs.columns.find(({ id }) => id === customSort?.id);
  const entries = yield* mapInSteps(rows, (row, place): Entry => {
    return {
      row,
      place,
      key: listSortKey(row, sort.column),
      customKey: column ? customSortKey(row, column, defs) : null,
    };
  });
  const compareBuiltIn = builtInComparison(sort);
  const compareCustom = customComparison(customSort?.direction ?? "asc");
  const compare: Compare = column ? (a, b) => compareCustom(a, b) || compareBuiltIn(a, b) : compareBuiltIn;
  const sorted = yield* sortInSteps(inFormerOrder(entries, before), compare);
  return sorted.map(({ row }) => row);
}

function inFormerOrder(entries: readonly Entry[], before: readonly MarkupRow[]): readonly Entry[] {
  if (before.length === 0) return entries;
  const left = new Map(entries.map((entry) => [entry.row, entry]));
  const known = before.flatMap((row) => {
    const entry = left.get(row);
    left.delete(row);
    return entry ?? [];
  });
  return [...known, ...left.values()];
}

function builtInComparison({ column, direction }: MarkupListSort): Compare {
  const sign = direction === "asc" ? 1 : -1;
  return (a, b) =>
    (column === "value" ? valueRank(a.row) - valueRank(b.row) : 0) ||
    sign * compareKeys(a.key, b.key) ||
    a.row.page - b.row.page ||
    compareText(a.row.created, b.row.created) ||
    a.place - b.place;
}

/** What isn't measured stands last in both directions, after measurements that can't be worked out. */
function valueRank({ measurement }: MarkupRow): number {
  if (!measurement) return 2;
  return Number.isNaN(measurement.value) ? 1 : 0;
}

function compareKeys(a: number | string, b: number | string): number {
  if (Object.is(a, b)) return 0;
  return typeof a === "number" && typeof b === "number" ? a - b : builtInOrder.compare(String(a), String(b));
}

function compareText(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}

function customSortKey(row: MarkupRow, column: CustomColumn, defs: ColumnStore): number | string | null {
  if (column.type === "date") return parseIsoDate(columnValueIn(row.columns, column.id));
  const text = columnCellText(row, column, defs.columns, defs);
  return column.type === "number" || column.type === "formula" ? filterNumber(text) : text.toLowerCase() || null;
}

function customComparison(direction: SortDirection): Compare {
  const sign = direction === "asc" ? 1 : -1;
  return ({ customKey: a }, { customKey: b }) => {
    if (a === b) return 0;
    if (a === null) return 1;
    if (b === null) return -1;
    return sign * (typeof a === "number" && typeof b === "number" ? a - b : localOrder.compare(String(a), String(b)));
  };
}
