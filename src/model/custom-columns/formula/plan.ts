import type { CustomColumn, FormulaConstant } from "../columnTypes";
import {
  type Constants,
  constantsOf,
  type FormulaRow,
  formulaSource,
  formulaSteps,
  type NumberSource,
  oncePerList,
} from "./formulaSources";
import type { FormulaStep } from "./parseFormula";
import { type FormulaScope, runFormula } from "./runFormula";

/** The formula columns of a list, made ready for computing row after row. */
export interface FormulaPlan {
  /** Reads the numbers of a row that the formulas use. */
  readonly inputs: readonly NumberSource[];
  /** What each {name} stands for: the place of an input, or a formula. */
  readonly names: ReadonlyMap<string, number | PlannedFormula>;
  /** By column id. */
  readonly formulas: ReadonlyMap<string, PlannedFormula>;
}

interface PlannedFormula {
  readonly column: CustomColumn;
  readonly steps: readonly FormulaStep[];
}

/** The longest chain of formula columns that still shows a value. */
export const MAX_FORMULA_CHAIN = 9;
/** Columns come from opened files too, where nothing has held back what they compute. */
const MAX_CELL_STEPS = 100_000;
const MAX_KNOWN_ROWS = 20_000;

/** Lists that define the same columns share a plan. */
export const compileFormulas = oncePerList(
  makePlan,
  (a: CustomColumn, b: CustomColumn) => a.id === b.id && a.name === b.name && a.type === b.type && isSameFormula(a, b),
);

function isSameFormula(a: CustomColumn, b: CustomColumn): boolean {
  return a.formula === b.formula && a.measuredIn?.join() === b.measuredIn?.join();
}

function makePlan(columns: readonly CustomColumn[]): FormulaPlan {
  const planned = new Map<CustomColumn, PlannedFormula>();
  for (const column of columns) {
    const steps = column.type === "formula" ? formulaSteps(column) : null;
    if (steps) planned.set(column, { column, steps });
  }
  const inputs: NumberSource[] = [];
  const names = new Map<string, number | PlannedFormula>();
  for (const step of [...planned.values()].flatMap(({ steps }) => steps)) {
    if (step.kind !== "column" || names.has(step.name)) continue;
    const source = formulaSource(step.name, columns);
    const formula = typeof source === "object" ? planned.get(source) : undefined;
    if (typeof source === "function") names.set(step.name, inputs.push(source) - 1);
    else if (formula) names.set(step.name, formula);
  }
  return { inputs, names, formulas: new Map([...planned].map(([{ id }, formula]) => [id, formula])) };
}

/** The planned formula of a column; undefined for a column that the plan doesn't know in this form. */
export function plannedFormula({ formulas }: FormulaPlan, column: CustomColumn): PlannedFormula | undefined {
  const planned = formulas.get(column.id);
  return planned && isSameFormula(planned.column, column) ? planned : undefined;
}

const rowsByRecord = new WeakMap<FormulaRow, RowFormulas>();
const rowsById = new Map<string, RowFormulas>();

/** The formulas of one row; a new record of a markup whose numbers are the same keeps what was computed. */
export function rowFormulas(plan: FormulaPlan, row: FormulaRow, constants: readonly FormulaConstant[]): RowFormulas {
  const given = constantsOf(constants);
  const known = rowsByRecord.get(row);
  if (known?.isFor(plan, given)) return known;
  const inputs = plan.inputs.map((read) => read(row));
  const earlier = rowsById.get(row.id);
  const formulas =
    earlier?.isFor(plan, given) && earlier.hasInputs(inputs) ? earlier : new RowFormulas(plan, given, inputs);
  if (rowsById.size >= MAX_KNOWN_ROWS && !earlier) rowsById.clear();
  rowsById.set(row.id, formulas);
  rowsByRecord.set(row, formulas);
  return formulas;
}

interface ComputedCell {
  readonly value: number | null;
  /** How many formula columns stand on each other here. */
  readonly height: number;
}

const NO_VALUE: ComputedCell = { value: null, height: 1 };

class RowFormulas implements FormulaScope {
  readonly #plan: FormulaPlan;
  readonly #constants: Constants;
  readonly #inputs: readonly number[];
  readonly #cells = new Map<PlannedFormula, ComputedCell>();
  /** The height of the highest column used by the formula that is being computed. */
  #highest = 0;
  #spent = 0;

  constructor(plan: FormulaPlan, constants: Constants, inputs: readonly number[]) {
    this.#plan = plan;
    this.#constants = constants;
    this.#inputs = inputs;
  }

  isFor(plan: FormulaPlan, { signature }: Constants): boolean {
    return this.#plan === plan && this.#constants.signature === signature;
  }

  hasInputs(inputs: readonly number[]): boolean {
    return this.#inputs.every((input, place) => Object.is(input, inputs[place]));
  }

  valueOf(formula: PlannedFormula): number | null {
    this.#spent = 0;
    const { value } = this.#cellOf(formula);
    if (!this.spend(0)) this.#cells.set(formula, NO_VALUE);
    return value;
  }

  spend(steps: number): boolean {
    this.#spent += steps;
    return this.#spent <= MAX_CELL_STEPS;
  }

  constant(name: string): number | null {
    return this.#constants.values.get(name.toLowerCase()) ?? null;
  }

  column(name: string): number | null {
    const source = this.#plan.names.get(name);
    if (source === undefined) return null;
    if (typeof source === "number") return this.#inputs[source];
    const { value, height } = this.#cellOf(source);
    this.#highest = Math.max(this.#highest, height);
    return value;
  }

  #cellOf(formula: PlannedFormula): ComputedCell {
    const known = this.#cells.get(formula);
    if (known) return known;
    // A formula that comes back to itself finds this, which leaves every column of the circle without a value.
    this.#cells.set(formula, NO_VALUE);
    const cell = this.#compute(formula);
    // What only ran out of steps here may have a value when it is asked for by itself.
    if (this.spend(0)) this.#cells.set(formula, cell);
    else this.#cells.delete(formula);
    return cell;
  }

  #compute({ steps }: PlannedFormula): ComputedCell {
    const outer = this.#highest;
    this.#highest = 0;
    const value = runFormula(steps, this);
    const height = this.#highest + 1;
    this.#highest = outer;
    return { value: height > MAX_FORMULA_CHAIN ? null : value, height };
  }
}
