/*
 * Saves, deletes and applies named filters of the markup list. Nothing is stored here: the
 * functions return a new column store or a new filter, which the caller has to put in place, and
 * what was passed in stays as it was. Saving can also end in a refusal with a text for people.
 */
import { COLUMN_LIMITS, type ColumnStore, type SavedFilter } from "@app/model/custom-columns/columnTypes";
import { recordByKey } from "@app/model/custom-columns/columnValues";
import { type Refusal, refuse } from "@app/model/refusal";
import { isListColumnId } from "./listColumns";
import { type CustomFilters, cleanCondition, type TableFilter } from "./tableFilters";

/** Keeps the search and the texts under the headings under a name; a filter of that name gives way. */
export function saveNamedFilter(
  defs: ColumnStore,
  typedName: string,
  { query, columns }: Pick<TableFilter, "query" | "columns">,
  customFilters: CustomFilters,
  newId: string,
): { readonly ok: true; readonly defs: ColumnStore } | Refusal {
  const name = typedName.trim();
  if (!name) return refuse("Name the filter.");
  if (name.length > COLUMN_LIMITS.name) return refuse(`Names are at most ${COLUMN_LIMITS.name} characters.`);
  // Headings with an emptied text don't count as a filter and aren't saved.
  const builtin = Object.entries(columns).filter(([, text]) => text);
  if (!query && builtin.length === 0 && customFilters.size === 0) return refuse("Set a filter first.");
  const place = defs.filters.findIndex((other) => other.name.toLowerCase() === name.toLowerCase());
  // The limit holds for new names only, so a full list still lets people replace a filter.
  if (place < 0 && defs.filters.length >= COLUMN_LIMITS.entries) {
    return refuse(`At most ${COLUMN_LIMITS.entries} saved filters.`);
  }
  // A replaced filter keeps its id and its place: saving "doors" over "Doors" changes the name and
  // contents, and `newId` goes unused.
  const id = defs.filters[place]?.id ?? newId;
  const saved = { id, name, query, builtin: recordByKey(builtin), custom: recordByKey([...customFilters]) };
  const filters = place < 0 ? [...defs.filters, saved] : defs.filters.with(place, saved);
  return { ok: true, defs: { ...defs, filters } };
}

export function deleteSavedFilter(defs: ColumnStore, id: string): ColumnStore {
  return { ...defs, filters: defs.filters.filter((filter) => filter.id !== id) };
}

/** What a saved filter says takes the place of the same parts; statuses, "Measurements only" and the time stay. */
export function applySavedFilter(
  filter: TableFilter,
  { query, builtin, custom }: SavedFilter,
): { readonly filter: TableFilter; readonly customFilters: CustomFilters } {
  // Texts under headings that the list doesn't know are dropped, as are conditions that
  // `cleanCondition` gives nothing for.
  const columns = Object.fromEntries(Object.entries(builtin).filter(([column]) => isListColumnId(column)));
  const conditions = Object.entries(custom).flatMap(([id, condition]) => {
    const cleaned = cleanCondition(condition);
    return cleaned ? [[id, cleaned] as const] : [];
  });
  return { filter: { ...filter, query, columns }, customFilters: new Map(conditions) };
}
