import { toMillionths } from "@quorvel/annotations/model/data-records/countStyle";
import { columnNumberText, formatIsoDate, parseIsoDate } from "../columnText";
import type { CustomColumn, FormulaConstant } from "../columnTypes";
import { columnValueIn } from "../columnValues";
import { evaluateFormula } from "./evaluate";
import { type FormulaRow, NO_CONSTANTS } from "./formulaSources";
import { compileFormulas, plannedFormula, rowFormulas } from "./plan";

export interface CellTextOptions {
  readonly constants?: readonly FormulaConstant[];
  /** Dates as yyyy-mm-dd. */
  readonly csv?: boolean;
  /** The locale of dates; without it the one that the page shows dates in. */
  readonly locale?: string;
}

/** What a custom column shows in a markup's row. */
export function columnCellText(
  row: FormulaRow,
  column: CustomColumn,
  columns: readonly CustomColumn[],
  { constants = NO_CONSTANTS, csv = false, locale }: CellTextOptions = {},
): string {
  if (column.type === "formula") return columnNumberText(formulaValue(row, column, columns, constants) ?? Number.NaN);
  const value = columnValueIn(row.columns, column.id);
  if (column.type === "checkmark") return value === true ? "Yes" : "No";
  if (value === undefined) return "";
  if (column.type === "date") return csv ? (parseIsoDate(value) ?? "") : formatIsoDate(value, locale);
  // As it was typed: a rate of 0.125 isn't 0.13. What formulas make of it has two places.
  return String(typeof value === "number" ? toMillionths(value) : value);
}

function formulaValue(
  row: FormulaRow,
  column: CustomColumn,
  columns: readonly CustomColumn[],
  constants: readonly FormulaConstant[],
): number | null {
  if (!column.formula) return null;
  const plan = compileFormulas(columns);
  const planned = plannedFormula(plan, column);
  if (planned) return rowFormulas(plan, row, constants).valueOf(planned);
  return evaluateFormula(column, row, columns, constants);
}
