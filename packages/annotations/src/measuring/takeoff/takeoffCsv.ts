/*
 * Turns takeoff results into CSV text, either as totals or as single markups. Both exports build a
 * list of columns, each pairing a title with a function that reads one cell from a row, and hand
 * it with the rows to `csvTable`. Columns for optional quantities join the list only when some row
 * has such a value, so the whole set of rows is looked at before the table is made.
 */
import { formatNumber } from "@quorvel/measure/units/format";
import { unitLabel } from "@quorvel/measure/units/units";
import { toMillionths } from "../../model/data-records/countStyle";
import { MEASURE_KIND_NAMES } from "../../model/operations/takeoff";
import type { QuantityDetail } from "../../model/quantities/measuredQuantity";
import { type CsvColumn, csvTable, type LinesUnder } from "./csv";
import { placesShowing, type QuantityRow } from "./quantityRows";
import type { QuantitySummary } from "./quantitySummaries";

/**
 * Matches the six decimals that `cleanQuantityEach` keeps, so an amount per marker isn't cut to
 * the row's own places.
 */
const EACH_PLACES = 6;

/** Empty for a number that is missing. */
function numberText(value: number | undefined, places: number): string {
  // NaN and infinities leave the cell empty too, whereas 0 is still formatted.
  return value !== undefined && Number.isFinite(value) ? formatNumber(value, placesShowing(value, places)) : "";
}

/** Whole, since the volume is made with it: 0.125 m stays that beside a volume without decimals. */
function depthText(depth: number | undefined, places: number): string {
  // Rounding first drops floating-point residue that would otherwise count as decimals: 0.125
  // gives "125", so three places. A missing depth counts as 0 here, and its cell stays empty
  // below.
  const [, decimals = ""] = String(toMillionths(depth ?? 0)).split(".");
  return numberText(depth, Math.max(places, decimals.length));
}

/** The totals, one a line. */
export function takeoffSummaryCsv<Summary extends QuantitySummary>(
  summaries: readonly Summary[],
  linesUnder?: LinesUnder<Summary>,
): string {
  // Pages are counted from 0 inside, so [0, 2] is written as "1 3".
  const columns: CsvColumn<QuantitySummary>[] = [
    ["Subject", ({ subject }) => subject],
    ["Quantity", ({ dimension }) => dimension],
    ["Measured with", ({ kinds }) => kinds],
    ["Scale", ({ scaleText }) => scaleText],
    ["Items", ({ items }) => items],
    ["Total", ({ total, places }) => numberText(total, places)],
    ["Unit", ({ unitText }) => unitText],
    ["Perimeter", ({ perimeter, places }) => numberText(perimeter, places)],
    ["Pages", ({ pages }) => pages.map((page) => page + 1).join(" ")],
  ];
  // Optional columns go at the end, which leaves the position of the fixed ones unchanged.
  if (summaries.some(({ length }) => length !== undefined)) {
    columns.push(
      ["Length", ({ length, places }) => numberText(length, Math.max(places, 2))],
      ["Length unit", ({ lengthUnit }) => lengthUnit ?? ""],
    );
  }
  if (summaries.some(({ area }) => area !== undefined)) {
    columns.push(
      ["Area", ({ area, places }) => numberText(area, Math.max(places, 2))],
      ["Area unit", ({ areaUnit }) => (areaUnit ? unitLabel(areaUnit, "area") : "")],
    );
  }
  return csvTable(columns, summaries, linesUnder);
}

/** The measured markups, one a line. */
export function takeoffItemsCsv(rows: readonly QuantityRow[], linesUnder?: LinesUnder<QuantityRow>): string {
  const detailOf = ({ quantity }: QuantityRow): QuantityDetail => quantity.detail ?? {};
  // The detail may be absent or lack this key; both give an empty cell.
  const detailColumn = (title: string, key: "grossArea" | "cutoutArea" | "depth" | "perimeter") =>
    [title, (row: QuantityRow) => numberText(detailOf(row)[key], row.places)] as const;
  const columns: CsvColumn<QuantityRow>[] = [
    ["Id", ({ id }) => id],
    ["Page", ({ page }) => page + 1],
    ["Subject", ({ subject }) => subject],
    ["Measurement", ({ kind }) => MEASURE_KIND_NAMES[kind]],
    ["Value", ({ quantity, places }) => numberText(quantity.value, places)],
    ["Unit", ({ quantity }) => quantity.unitText],
    ["Label", ({ quantity }) => quantity.label],
    ["Scale", ({ scaleText }) => scaleText],
    detailColumn("Gross area", "grossArea"),
    detailColumn("Cutouts", "cutoutArea"),
    ["Depth", (row) => depthText(detailOf(row).depth, row.places)],
    detailColumn("Perimeter", "perimeter"),
  ];
  if (rows.some((row) => detailOf(row).lengthEach !== undefined)) {
    columns.push(
      ["Length each", (row) => numberText(detailOf(row).lengthEach, EACH_PLACES)],
      ["Length unit", (row) => eachUnit(detailOf(row).lengthEach, detailOf(row).lengthUnit)],
    );
  }
  if (rows.some((row) => detailOf(row).areaEach !== undefined)) {
    // The unit falls back to "m" before it is labelled, and `eachUnit` then blanks it for rows
    // without an area.
    columns.push(
      ["Area each", (row) => numberText(detailOf(row).areaEach, EACH_PLACES)],
      ["Area unit", (row) => eachUnit(detailOf(row).areaEach, unitLabel(detailOf(row).areaUnit ?? "m", "area"))],
    );
  }
  return csvTable(columns, rows, linesUnder);
}

/**
 * Keeps a unit from standing beside an empty amount. The default is the same "m" that
 * `cleanCountLengthUnit` falls back to.
 */
function eachUnit(each: number | undefined, unit = "m"): string {
  return each === undefined ? "" : unit;
}
