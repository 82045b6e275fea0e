import { uniqueName } from "../uniqueName";
import { cleanOptions, isNameTaken } from "./columnChecks";
import type { ColumnStore, CustomColumn, FormulaConstant, SavedFilter } from "./columnTypes";
import { recordByKey } from "./columnValues";

interface JoinedColumns {
  readonly store: ColumnStore;
  /** The own column that takes the values of one that the others made, by its id there. */
  readonly ownIds: ReadonlyMap<string, string>;
}

/** One's own columns stay as they are; those that only others have come after them. */
export function joinColumnStores(own: ColumnStore, others: ColumnStore): JoinedColumns {
  const columns = [...own.columns];
  const names = new Set(columns.map(({ name }) => name.toLowerCase()));
  const ownIds = new Map<string, string>();
  for (const column of others.columns) {
    if (columns.some(({ id }) => id === column.id)) continue;
    // Two people who both write down who does the work mean the same.
    const at = own.columns.findIndex((mine) => mine.type === column.type && isNameTaken([mine], column.name));
    if (at < 0) columns.push({ ...column, name: uniqueName(column.name, names) });
    else {
      ownIds.set(column.id, columns[at]!.id);
      columns[at] = withOptionsOf(columns[at]!, column);
    }
  }
  const constants = others.constants.filter(({ name }) => !isNameTaken(own.constants, name));
  const filters = others.filters.filter(({ id }) => own.filters.every((mine) => mine.id !== id));
  return {
    store: {
      columns,
      constants: [...own.constants, ...constants],
      filters: [...own.filters, ...filters.map((filter) => onOwnColumns(filter, ownIds))],
    },
    ownIds,
  };
}

function withOptionsOf(column: CustomColumn, { options = [] }: CustomColumn): CustomColumn {
  return column.options ? { ...column, options: cleanOptions([...column.options, ...options]) } : column;
}

function onOwnColumns(filter: SavedFilter, ownIds: ReadonlyMap<string, string>): SavedFilter {
  return { ...filter, custom: byOwnId(filter.custom, ownIds) };
}

/** What was kept by the ids of others' columns, by those of one's own. */
export function byOwnId<Value>(kept: { readonly [id: string]: Value }, ownIds: ReadonlyMap<string, string>) {
  return recordByKey(Object.entries(kept).map(([id, value]) => [ownIds.get(id) ?? id, value]));
}

/** Columns before and after a change that undo takes back. */
export interface ColumnsChange {
  readonly from: ColumnStore;
  readonly to: ColumnStore;
}

/**
 * The columns of now with such a change made in them, or taken back when it is given the other way round. Those that somebody
 * has changed since stay, as do those that markups or formulas of the drawing use.
 */
export function changedColumns(
  now: ColumnStore,
  { from, to }: ColumnsChange,
  isUsed: (id: string) => boolean,
): ColumnStore {
  const columns = changedList(now.columns, from.columns, to.columns, byId, (column) => isUsed(column.id)).map(
    (column) => {
      const after = to.columns.find((other) => byId(other, column));
      return after ? withOptionsOf(column, after) : column;
    },
  );
  const isInFormula = ({ name }: FormulaConstant) =>
    columns.some(({ formula = "" }) => formula.toLowerCase().includes(`{${name.toLowerCase()}}`));
  return {
    columns,
    constants: changedList(now.constants, from.constants, to.constants, (a, b) => a.name === b.name, isInFormula),
    filters: changedList(now.filters, from.filters, to.filters, byId, () => false),
  };
}

function byId(a: { readonly id: string }, b: { readonly id: string }): boolean {
  return a.id === b.id;
}

function changedList<Item>(
  now: readonly Item[],
  from: readonly Item[],
  to: readonly Item[],
  areOne: (a: Item, b: Item) => boolean,
  stays: (item: Item) => boolean,
): Item[] {
  const findIn = (list: readonly Item[], item: Item) => list.find((other) => areOne(other, item));
  const isGone = (item: Item) => {
    const before = findIn(to, item) ? undefined : findIn(from, item);
    return before !== undefined && JSON.stringify(before) === JSON.stringify(item) && !stays(item);
  };
  const added = to.filter((item) => !findIn(from, item) && !findIn(now, item));
  return [...now.filter((item) => !isGone(item)), ...added];
}
