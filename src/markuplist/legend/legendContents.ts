/*
 * Turns legend rows into a drawn table, into monospaced text and into a short hash. `legendTable`
 * chooses the columns, cuts the rows and writes the note; `legendText` lays out those same cells,
 * so both forms agree. `legendHash` reads the rows themselves, so a change beyond the cut alters
 * it too. Nothing is kept between calls.
 */
import { twoPlaces } from "@app/model/measuring/quantity-units/quantityTexts";
import { LEGEND_TABLE_LIMITS, type LegendTable } from "@quorvel/annotations/model/data-records/legendTable";
import type { RichTextRun } from "@quorvel/annotations/rich-text/runs/richTextRun";
import type { LegendQuantity, LegendRow } from "./legendRows";
import { type LegendColumn, type LegendSettings, legendColumnLabels, shownColumns } from "./legendSettings";

/**
 * The cut, the note and `more` share this limit: of 43 rows 40 are shown, the note says "+ 3 more"
 * and `more` is 3.
 */
const MAX_ROWS = 40;

export interface LegendText {
  readonly text: string;
  readonly runs: readonly RichTextRun[];
  /**
   * Counts the heading and the note too: 43 rows give 1 + 40 + 1 = 42.
   */
  readonly lines: number;
  /** How many rows found no place. */
  readonly more: number;
}

/** The legend as a drawn table. */
export function legendTable(rows: readonly LegendRow[], settings: LegendSettings): LegendTable {
  const columns = shownColumns(settings);
  return {
    head: ["Name", ...columns.map((column) => legendColumnLabels[column])],
    align: ["l", ...columns.map(() => "r")],
    rows: rows.slice(0, MAX_ROWS).map((row) => ({
      symbol: row.symbol,
      cells: [row.name.slice(0, LEGEND_TABLE_LIMITS.cell), ...columns.map((column) => cellText(row, column))],
    })),
    note: noteText(rows),
  };
}

function noteText({ length }: readonly LegendRow[]): string {
  if (length === 0) return "Nothing to list";
  return length > MAX_ROWS ? `+ ${length - MAX_ROWS} more` : "";
}

function cellText(row: LegendRow, column: LegendColumn): string {
  switch (column) {
    case "count":
      return String(row.count);
    case "length":
      return row.dimension === "Length" ? quantityText(row) : standsForText(row.length);
    case "area":
      // A volume has no column of its own and stands under the area, with its own unit.
      return row.dimension === "Area" || row.dimension === "Volume" ? quantityText(row) : standsForText(row.area);
    case "total":
      // A "Markup" row has an empty quantity text, so its count is shown instead.
      return quantityText(row) || String(row.count);
  }
}

function standsForText(quantity: LegendQuantity | undefined): string {
  return quantity ? `${twoPlaces(quantity.value)} ${quantity.unit}` : "";
}

function quantityText({ dimension, count, value, unit }: LegendRow): string {
  if (dimension === "Markup") return "";
  return `${dimension === "Count" ? count : twoPlaces(value)} ${unit}`.trim();
}

/** The same table as text of a monospaced font, which is what other programs show. */
export function legendText(rows: readonly LegendRow[], settings: LegendSettings): LegendText {
  const { head, rows: shown, note } = legendTable(rows, settings);
  const widths = head.map((title, column) => Math.max(title.length, ...shown.map(({ cells }) => cells[column].length)));
  const lineOf = (cells: readonly string[]) =>
    cells
      .map((cell, column) => cell.padEnd(widths[column]))
      .join("  ")
      .trimEnd();
  // The heading's two leading spaces stand above a one-character glyph and the space after it,
  // which keeps the columns in line.
  const lines: RichTextRun[][] = [
    [{ text: `  ${lineOf(head)}`, bold: true }],
    ...shown.map(({ cells }, place): RichTextRun[] => {
      // The shown rows are the first of `rows` in the same order, so one index fits both.
      const { glyph, colour } = rows[place];
      return [{ text: glyph, bold: true, colour }, { text: ` ${lineOf(cells)}` }];
    }),
    ...(note ? [[{ text: note }]] : []),
  ];
  // Line feeds go between lines only, so the text doesn't end with one.
  const runs = lines.flatMap((line, place) => (place < lines.length - 1 ? withLineFeed(line) : line));
  const text = runs.map((run) => run.text).join("");
  return { text, runs, lines: lines.length, more: Math.max(0, rows.length - MAX_ROWS) };
}

function withLineFeed(line: readonly RichTextRun[]): RichTextRun[] {
  return line.map((run, place) => (place === line.length - 1 ? { ...run, text: `${run.text}\n` } : run));
}

/** A short text that changes when what the legend shows does. */
export function legendHash(rows: readonly LegendRow[], { columns, sort }: LegendSettings): string {
  // Values count to two places: 2.001 and 2.004 both give "2.00" and leave the hash as it was.
  const shown = rows.map(({ key, count, value, length, area, colour, glyph, symbol }) => {
    const each = [length, area].map(standsForText).join("");
    return `${key}|${count}|${value.toFixed(2)}|${colour}|${glyph}|${JSON.stringify(symbol)}${each};`;
  });
  let hash = 5381;
  for (const character of `${JSON.stringify([columns, sort])}${shown.join("")}`.split("")) {
    // `Math.imul` keeps the product within 32 bits, and `>>> 0` makes it unsigned, so no minus
    // sign gets into the text. The first character, "[", takes 5381 to 177573 ^ 91 = 177662.
    hash = (Math.imul(hash, 33) ^ character.charCodeAt(0)) >>> 0;
  }
  return hash.toString(36);
}
