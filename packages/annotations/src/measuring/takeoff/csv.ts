import { toMillionths } from "../../drawing/count-markers/countStyle";

/** Spreadsheets skip leading NULs. */
const FORMULA_START = /^\0*[=+\-@\t\r]/;
const PLAIN_NUMBER = /^-?\d+(\.\d+)?$/;
/** Some spreadsheets also part cells at semicolons and tabs, whatever else parts them. */
const NEEDS_QUOTES = /[",;\t\r\n]|^\s|\s$/;

/** A text that a spreadsheet would run as a formula gets an apostrophe in front. */
export function guardFormula(text: string): string {
  return FORMULA_START.test(text) && !PLAIN_NUMBER.test(text) ? `'${text}` : text;
}

/** Takes the guard away again, and with it an apostrophe that somebody wrote in its place. */
export function unguardCell(text: string): string {
  return text.startsWith("'") && FORMULA_START.test(text.slice(1)) ? text.slice(1) : text;
}

export function csvCell(value: number | string): string {
  if (typeof value === "number") return Number.isFinite(value) ? String(toMillionths(value)) : "";
  const text = guardFormula(value);
  return NEEDS_QUOTES.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

/** Without the line's end. */
export function csvLine(cells: readonly (number | string)[]): string {
  return cells.map(csvCell).join(",");
}

/** A column of a CSV file over rows of one kind. */
export type CsvColumn<Row> = readonly [title: string, cell: (row: Row) => number | string];

/** Every line ends with a line break, the last too. */
export function csvTable<Row>(columns: readonly CsvColumn<Row>[], rows: readonly Row[]): string {
  const lines = [columns.map(([title]) => title), ...rows.map((row) => columns.map(([, cell]) => cell(row)))];
  return lines.map((cells) => `${csvLine(cells)}\r\n`).join("");
}
