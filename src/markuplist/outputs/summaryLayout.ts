import { fromGroupsText, type MeasurementTotalRow } from "@app/model/measuring/rules/totals";
import { cutText, type TextWidth, wrapCellText } from "@quorvel/convert/summary/reportTexts";
import type { Size } from "@quorvel/core/geometry/geometry";
import { extraTotalTexts, summaryTotalText } from "../table-model/totalTexts";

/** Where the totals stand on their pages. All sizes are in points. */

export const MAX_SUMMARY_ROWS = 5000;
export const SUMMARY_MARGIN = 36;
export const SUMMARY_LINE = 11.5;

const HEADINGS = ["Subject", "Measurement", "Scale", "Items", "Total"] as const;
/** Of all columns but the first, which takes the rest. */
const WIDTHS = [70, 90, 40, 90];
const LEAST_WIDTH = 60;
const MAX_CELL = 400;
/** Between the text of one column and the next. */
const CELL_GAP = 6;
/** What margins, title, headings and footer take of a page's height. */
const HEIGHT_BESIDE_ROWS = 132;

export interface SummaryRow {
  /** The lines of each cell. */
  readonly cells: readonly (readonly string[])[];
  readonly height: number;
}

export interface SummaryLayout {
  /** The rows of each page. */
  readonly sheets: readonly (readonly SummaryRow[])[];
  /** How many rows were too many. */
  readonly leftOut: number;
}

export function summaryColumns(pageWidth: number): { heading: string; x: number; width: number }[] {
  const taken = WIDTHS.reduce((sum, width) => sum + width, 2 * SUMMARY_MARGIN);
  const widths = [Math.max(LEAST_WIDTH, pageWidth - taken), ...WIDTHS];
  let x = SUMMARY_MARGIN;
  return HEADINGS.map((heading, place) => {
    const width = widths[place]!;
    x += width;
    return { heading, x: x - width, width };
  });
}

export function layoutSummaryRows(
  totals: readonly MeasurementTotalRow[],
  { width, height }: Size,
  widthOf: TextWidth,
  drawable: (text: string) => string = (text) => text,
): SummaryLayout {
  const columns = summaryColumns(width);
  const room = height - HEIGHT_BESIDE_ROWS;
  const sheets: SummaryRow[][] = [[]];
  let used = 0;
  for (const total of totals.slice(0, MAX_SUMMARY_ROWS)) {
    const cells = cellTexts(total).map((text, place) =>
      wrapCellText(drawable(cutText(text, MAX_CELL)), columns[place]!.width - CELL_GAP, widthOf),
    );
    const row = { cells, height: Math.max(...cells.map((lines) => lines.length)) * SUMMARY_LINE + 4 };
    if (used > 0 && used + row.height > room) {
      sheets.push([]);
      used = 0;
    }
    sheets.at(-1)!.push(row);
    used += row.height;
  }
  return { sheets, leftOut: Math.max(0, totals.length - MAX_SUMMARY_ROWS) };
}

function unbroken(text: string): string {
  return text.replaceAll(" ", "\u00a0");
}

export function cellTexts(total: MeasurementTotalRow): string[] {
  const { subject, measureLabel, scale, count, reason } = total;
  return [
    reason ? `${subject} (separate row: ${reason})` : subject,
    measureLabel,
    fromGroupsText(total) || scale || "None",
    String(count),
    [summaryTotalText(total, measureLabel), ...extraTotalTexts(total).map(unbroken)].join(", "),
  ];
}
