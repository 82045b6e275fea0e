/*
 * Computes a formula by recursion: compute runs the steps of one formula, and the scope calls it
 * again for formula columns. One step budget and one chain of open columns serve all levels of a
 * call.
 */
import type { CustomColumn, FormulaConstant } from "../columnTypes";
import { constantsOf, type FormulaRow, formulaSource, formulaSteps, NO_CONSTANTS } from "./formulaSources";
import { type FormulaScope, runFormula } from "./runFormula";

const MAX_STEPS = 5000;
/**
 * The outermost formula isn't on the chain, so nine can hang together.
 */
const MAX_NESTED_COLUMNS = 8;

/** Computes a formula for one row from scratch; null for no value. */
export function evaluateFormula(
  column: Pick<CustomColumn, "formula" | "measuredIn">,
  row: FormulaRow,
  columns: readonly CustomColumn[],
  constants: readonly FormulaConstant[] = NO_CONSTANTS,
): number | null {
  const chain: CustomColumn[] = [];
  let spent = 0;

  const scope: FormulaScope = {
    spend(steps) {
      spent += steps;
      return spent <= MAX_STEPS;
    },
    constant: (name) => constantsOf(constants).values.get(name.toLowerCase()) ?? null,
    column(name) {
      const source = formulaSource(name, columns);
      if (typeof source === "function") return source(row);
      if (!source?.formula || chain.includes(source) || chain.length === MAX_NESTED_COLUMNS) return null;
      // On the chain only while it is computed, so a formula may use the same column twice.
      chain.push(source);
      const value = compute(source);
      chain.pop();
      return value;
    },
  };

  function compute(formula: typeof column): number | null {
    const steps = formulaSteps(formula);
    // A formula of 40 characters costs 1 + 2 = 3 steps before it runs.
    const cost = 1 + Math.floor((formula.formula?.length ?? 0) / 16);
    return steps && scope.spend(cost) ? runFormula(steps, scope) : null;
  }

  return compute(column);
}
