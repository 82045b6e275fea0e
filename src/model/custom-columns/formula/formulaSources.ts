import type { PageNumber } from "@quorvel/core/pageCounting";
import type { ColumnValues, CustomColumn, FormulaConstant } from "../columnTypes";
import { columnValueIn } from "../columnValues";
import { builtInConstants } from "./language";

/** What formulas and cells read of a markup's row. */
export interface FormulaRow {
  readonly id: string;
  readonly page: PageNumber;
  readonly replies: readonly unknown[];
  readonly measurement?: { readonly value: number } | null;
  readonly columns?: ColumnValues | null;
}

const fields = new Map<string, (row: FormulaRow) => number>([
  ["measured", measuredValue],
  ["measurement", measuredValue],
  ["page", ({ page }) => page],
  ["replies", ({ replies }) => replies.length],
]);

function measuredValue({ measurement }: FormulaRow): number {
  return measurement?.value ?? 0;
}

/** Reads the number that a {name} stands for from a row. */
export type NumberSource = (row: FormulaRow) => number;

/**
 * What a name in braces, in lower case, stands for: a number of the row, or a formula column. Nothing for unknown
 * names and for columns that hold no numbers.
 */
export function formulaSource(name: string, columns: readonly CustomColumn[]): NumberSource | CustomColumn | undefined {
  const field = fields.get(name);
  if (field) return field;
  const column = numericColumns(columns).get(name);
  return column && column.type !== "formula" ? (row) => cellNumber(row, column) : column;
}

const numericColumns = oncePerList((columns: readonly CustomColumn[]) => {
  const numeric = columns.filter(({ type }) => type !== "text" && type !== "date");
  // The first of a name holds, so it is put in last.
  return new Map(numeric.toReversed().map((column) => [column.name.toLowerCase(), column]));
});

function cellNumber(row: FormulaRow, { id, type }: CustomColumn): number {
  const value = columnValueIn(row.columns, id);
  if (type === "checkmark") return value === true ? 1 : 0;
  if (typeof value === "number") return value;
  return Number(String(value ?? "").replace(/[^\d.+-]/g, "")) || 0;
}

export interface Constants {
  /** By name in lower case, the built-in ones too. */
  readonly values: ReadonlyMap<string, number>;
  /** The same for lists that define the same constants. */
  readonly signature: string;
}

/** One list for all who have none: what is made of a list is kept with it. */
export const NO_CONSTANTS: readonly FormulaConstant[] = Object.freeze([]);

export const constantsOf = oncePerList(
  (constants: readonly FormulaConstant[]): Constants => {
    const all = [...constants, ...Object.entries(builtInConstants).map(([name, value]) => ({ name, value }))];
    const values = new Map(all.map(({ name, value }) => [name.toLowerCase(), value]));
    return { values, signature: JSON.stringify([...values]) };
  },
  (a, b) => a.name === b.name && a.value === b.value,
);

/**
 * Rows of a long list ask with the same list again and again, or each with a fresh copy of it. What was made of a list
 * also serves the next one whose entries say the same.
 */
export function oncePerList<Entry extends object, Result>(
  build: (list: readonly Entry[]) => Result,
  saysTheSame: (a: Entry, b: Entry) => boolean = () => false,
): (list: readonly Entry[]) => Result {
  const built = new WeakMap<readonly Entry[], Result>();
  let latest: { readonly list: readonly Entry[]; readonly result: Result } | null = null;
  const isLatest = (list: readonly Entry[]) =>
    latest?.list.length === list.length &&
    latest.list.every((entry, place) => entry === list[place] || saysTheSame(entry, list[place]));
  return (list) => {
    const known = built.get(list);
    if (known !== undefined) return known;
    if (!latest || !isLatest(list)) latest = { list, result: build(list) };
    built.set(list, latest.result);
    return latest.result;
  };
}
