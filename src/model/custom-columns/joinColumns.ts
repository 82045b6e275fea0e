import { uniqueName } from "../uniqueName";
import { cleanOptions, isNameTaken } from "./columnChecks";
import {
  COLUMN_LIMITS,
  type ColumnStore,
  type CustomColumn,
  type FormulaConstant,
  type SavedFilter,
} from "./columnTypes";
import { recordByKey } from "./columnValues";
import { formulaSteps } from "./formula/formulaSources";
import { mapFormulaNames } from "./formula/formulaTokens";

interface JoinedColumns {
  readonly store: ColumnStore;
  /** The own column that takes the values of one that the others made, by its id there. */
  readonly ownIds: ReadonlyMap<string, string>;
}

/** One's own columns stay as they are; those that only others have come after them. */
export function joinColumnStores(own: ColumnStore, others: ColumnStore): JoinedColumns {
  const joining = new Joining(own, others);
  for (const column of others.columns) joining.add(column);
  const { columns, ownIds } = joining;
  const constants = others.constants.filter(({ name }) => !isNameTaken(joining.constants, name));
  const filters = others.filters.filter(({ id }) => own.filters.every((mine) => mine.id !== id));
  return {
    store: {
      columns,
      constants: [...joining.constants, ...constants],
      filters: [...own.filters, ...filters.map((filter) => onOwnColumns(filter, ownIds))],
    },
    ownIds,
  };
}

/** A formula of others still makes the sum that it made there, whatever its columns and constants are called here. */
class Joining {
  readonly columns: CustomColumn[];
  readonly constants: FormulaConstant[];
  readonly ownIds = new Map<string, string>();
  readonly #names: Set<string>;
  /** What the columns of the others are called here. */
  readonly #namesHere = new Map<CustomColumn, string>();

  constructor(
    own: ColumnStore,
    private others: ColumnStore,
  ) {
    this.columns = [...own.columns];
    this.constants = [...own.constants];
    this.#names = new Set(own.columns.map(({ name }) => name.toLowerCase()));
  }

  /** Gives its name here. */
  add(column: CustomColumn): string {
    const known = this.#namesHere.get(column);
    if (known !== undefined) return known;
    this.#namesHere.set(column, column.name); // cuts circles of formulas
    const { id, name } = this.columns.find((mine) => mine.id === column.id) ?? this.#joined(column);
    if (id !== column.id) this.ownIds.set(column.id, id);
    this.#namesHere.set(column, name);
    return name;
  }

  #joined(column: CustomColumn): CustomColumn {
    const theirs = column.type === "formula" ? { ...column, formula: this.#formulaHere(column) } : column;
    const at = this.columns.findIndex((mine) => isOneColumn(mine, theirs));
    const joined =
      at < 0 ? { ...theirs, name: uniqueName(column.name, this.#names) } : withOptionsOf(this.columns[at]!, theirs);
    this.columns[at < 0 ? this.columns.length : at] = joined;
    return joined;
  }

  #formulaHere({ formula = "" }: CustomColumn): string {
    return mapFormulaNames(formula, ({ kind, text, name }) => {
      if (kind === "name") return this.#constantHere(name);
      const column = this.others.columns.find((other) => isNameTaken([other], name));
      return column ? `{${this.add(column)}}` : text;
    });
  }

  #constantHere(name: string): string {
    const theirs = this.others.constants.find((other) => isNameTaken([other], name));
    if (!theirs) return name;
    const copies = new RegExp(`^${theirs.name}(_\\d+)?$`, "i");
    const same = this.constants.find((mine) => mine.value === theirs.value && copies.test(mine.name));
    if (same) return same.name;
    let free = theirs.name;
    for (let copy = 2; isNameTaken(this.constants, free); copy++) {
      free = `${theirs.name.slice(0, COLUMN_LIMITS.constantName - 3)}_${copy}`;
    }
    this.constants.push({ ...theirs, name: free });
    return free;
  }
}

/** Two people who both write down who does the work mean the same; two who make different sums don't. */
function isOneColumn(mine: CustomColumn, theirs: CustomColumn): boolean {
  if (mine.type !== theirs.type) return false;
  if (theirs.type !== "formula") return isNameTaken([mine], theirs.name);
  const names = [mine.name, mine.name.replace(/ \(\d+\)$/, "")].map((name) => ({ name }));
  return isNameTaken(names, theirs.name) && sumOf(mine) === sumOf(theirs);
}

/** The same for formulas that differ only in how they are written. */
function sumOf(column: CustomColumn): string {
  return JSON.stringify(formulaSteps(column) ?? column.formula).toLowerCase();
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
    columns.some(({ formula = "" }) => new RegExp(`\\b${name}\\b`, "i").test(formula));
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
