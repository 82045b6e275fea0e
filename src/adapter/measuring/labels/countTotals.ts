import type { CountTotal } from "@quorvel/annotations/model/quantities/countSummary";
import { type AreaUnit, isLandAreaUnit, type LengthUnit } from "@quorvel/measure/units/units";

/** The unit in which counted lengths and areas are summed up beside a scale with this world unit. */
export function countUnitFamily(unit: LengthUnit | null | undefined): "m" | "ft" | "mi" {
  if (unit === "mi") return "mi";
  return unit === "in" || unit === "ft" || unit === "yd" ? "ft" : "m";
}

/** The total in the unit that goes with the page's scale; as it is where it doesn't convert. */
export function countTotalInFamily<Unit extends AreaUnit>(
  total: CountTotal<Unit>,
  pageUnit: LengthUnit | null,
  convert: (value: number, from: Unit, to: Unit) => number,
): CountTotal<Unit> {
  if (!pageUnit || !total.unit || isLandAreaUnit(total.unit)) return total;
  // Lengths and areas alike have the units of a family.
  const unit = countUnitFamily(pageUnit) as Unit;
  const sum = convert(total.total, total.unit, unit);
  const each = total.each === null ? null : convert(total.each, total.unit, unit);
  return Number.isFinite(sum + (each ?? 0)) ? { ...total, total: sum, each, unit } : total;
}
