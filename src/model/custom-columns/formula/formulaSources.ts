import type { PageNumber } from "@quorvel/core/pageCounting";
import type { MarkupMeasurement } from "../../markupRow";
import { unitsFrom } from "../../measuring/quantity-units/labelUnits";
import { unitRatio } from "../../measuring/quantity-units/unitRules";
import type { ColumnValues, CustomColumn, FormulaConstant } from "../columnTypes";
import { columnValueIn } from "../columnValues";
import { builtInConstants } from "./language";
import { type FormulaStep, parseFormula } from "./parseFormula";

/** What formulas and cells read of a markup's row. */
export interface FormulaRow {
  readonly id: string;
  readonly page: PageNumber;
  readonly replies: readonly unknown[];
  readonly measurement?: Pick<MarkupMeasurement, "value" | "unit" | "scaleUnit"> | null;
  readonly columns?: ColumnValues | null;
}

const fields = new Map<string, (row: FormulaRow, units?: readonly string[]) => number>([
  ["measured", measuredValue],
  ["measurement", measuredValue],
  ["page", ({ page }) => page],
  ["replies", ({ replies }) => replies.length],
]);

/** A value that went to feet and back is the same to so many figures. */
const EXACT_FIGURES = 12;

function measuredValue({ measurement }: FormulaRow, formulaUnits?: readonly string[]): number {
  if (!measurement) return 0;
  const { ratio } = formulaUnit(measurement, formulaUnits);
  return Number((measurement.value * ratio).toPrecision(EXACT_FIGURES));
}

/** Without units of the formula's own those of the scale hold. */
function formulaUnit(
  { unit, scaleUnit }: NonNullable<FormulaRow["measurement"]>,
  formulaUnits: readonly string[] = scaleUnit ? unitsFrom(scaleUnit) : [],
): { readonly unit: string; readonly ratio: number } {
  for (const to of formulaUnits) {
    const ratio = unitRatio(unit, to);
    if (ratio !== null) return { unit: to, ratio };
  }
  return { unit, ratio: 1 };
}

/** Between the name of a field and the units in which a formula has it: no name in braces can have one. */
const IN_UNITS = "}";

/** The steps of a column's formula, in which {Measured} comes in the column's own units; null for one that can't be read. */
export function formulaSteps({
  formula = "",
  measuredIn,
}: Pick<CustomColumn, "formula" | "measuredIn">): readonly FormulaStep[] | null {
  const parsed = parseFormula(formula);
  if (!parsed.ok) return null;
  if (!measuredIn) return parsed.steps;
  return parsed.steps.map((step) =>
    step.kind === "column" && fields.get(step.name) === measuredValue
      ? { ...step, name: [step.name, ...measuredIn].join(IN_UNITS) }
      : step,
  );
}

/**
 * The unit in which a formula has the {Measured} of some row that is told in another one: a rate for a metre then makes a
 * wrong sum. Null when there is no such row. Of several units it is the column's first, however the rows are sorted.
 */
export function unitApart(column: CustomColumn, rows: readonly Pick<FormulaRow, "measurement">[]): string | null {
  const isMeasured = (name: string) => fields.get(name.split(IN_UNITS)[0]!) === measuredValue;
  const steps = column.type === "formula" ? formulaSteps(column) : null;
  if (!steps?.some((step) => step.kind === "column" && isMeasured(step.name))) return null;
  const units = new Set<string>();
  for (const { measurement } of rows) {
    const counted = measurement && formulaUnit(measurement, column.measuredIn);
    if (counted && counted.ratio !== 1) units.add(counted.unit);
  }
  const [first = null] = column.measuredIn?.filter((unit) => units.has(unit)) ?? units;
  return first;
}

/** Reads the number that a {name} stands for from a row. */
export type NumberSource = (row: FormulaRow) => number;

/**
 * What a name in braces, in lower case, stands for: a number of the row, or a formula column. Nothing for unknown
 * names and for columns that hold no numbers.
 */
export function formulaSource(name: string, columns: readonly CustomColumn[]): NumberSource | CustomColumn | undefined {
  const [fieldName, ...units] = name.split(IN_UNITS);
  const field = fields.get(fieldName);
  if (field) return units.length > 0 ? (row) => field(row, units) : (row) => field(row);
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
