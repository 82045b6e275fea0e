/** The words of the formula language; functions and constants go by their names in any case. */

export const formulaFields = ["Measured", "Measurement", "Page", "Replies"] as const;

/** The fewest and the most values that each function takes. */
const functions = new Map<string, readonly [fewest: number, most: number]>([
  ["ROUND", [1, 2]],
  ["ABS", [1, 1]],
  ["MIN", [1, 50]],
  ["MAX", [1, 50]],
  ["IF", [3, 3]],
  ["SUM", [1, 50]],
]);

export const formulaFunctionNames: readonly string[] = [...functions.keys()];

export function functionRange(name: string): readonly [fewest: number, most: number] | undefined {
  return functions.get(name.toUpperCase());
}

export const builtInConstants = { PI: Math.PI } as const;

/** True for names that no constant of the user's may take. */
export function isFormulaWord(name: string): boolean {
  return functionRange(name) !== undefined || Object.hasOwn(builtInConstants, name.toUpperCase());
}
