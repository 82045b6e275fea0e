/*
 * Turns computed totals into short display texts, each function with its own rounding and its own
 * rule for leaving something out. Nothing is computed or kept here apart from two shared
 * formatters.
 */
import { areaUnitText, twoPlaces } from "@app/model/measuring/quantity-units/quantityTexts";
import { cubicUnit } from "@app/model/measuring/quantity-units/volumes";
import type { MeasurementTotalRow, TotalPart } from "@app/model/measuring/rules/totals";
import { formatNumber } from "@quorvel/measure/units/format";
import type { GroupTotal } from "./tableGroups";

const wholeNumber = new Intl.NumberFormat("en-GB", { maximumFractionDigits: 0 });
const hundredths = new Intl.NumberFormat("en-GB", { minimumFractionDigits: 2, maximumFractionDigits: 2 });

/** The total of a summary row, or of one of its parts: "1,250.00 m", "18 ea". */
export function summaryTotalText(
  { total, unit }: Pick<MeasurementTotalRow | TotalPart, "total" | "unit">,
  measureLabel: string,
): string {
  // NaN and the infinities give an empty text, without the unit.
  if (!Number.isFinite(total)) return "";
  // The label decides the format, not the unit: 1250 reads "1,250" under "Count" and "1,250.00"
  // under another label.
  return `${(measureLabel === "Count" ? wholeNumber : hundredths).format(total)} ${unit}`;
}

/** What the markups stand for besides. */
export function extraTotalTexts({
  area,
  areaUnit,
  length,
  lengthUnit,
  volume,
  volumeUnit,
  unit,
}: MeasurementTotalRow): string[] {
  // Only `undefined` drops a part, so an area of 0 still shows. The order stays area, length,
  // volume.
  return [
    area === undefined ? "" : `Area ${formatNumber(area, 2)} ${areaUnitText(areaUnit ?? "m")}`,
    length === undefined ? "" : `Length ${formatNumber(length, 2)} ${lengthUnit ?? "m"}`,
    volume === undefined ? "" : `${twoPlaces(volume)} ${volumeUnit ?? cubicUnit(unit === "ft" ? "ft" : "m")}`,
  ].filter(Boolean);
}

/** A total in the head of a group: "21.84 m", "7 ea", "12.5 m (1:50)". */
export function groupTotalText({ dimension, unit, total, scale }: GroupTotal): string {
  // A count is rounded to a whole number: 6.6 gives "7".
  const value = dimension === "Count" ? String(Math.round(total)) : twoPlaces(total);
  return `${value} ${unit}${scale ? ` (${scale})` : ""}`;
}
