/*
 * Tests a formula in a fixed order (length, grammar, column names, constants, circles, chain
 * length) and gives the first refusal. Names come from the parsed steps, and chainHeights follows
 * them through the formulas of other columns.
 */
import { type Refusal, refuse } from "../../refusal";
import { COLUMN_LIMITS, type CustomColumn, type FormulaConstant } from "../columnTypes";
import { constantsOf, formulaSource } from "./formulaSources";
import { parseFormula } from "./parseFormula";
import { MAX_FORMULA_CHAIN } from "./plan";

/** The first thing that is wrong with the formula of a column, null for a sound one. */
export function checkFormula(
  formula: string,
  columns: readonly CustomColumn[],
  constants: readonly FormulaConstant[],
  ownId?: string,
): Refusal | null {
  if (formula.length > COLUMN_LIMITS.formula)
    return refuse(`Formulas are at most ${COLUMN_LIMITS.formula} characters.`);
  const parsed = parseFormula(formula);
  if (!parsed.ok) return parsed;
  // The parser puts column names in lower case, so the constants are lowered to compare.
  const unknown = columnNames(formula).find((name) => !formulaSource(name, columns));
  if (unknown !== undefined) {
    const constant = constants.find(({ name }) => name.toLowerCase() === unknown);
    if (constant) return refuse(`${constant.name} is a constant: write it without { }.`);
    return refuse(`No number column is named "${unknown}".`);
  }
  const { values } = constantsOf(constants);
  for (const step of parsed.steps) {
    if (step.kind !== "constant" || values.has(step.name.toLowerCase())) continue;
    return refuse(`${step.name} is not a constant (add it under Constants).`);
  }
  const heights = chainHeights(formula, columns);
  // The walk starts from the text, not from a column, so the own column is found only when some
  // path leads back to it.
  if ([...heights.keys()].some(({ id }) => id === ownId)) {
    return refuse("A formula cannot use its own column, even through another formula.");
  }
  // The formula itself counts as one: over a chain of eight it makes nine.
  return 1 + Math.max(0, ...heights.values()) > MAX_FORMULA_CHAIN ? refuse("Too many chained columns.") : null;
}

/**
 * A formula that can't be read gives no names, which ends the chain there.
 */
function columnNames(formula: string): string[] {
  const parsed = parseFormula(formula);
  return parsed.ok ? parsed.steps.flatMap((step) => (step.kind === "column" ? [step.name] : [])) : [];
}

/** Every formula column that the formula reaches, with the length of the chain that it heads; circles are cut. */
function chainHeights(formula: string, columns: readonly CustomColumn[]): Map<CustomColumn, number> {
  const heights = new Map<CustomColumn, number>();
  const heightOver = (text: string): number => Math.max(0, ...columnNames(text).map(heightOf));
  const heightOf = (name: string): number => {
    const column = formulaSource(name, columns);
    if (typeof column !== "object") return 0;
    const known = heights.get(column);
    if (known !== undefined) return known;
    // Set before going deeper, so that a circle finds this 0 instead of recursing without end.
    heights.set(column, 0);
    const height = 1 + heightOver(column.formula ?? "");
    heights.set(column, height);
    return height;
  };
  heightOver(formula);
  return heights;
}
