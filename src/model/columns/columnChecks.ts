/*
 * Checks what people type for custom columns and for the constants of formulas, and builds the
 * column or constant from it. The two validate functions return either the finished object or a
 * sentence to show, so callers tell success from failure by the type of the result. The checks run
 * in order and the first that fails gives the sentence. Nothing is stored here: adding the result
 * to the list is up to the caller.
 */
import { COLUMN_LIMITS, type ColumnKind, type CustomColumn, type FormulaConstant } from "./columnTypes";
import { parseTypedNumber } from "./columnValues";
import { checkFormula, isFormulaWord } from "./formula";

/** Makes a column from what was typed, or says in a sentence why it can't; `detail` holds the choices or the formula. */
export function validateColumn(
  columns: readonly CustomColumn[],
  name: string,
  type: ColumnKind,
  detail: string,
  id: string,
  constants: readonly FormulaConstant[] = [],
): CustomColumn | string {
  const column = { id, name: name.trim(), type };
  if (!column.name) return "Give the column a name.";
  if (column.name.length > COLUMN_LIMITS.name) return `Names are at most ${COLUMN_LIMITS.name} characters.`;
  if (columns.length >= COLUMN_LIMITS.entries) return `At most ${COLUMN_LIMITS.entries} custom columns.`;
  // A column that is being changed must not be in `columns` itself, or its own name would count as
  // taken.
  if (isNameTaken(columns, column.name)) return "A column already has that name.";
  if (type === "choice") {
    const options = cleanOptions(detail.split(","));
    return options.length > 0 ? { ...column, options } : "List the choices, separated by commas.";
  }
  if (type !== "formula") return column;
  const formula = detail.trim();
  if (!formula) return "Write the formula, for example {Measured} * {Rate}.";
  const made = { ...column, formula };
  // The new column is put in the list before the check, so the formula is judged against the
  // columns as they would be with it. checkFormula gives a sentence when something is wrong, and
  // otherwise the column is returned.
  return checkFormula(formula, [...columns, made], constants, id) ?? made;
}

/** Ignores case. */
export function isNameTaken(named: readonly { readonly name: string }[], name: string): boolean {
  return named.some((other) => other.name.toLowerCase() === name.toLowerCase());
}

export function cleanOptions(texts: readonly string[]): string[] {
  // Trimmed again after the cut, because the cut can fall just behind a space. Texts with nothing
  // left are dropped, so "a,,b" gives two choices.
  const options = texts.map((text) => text.trim().slice(0, COLUMN_LIMITS.option).trimEnd()).filter((text) => text);
  // Doubles go after the cut, as two long texts may only then be the same, and before the limit,
  // so that they use up no places. Case counts here, unlike in names: "Red" and "red" both stay.
  return [...new Set(options)].slice(0, COLUMN_LIMITS.options);
}

/** Makes a constant from what was typed, or says in a sentence why it can't. */
export function validateConstant(
  constants: readonly FormulaConstant[],
  name: string,
  valueText: string,
): FormulaConstant | string {
  // The name is not trimmed as a column's is, so a space around it is refused by this check.
  if (!isConstantName(name)) return "A constant's name is letters, digits and _, starting with a letter.";
  if (isFormulaWord(name)) return `${name} is already a function or constant.`;
  if (isNameTaken(constants, name)) return "A constant already has that name.";
  if (constants.length >= COLUMN_LIMITS.entries) return `At most ${COLUMN_LIMITS.entries} constants.`;
  const value = parseTypedNumber(valueText);
  // Compared with null, since 0 is a proper value for a constant.
  return value === null ? "Give the constant a number." : { name, value };
}

export function isConstantName(name: string): boolean {
  // Without the u flag, \w takes only unaccented letters, digits and _, so a name such as "größe"
  // is refused.
  return /^[a-z_]\w*$/i.test(name) && name.length <= COLUMN_LIMITS.constantName;
}
