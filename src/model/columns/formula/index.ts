export * from "./cellText";
export { checkFormula } from "./check";
export { evaluateFormula } from "./evaluate";
export { formulaFields, isFormulaWord } from "./language";
export { parseFormula } from "./parser";
export { compileFormulas } from "./plan";
export type { FormulaRow } from "./sources";
export { tokenizeFormula } from "./tokens";
