import { toMillionths } from "../../model/data-records/countStyle";
import { normaliseLineBreaks } from "../../rich-text/lineBreaks";

/** Spreadsheets skip leading NULs. */
const FORMULA_START = String.raw`\0*[=+\-@\t\r]`;
/**
 * A program that expects other separators than commas knows none of these quotes: for it a semicolon, a tab or a line
 * break inside a text begins another cell. Words behind a sign, as in a list ("- door"), run nothing there.
 */
const INNER_START = String.raw`["\0]*(?:[=@]|[+\-](?![\p{L}\p{N} .,:/\-]*(?:[;\t\r\n]|$)))`;
const AFTER_SEPARATOR = String.raw`(?<=[;\t\r\n])`;

/** A text that has apostrophes there gets one more, so that its own come back. */
const BEFORE_FORMULAS = new RegExp(`^(?='*${FORMULA_START}|'+\\n)|${AFTER_SEPARATOR}(?='*${INNER_START})`, "gu");
/** Line breaks may have been written in another way since. */
const GUARDS = new RegExp(`^'(?='*(?:${FORMULA_START}|\\n))|${AFTER_SEPARATOR}'(?='*${INNER_START})`, "gu");

const PLAIN_NUMBER = /^-?\d+(\.\d+)?$/;
/** Some spreadsheets also part cells at semicolons and tabs, whatever else parts them. */
const NEEDS_QUOTES = /[",;\t\r\n]|^\s|\s$/;

/** An apostrophe stands before everything that a spreadsheet would run as a formula. */
export function guardFormulas(text: string): string {
  return PLAIN_NUMBER.test(text) ? text : text.replace(BEFORE_FORMULAS, "'");
}

/** Takes the guards away again. */
export function unguardCell(text: string): string {
  return text.replace(GUARDS, "");
}

/** What stands for a character that was saved in another encoding. */
export const UNREADABLE = "\ufffd";

/** The text as every program keeps it: NULs, line ends and halves of characters don't outlive a file. */
export function plainCellText(text: string): string {
  return normaliseLineBreaks(text.replaceAll("\0", "")).replace(/\p{Cs}/gu, UNREADABLE);
}

export function trimmedText(text: string): string {
  return plainCellText(text).trim();
}

export function csvCell(value: number | string): string {
  if (typeof value === "number") return Number.isFinite(value) ? String(toMillionths(value)) : "";
  const text = guardFormulas(value);
  return NEEDS_QUOTES.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

/** Without the line's end. */
export function csvLine(cells: CsvCells): string {
  return cells.map(csvCell).join(",");
}

/** A column of a CSV file over rows of one kind. */
export type CsvColumn<Row> = readonly [title: string, cell: (row: Row) => number | string];

export type CsvCells = readonly (number | string)[];

/** More lines that stand under that of a row. */
export type LinesUnder<Row> = (row: Row) => readonly CsvCells[];

/** Every line ends with a line break, the last too. */
export function csvTable<Row>(
  columns: readonly CsvColumn<Row>[],
  rows: readonly Row[],
  linesUnder: LinesUnder<Row> = () => [],
): string {
  const lines: CsvCells[] = [columns.map(([title]) => title)];
  for (const row of rows) {
    const added = linesUnder(row).map((cells) => paddedTo(columns.length, cells));
    lines.push(
      columns.map(([, cell]) => cell(row)),
      ...added,
    );
  }
  return lines.map((cells) => `${csvLine(cells)}\r\n`).join("");
}

export function paddedTo(width: number, cells: CsvCells): CsvCells {
  return [...cells, ...Array<string>(Math.max(0, width - cells.length)).fill("")];
}
