/*
 * Judges typed input for a new column or constant and answers with either the finished value or a
 * refusal carrying a message to show. Checks run in a fixed order and the first that fails decides
 * the message. Nothing is stored or changed here: the existing lists are passed in, and adding the
 * result is left to the caller. The name and option rules are exported because the cleaning of
 * stored data applies them too.
 */
import { type Refusal, refuse } from "../refusal";
import { COLUMN_LIMITS, type ColumnKind, type CustomColumn, type FormulaConstant } from "./columnTypes";
import { parseTypedNumber } from "./columnValues";
import { checkFormula } from "./formula/check";
import { isFormulaWord } from "./formula/language";

/** Makes a column from what was typed, or refuses it; `detail` holds the choices or the formula. */
export function validateColumn(
  columns: readonly CustomColumn[],
  name: string,
  type: ColumnKind,
  detail: string,
  id: string,
  constants: readonly FormulaConstant[] = [],
): { readonly ok: true; readonly column: CustomColumn } | Refusal {
  // Trimmed before the checks, so " rate " collides with "Rate" and a name of blanks counts as
  // empty.
  const column = { id, name: name.trim(), type };
  if (!column.name) return refuse("Give the column a name.");
  if (column.name.length > COLUMN_LIMITS.name) return refuse(`Names are at most ${COLUMN_LIMITS.name} characters.`);
  if (columns.length >= COLUMN_LIMITS.entries) return refuse(`At most ${COLUMN_LIMITS.entries} custom columns.`);
  if (isNameTaken(columns, column.name)) return refuse("A column already has that name.");
  if (type === "choice") {
    const options = cleanOptions(detail.split(","));
    if (options.length === 0) return refuse("List the choices, separated by commas.");
    return { ok: true, column: { ...column, options } };
  }
  if (type !== "formula") return { ok: true, column };
  const formula = detail.trim();
  if (!formula) return refuse("Write the formula, for example {Measured} * {Rate}.");
  const made = { ...column, formula };
  // The new column joins the list that is checked, so a formula naming its own column, such as
  // {cost} in "Cost", is found and refused.
  return checkFormula(formula, [...columns, made], constants, id) ?? { ok: true, column: made };
}

/** Ignores case. */
export function isNameTaken(named: readonly { readonly name: string }[], name: string): boolean {
  return named.some((other) => other.name.toLowerCase() === name.toLowerCase());
}

export function cleanOptions(texts: readonly string[]): string[] {
  // Cutting can leave a blank at the end, hence the second trim; empty texts go last.
  const options = texts.map((text) => text.trim().slice(0, COLUMN_LIMITS.option).trimEnd()).filter((text) => text);
  // Duplicates go before the cut, so they use up no places: " a, b,a,, c" gives a, b, c. Case
  // counts here, unlike in names.
  return [...new Set(options)].slice(0, COLUMN_LIMITS.options);
}

/** Makes a constant from what was typed, or refuses it. */
export function validateConstant(
  constants: readonly FormulaConstant[],
  name: string,
  valueText: string,
): { readonly ok: true; readonly constant: FormulaConstant } | Refusal {
  if (!isConstantName(name)) return refuse("A constant's name is letters, digits and _, starting with a letter.");
  if (isFormulaWord(name)) return refuse(`${name} is already a function or constant.`);
  if (isNameTaken(constants, name)) return refuse("A constant already has that name.");
  if (constants.length >= COLUMN_LIMITS.entries) return refuse(`At most ${COLUMN_LIMITS.entries} constants.`);
  const value = parseTypedNumber(valueText);
  if (value !== null) return { ok: true, constant: { name, value } };
  // Reached when no number could be read: "4,75" gets the hint about the point, while "1,250.5"
  // was already read as 1250.5.
  return refuse(/^\d+,\d+$/.test(valueText.trim()) ? "Decimals take a point." : "Give the constant a number.");
}

export function isConstantName(name: string): boolean {
  return /^[a-z_]\w*$/i.test(name) && name.length <= COLUMN_LIMITS.constantName;
}
