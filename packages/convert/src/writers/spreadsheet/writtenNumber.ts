/** A number that a spreadsheet can count with. */
export interface WrittenNumber {
  readonly value: string;
  /** How the cell shows it, as the page does; null where it needs no format for that. */
  readonly format: string | null;
}

/** A sum of money has its sign before or behind it. */
const MONEY = /^(-?)(\p{Sc}\s?)?(-?)([\d,.]+)(\s?\p{Sc})?$/u;
const NUMBER = /^(?:\d+|\d{1,3}(?:,\d{3})+)(?:\.(\d+))?$/;
const LEADING_ZERO = /^0\d/;
/** Where 2,50 m or 1.250.000 is written, 1,135 and 1.135 are no thousand and no little more than one for sure. */
const DECIMAL_COMMA = /^[^\p{L}\d]{0,3}[\d.\s\u2019']*\d,(?:\d{1,2}|\d{4,})(?:[^\d,]{1,5}\d?)?$/u;
const DOTTED_THOUSANDS = /^[^\p{L}\d]{0,3}\d{1,3}(?:\.\d{3}){2,}(?!\d)/u;
/** There 2.50 still is what it seems. */
const MAYBE_THOUSANDS = /,|\.\d{3}(?!\d)/;
/** What a spreadsheet keeps of a number. */
const MAX_DIGITS = 15;
/** What it shows of one without being told how: it would write 4006381333931 as 4.00638E+12. */
const MAX_PLAIN_DIGITS = 11;

/** Reads the numbers among the cells of one file, which tell together how it writes them; of `known` ones that is known. */
export function numberReader(
  cells: readonly string[],
  known: ReadonlyMap<string, string> = new Map(),
): (text: string) => WrittenNumber | null {
  const hasDecimalCommas = cells.some((text) => DECIMAL_COMMA.test(text) || DOTTED_THOUSANDS.test(text));
  return (text) => {
    const number = known.get(text);
    if (number !== undefined) return writtenNumber(number);
    return hasDecimalCommas && MAYBE_THOUSANDS.test(text) ? null : writtenNumber(text);
  };
}

/** A text as the number that it means; null for any other, and for codes that a number would shorten. */
export function writtenNumber(text: string): WrittenNumber | null {
  const [, minus, before = "", minusBehind, digits, behind = ""] = MONEY.exec(text) ?? [];
  const number = NUMBER.exec(digits ?? "");
  if (!number || (minus && minusBehind) || (before && behind)) return null;
  if (LEADING_ZERO.test(digits) || digits.replace(/\D/g, "").length > MAX_DIGITS) return null;
  const [, decimals = ""] = number;
  const shown = `${digits.includes(",") ? "#,##0" : "0"}${decimals && "."}${"0".repeat(decimals.length)}`;
  const format = `${before && `"${before}"`}${shown}${behind && `"${behind}"`}`;
  const isPlain = format === "0" && digits.length <= MAX_PLAIN_DIGITS;
  return { value: `${minus || minusBehind}${digits.replaceAll(",", "")}`, format: isPlain ? null : format };
}
