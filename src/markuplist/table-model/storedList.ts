/*
 * Turns the sort and filters of a drawing's list, the column view and the group levels into kept
 * settings and back. Sort and filters have a key for each drawing; the view and the grouping have
 * one key each, shared by the lists of all drawings. The readers check parsed members one by one
 * and fall back to a default where one doesn't fit, so a bad value leaves its neighbours standing.
 * `readListState` must understand what `writeListState` writes, so a change of the stored shape
 * touches both.
 */
import { COLUMN_LIMITS, type ColumnCondition } from "@app/model/custom-columns/columnTypes";
import { recordByKey } from "@app/model/custom-columns/columnValues";
import { keptSetting, keptText } from "@app/model/keptSetting";
import { filterStatus } from "@app/model/review-statuses/filterStatuses";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import {
  ALWAYS_SHOWN_COLUMNS,
  isListColumnId,
  type ListColumn,
  type ListColumnId,
  MARKUP_LIST_COLUMNS,
} from "./listColumns";
import { type CustomSort, FIRST_SORT, type MarkupListSort } from "./sorting";
import {
  type CustomFilters,
  cleanCondition,
  NO_CUSTOM_FILTERS,
  NO_LIST_FILTER,
  type TableFilter,
} from "./tableFilters";
import { cleanGroupLevels, type GroupField } from "./tableGroups";

/**
 * Measured in characters of the custom part's JSON. A longer part is left out whole, not
 * shortened.
 */
const MAX_CUSTOM_TEXT = 20_000;
const MAX_READ_TEXT = 200_000;

/** How the list of one drawing is sorted and filtered. */
export interface MarkupListState {
  readonly sort: MarkupListSort;
  readonly filter: TableFilter;
  readonly customFilters: CustomFilters;
  readonly customSort: CustomSort | null;
}

/** Which columns show, in the lists of all drawings. */
export interface MarkupListView {
  readonly hidden: readonly ListColumnId[];
  /** A filter under each heading. */
  readonly columnFilters: boolean;
}

export const FIRST_LIST_STATE: MarkupListState = {
  sort: FIRST_SORT,
  filter: NO_LIST_FILTER,
  customFilters: NO_CUSTOM_FILTERS,
  customSort: null,
};
const FIRST_VIEW: MarkupListView = { hidden: ["subject"], columnFilters: false };

const keptState = (drawingName: string) =>
  keptText(`quorvel-markup.list.${drawingName}`, readListState, writeListState);

export function loadListState(drawingName: string): MarkupListState {
  // Without a name there is no key, so the list starts from the first state and `storeListState`
  // keeps nothing.
  return drawingName ? keptState(drawingName).get() : FIRST_LIST_STATE;
}

export function storeListState(drawingName: string, state: MarkupListState): void {
  if (drawingName) keptState(drawingName).set(state);
}

export function writeListState({ sort, filter, customFilters, customSort }: MarkupListState): string {
  // JSON would write a Map as `{}`, so the filters become a record first.
  const custom = { filters: recordByKey([...customFilters]), sort: customSort };
  // Filters and sort of the user's columns stand or fall together: one text of 20,000 characters
  // passes the limit with the JSON around it, and then a custom sort goes too. The built-in sort
  // and filter are written regardless.
  const isKept = (customFilters.size > 0 || customSort) && JSON.stringify(custom).length <= MAX_CUSTOM_TEXT;
  return JSON.stringify(isKept ? { sort, filter, custom } : { sort, filter });
}

export function readListState(text: string | null): MarkupListState {
  const record = text !== null && text.length <= MAX_READ_TEXT ? parseJson(text) : null;
  if (!isPlainObject(record)) return FIRST_LIST_STATE;
  const custom = isPlainObject(record.custom) ? record.custom : {};
  return {
    sort: readSort(record.sort),
    filter: readFilter(record.filter),
    customFilters: readCustomFilters(custom.filters),
    customSort: readCustomSort(custom.sort),
  };
}

/**
 * Column and direction are judged apart: an unknown column with `desc` becomes the first sort's
 * column, descending.
 */
function readSort(value: unknown): MarkupListSort {
  const { column, direction } = isPlainObject(value) ? value : {};
  return {
    column: isListColumnId(column) ? column : FIRST_SORT.column,
    direction: direction === "desc" ? "desc" : "asc",
  };
}

function readFilter(value: unknown): TableFilter {
  if (!isPlainObject(value)) return NO_LIST_FILTER;
  const { query, statuses, columns, measuredOnly, withinDays, dateField } = value;
  const texts = Object.entries(isPlainObject(columns) ? columns : {}).filter(
    ([column, text]) => isListColumnId(column) && typeof text === "string",
  );
  return {
    query: typeof query === "string" ? query : "",
    statuses: Array.isArray(statuses) ? statuses.filter((status) => filterStatus(status) !== null) : [],
    columns: Object.fromEntries(texts),
    measuredOnly: measuredOnly === true,
    withinDays: typeof withinDays === "number" && withinDays > 0 ? withinDays : null,
    dateField: dateField === "created" ? "created" : "modified",
  };
}

function readCustomFilters(value: unknown): CustomFilters {
  if (!isPlainObject(value)) return NO_CUSTOM_FILTERS;
  const filters = new Map<string, ColumnCondition>();
  // Cut before the checks, so entries that are skipped below count towards the limit too.
  for (const [id, entry] of Object.entries(value).slice(0, COLUMN_LIMITS.customConditions)) {
    if (id.length > COLUMN_LIMITS.id || !isPlainObject(entry)) continue;
    // Long texts are shortened, not refused. A number such as 5 turns into an empty text, which
    // `cleanCondition` drops.
    const textOf = (member: unknown) => (typeof member === "string" ? member.slice(0, COLUMN_LIMITS.text) : "");
    const condition = cleanCondition({ text: textOf(entry.text), from: textOf(entry.from), to: textOf(entry.to) });
    if (condition) filters.set(id, condition);
  }
  return filters;
}

function readCustomSort(value: unknown): CustomSort | null {
  const { id, direction } = isPlainObject(value) ? value : {};
  // Unlike `readSort`, there is no default to fall back on, so half a sort is none.
  if (typeof id !== "string" || id.length > COLUMN_LIMITS.id) return null;
  return direction === "asc" || direction === "desc" ? { id, direction } : null;
}

export const { get: loadListView, set: storeListView } = keptText(
  "quorvel-markup.table-view",
  readListView,
  JSON.stringify,
);

export function readListView(text: string | null): MarkupListView {
  const record = text === null ? null : parseJson(text);
  if (!isPlainObject(record)) return FIRST_VIEW;
  const hidden = Array.isArray(record.hidden) ? record.hidden : [];
  // Filtering the known columns, not the stored ids, drops unknown ids and duplicates and gives
  // the columns' own order.
  return {
    hidden: MARKUP_LIST_COLUMNS.map(({ id }) => id).filter(
      (id) => hidden.includes(id) && !ALWAYS_SHOWN_COLUMNS.has(id),
    ),
    columnFilters: record.columnFilters === true,
  };
}

export function visibleColumns({ hidden }: MarkupListView): readonly ListColumn[] {
  return MARKUP_LIST_COLUMNS.filter(({ id }) => !hidden.includes(id));
}

export function toggleHiddenColumn(view: MarkupListView, column: ListColumnId): MarkupListView {
  if (ALWAYS_SHOWN_COLUMNS.has(column)) return view;
  const others = view.hidden.filter((id) => id !== column);
  // A shorter list means that the column was hidden and now shows; with equal lengths it is added.
  // `["subject"]` toggled by `subject` becomes empty.
  return { ...view, hidden: others.length < view.hidden.length ? others : [...others, column] };
}

export const { get: loadGroupLevels, set: storeGroupLevels } = keptSetting<readonly GroupField[]>(
  "quorvel-markup.table-group",
  (levels) => (Array.isArray(levels) ? cleanGroupLevels(levels) : []),
);
