/*
 * Builds a list of small row tests from the filter settings; a row shows when it passes every one.
 * Settings that ask for nothing add no test, so an empty list means no filtering and is told as
 * null. Conditions on the user's columns are looked up by column id and read according to the
 * column's type. `withCustomFilter` keeps empty conditions out of the map, which is why having an
 * entry is enough to be counted.
 */
import { parseIsoDate } from "@app/model/custom-columns/columnText";
import type { ColumnCondition, ColumnStore, CustomColumn } from "@app/model/custom-columns/columnTypes";
import { columnValueIn } from "@app/model/custom-columns/columnValues";
import { columnCellText } from "@app/model/custom-columns/formula/cellText";
import type { MarkupRow } from "@app/model/markupRow";
import { ownStatusKeys } from "@app/model/review-statuses/filterStatuses";
import { isListColumnId, type ListColumnId, listCellText, searchTextOf, shownDate } from "./listColumns";

export interface TableFilter {
  /** Searched in everything that a markup says. */
  readonly query: string;
  /** As `filterStatus` reads them; empty for all. */
  readonly statuses: readonly string[];
  /** The texts under the headings. */
  readonly columns: { readonly [column in ListColumnId]?: string };
  readonly measuredOnly: boolean;
  readonly withinDays: number | null;
  /** Which date `withinDays` means. */
  readonly dateField: "modified" | "created";
}

export const NO_LIST_FILTER: TableFilter = {
  query: "",
  statuses: [],
  columns: {},
  measuredOnly: false,
  withinDays: null,
  dateField: "modified",
};

export const CHANGED_WITHIN_CHOICES = [
  { days: null, label: "Any time" },
  { days: 1, label: "Last 24 hours" },
  { days: 7, label: "Last 7 days" },
  { days: 30, label: "Last 30 days" },
  { days: 90, label: "Last 90 days" },
  { days: 365, label: "Last 12 months" },
] as const;

/** By column id. A filter whose column is gone stays, but neither counts nor hides anything. */
export type CustomFilters = ReadonlyMap<string, ColumnCondition>;

export const NO_CUSTOM_FILTERS: CustomFilters = new Map();

type RowTest = (row: MarkupRow) => boolean;

const DAY_MS = 86_400_000;

/** Tells which rows the list shows; null when it shows all. */
export function listRowTest(filter: TableFilter, customFilters: CustomFilters, defs: ColumnStore): RowTest | null {
  // The time is taken once, so one run judges its rows against the same moment; a test kept for
  // later doesn't move on with the clock.
  const tests = [...builtInTests(filter, Date.now()), ...customTests(customFilters, defs)];
  return tests.length > 0 ? (row) => tests.every((test) => test(row)) : null;
}

function builtInTests({ query, statuses, columns, measuredOnly, withinDays, dateField }: TableFilter, now: number) {
  const tests: RowTest[] = [];
  // One match is enough, with the row's own status or with a key such as `["Fire","Deficient"]`.
  if (statuses.length > 0)
    tests.push((row) => [row.status, ...ownStatusKeys(row)].some((status) => statuses.includes(status)));
  if (measuredOnly) tests.push(({ measurement }) => measurement !== undefined);
  if (withinDays !== null) {
    // An empty date parses to NaN, and NaN is not less than anything, so the negated comparison
    // below lets the row pass. Written as `>=`, it would hide such rows.
    const earliest = now - withinDays * DAY_MS;
    // A markup without a date is never too old.
    tests.push((row) => !(Date.parse(row[dateField]) < earliest));
  }
  for (const [column, typed] of Object.entries(columns)) {
    const text = typed.trim().toLowerCase();
    if (text && isListColumnId(column)) tests.push(headingTest(column, text));
  }
  const wanted = query.trim().toLowerCase();
  if (wanted) tests.push((row) => searchTextOf(row).includes(wanted));
  return tests;
}

function headingTest(column: ListColumnId, text: string): RowTest {
  const inCell: RowTest = (row) => listCellText(row, column).toLowerCase().includes(text);
  return column === "date" ? (row) => inCell(row) || shownDate(row).toLowerCase().includes(text) : inCell;
}

function customTests(filters: CustomFilters, defs: ColumnStore): RowTest[] {
  // Starting from the defined columns leaves out filters whose column is gone. The empty array
  // makes `flatMap` drop a condition without effect.
  return defs.columns.flatMap((column) => {
    const condition = filters.get(column.id);
    return condition ? (conditionTest(column, condition, defs) ?? []) : [];
  });
}

function conditionTest(column: CustomColumn, condition: ColumnCondition, defs: ColumnStore): RowTest | null {
  const { text = "", from = "", to = "" } = condition;
  const cellText = (row: MarkupRow) => columnCellText(row, column, defs.columns, defs);
  switch (column.type) {
    case "date":
      // Dates are read from the stored value, not from the cell text. One that can't be read, such
      // as 2026-02-30, fails as soon as a bound counts.
      return rangeTest(parseIsoDate(from), parseIsoDate(to), (row) =>
        parseIsoDate(columnValueIn(row.columns, column.id)),
      );
    // With a rate of 10, `{Rate} / 3` reads as 3.33 and so passes an upper bound of 3.33.
    case "number":
    case "formula":
      // The shown value counts: that of a formula has two places.
      return rangeTest(filterNumber(from), filterNumber(to), (row) => filterNumber(cellText(row)));
    default: {
      const wanted = text.toLowerCase();
      return wanted ? (row) => cellText(row).toLowerCase().includes(wanted) : null;
    }
  }
}

/** A bound that can't be read doesn't count. */
function rangeTest<Value extends string | number>(
  from: Value | null,
  to: Value | null,
  read: (row: MarkupRow) => Value | null,
): RowTest | null {
  // Null rather than a test without bounds, since the test below would still hide rows without a
  // value.
  if (from === null && to === null) return null;
  return (row) => {
    const value = read(row);
    // Both bounds belong to the range; a missing one leaves its side open.
    return value !== null && (from === null || value >= from) && (to === null || value <= to);
  };
}

export function filterNumber(typed: string): number | null {
  const text = typed.trim();
  // `Number("")` is 0, hence the check of the text itself below. "1,000" gives NaN and so counts
  // as no number.
  const number = Number(text);
  return text && Number.isFinite(number) ? number : null;
}

/** What the Filter button counts; the search shows by itself. */
export function tableFilterCount({ statuses, measuredOnly, withinDays, columns }: TableFilter): number {
  const texts = Object.values(columns).filter((text) => text.trim());
  // Statuses count as one however many are chosen: two statuses, `measuredOnly` and a text under
  // one heading make 3.
  return [statuses.length > 0, measuredOnly, withinDays !== null].filter(Boolean).length + texts.length;
}

export function customFilterCount(filters: CustomFilters, columns: readonly CustomColumn[]): number {
  return columns.filter(({ id }) => filters.has(id)).length;
}

/** The condition without what is empty; null when nothing is left. */
export function cleanCondition({ text, from, to }: ColumnCondition): ColumnCondition | null {
  // Spreading an empty string adds no member, so empty parts are absent from the result.
  const condition = { ...(text && { text }), ...(from && { from }), ...(to && { to }) };
  return Object.keys(condition).length > 0 ? condition : null;
}

export function withCustomFilter(filters: CustomFilters, columnId: string, condition: ColumnCondition): CustomFilters {
  // Changes a copy, so holders of the former map, which may be the shared `NO_CUSTOM_FILTERS`, see
  // no change.
  const next = new Map(filters);
  const cleaned = cleanCondition(condition);
  if (cleaned) next.set(columnId, cleaned);
  else next.delete(columnId);
  return next;
}
