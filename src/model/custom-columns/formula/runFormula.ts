import { clamp } from "@quorvel/core/geometry/numbers";
import type { FormulaStep } from "./parseFormula";

/** What a formula is computed from, and how much work it may take. */
export interface FormulaScope {
  column(name: string): number | null;
  constant(name: string): number | null;
  /** Counts one step; false when the work is used up. */
  spend(steps: number): boolean;
}

/** Null when the formula has no value: one operand or result without a value leaves the whole formula without one. */
export function runFormula(steps: readonly FormulaStep[], scope: FormulaScope): number | null {
  const stack: number[] = [];
  for (let at = 0; at < steps.length; at++) {
    const step = steps[at];
    if (step.kind === "skip") {
      at += step.skip;
      continue;
    }
    if (!scope.spend(1)) return null;
    if (step.kind === "if") {
      if (stack.pop() === 0) at += step.skip;
      continue;
    }
    const result = resultOf(step, stack, scope);
    if (result === null || !Number.isFinite(result)) return null;
    stack.push(result);
  }
  return stack[0];
}

function resultOf(
  step: Exclude<FormulaStep, { kind: "if" | "skip" }>,
  stack: number[],
  scope: FormulaScope,
): number | null {
  switch (step.kind) {
    case "number":
      return step.value;
    case "column":
      return scope.column(step.name);
    case "constant":
      return scope.constant(step.name);
    case "negate":
      return -stack.pop()!;
    case "operator": {
      const right = stack.pop()!;
      return operate(step.operator, stack.pop()!, right);
    }
    case "call":
      return call(step.name, stack.splice(-step.count));
  }
}

/** Division by 0 gives infinity or NaN, which is no value. */
function operate(operator: string, left: number, right: number): number {
  switch (operator) {
    case "+":
      return left + right;
    case "-":
      return left - right;
    case "*":
      return left * right;
    case "/":
      return left / right;
    case "%":
      return left % right;
    case "^":
      return left ** right;
    default:
      return compare(operator, left, right) ? 1 : 0;
  }
}

function compare(operator: string, left: number, right: number): boolean {
  switch (operator) {
    case "<":
      return left < right;
    case ">":
      return left > right;
    case "<=":
      return left <= right;
    case ">=":
      return left >= right;
    case "=":
      return left === right;
    default:
      return left !== right;
  }
}

function call(name: string, values: readonly number[]): number {
  switch (name) {
    case "ROUND":
      return round(values[0], values[1] ?? 0);
    case "ABS":
      return Math.abs(values[0]);
    case "MIN":
      return Math.min(...values);
    case "MAX":
      return Math.max(...values);
    default:
      return values.reduce((sum, value) => sum + value, 0);
  }
}

/** Halves go up, those below 0 too. */
function round(value: number, places: number): number {
  const factor = 10 ** clamp(Math.trunc(places), 0, 10);
  return Math.round(value * factor) / factor;
}
