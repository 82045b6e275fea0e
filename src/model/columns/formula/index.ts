export * from "./cellText";
export { checkFormula } from "./check";
export { evaluateFormula } from "./evaluate";
export { formulaFields, formulaFunctionNames, isFormulaWord } from "./language";
export { type FormulaStep, type ParsedFormula, parseFormula } from "./parser";
export { compileFormulas, type FormulaPlan } from "./plan";
export type { FormulaRow } from "./sources";
export { FormulaProblem, type Token, tokenizeFormula } from "./tokens";
