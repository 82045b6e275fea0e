/*
 * Turns the measurements of a markup into short texts with their units, such as "Run 10.0 m, drop
 * 1.5 m (-1.0, -0.5)". The detail texts take one part of a measurement, give an empty string when
 * that part is missing, and format their numbers through `twoPlaces`. `valueText` formats on its
 * own, because totals need thousands separators and may need more places.
 */
import { formatNumber } from "@quorvel/measure/units/format";
import { isLandAreaUnit } from "@quorvel/measure/units/units";
import type { MarkupMeasurement } from "../../markupRow";
import { type Thickness, volumeUnitOf } from "./volumes";

/** The short texts of the markup list, each empty where there is nothing to tell. */

/** At most two decimal places, at least one: "1.5", "2.0". */
export function twoPlaces(value: number): string {
  return Number.isFinite(value) ? formatNumber(value, 2) : "";
}

export function volumeText(thickness: Thickness | null | undefined): string {
  // A thickness can lack its volume, as when just a width or a depth is known.
  if (thickness?.volume === undefined) return "";
  return `${twoPlaces(thickness.volume)} ${volumeUnitOf(thickness)}`;
}

export function volumeDetailText(thickness: Thickness | null | undefined): string {
  if (!thickness) return "";
  const { width, depth, unit } = thickness;
  const parts = [
    width === undefined ? "" : `width ${twoPlaces(width)} ${unit}`,
    depth === undefined ? "" : `depth ${twoPlaces(depth)} ${unit}`,
    volumeText(thickness),
  ];
  // Missing parts are empty strings and are dropped before joining, so no stray commas remain. The
  // capital is set last because either width or depth may come first.
  const text = parts.filter(Boolean).join(", ");
  return text.charAt(0).toUpperCase() + text.slice(1);
}

export function riseText({ rise, unit }: Pick<MarkupMeasurement, "rise" | "unit">): string {
  if (!rise) return "";
  const { run, total, segments } = rise;
  // The word carries the sign of the total, hence `Math.abs`; the segments keep their own signs. A
  // total of 0 reads as a rise.
  const climb = `${total < 0 ? "drop" : "rise"} ${twoPlaces(Math.abs(total))} ${unit}`;
  return `Run ${twoPlaces(run)} ${unit}, ${climb} (${segments.map(twoPlaces).join(", ")})`;
}

export function lengthDetailText({ length }: Pick<MarkupMeasurement, "length">): string {
  return length ? totalAndEach(length, length.unit) : "";
}

export function areaDetailText({ area }: Pick<MarkupMeasurement, "area">): string {
  return area ? totalAndEach(area, areaUnitText(area.unit)) : "";
}

function totalAndEach({ total, each }: { readonly total: number; readonly each?: number }, unit: string): string {
  const text = `${twoPlaces(total)} ${unit}`;
  // `each` is compared with undefined so that a value of 0 is still told.
  return each === undefined ? text : `${text} (${twoPlaces(each)} ${unit} each)`;
}

/** For lists and CSV files; labels write "m²". */
export function areaUnitText(unit: string): string {
  // "m" becomes "m2", while a land area unit such as "ha" is an area already and stays as it is.
  return isLandAreaUnit(unit) ? unit : `${unit}2`;
}

export function arcDetailText({ arc, unit }: Pick<MarkupMeasurement, "arc" | "unit">): string {
  return arc ? `Radius ${twoPlaces(arc.radius)} ${unit}, sweep ${twoPlaces(arc.sweep)} deg` : "";
}

/** A total in digits like those of the labels; `places` when they have more than two. */
export function valueText(value: number, unit: string, kind: string, places = 2): string {
  if (kind === "angle" || !Number.isFinite(value)) return "";
  // Counts have no decimals. For other kinds `places` can raise the limit above two but not lower
  // it.
  const number = formatNumber(value, kind === "count" ? 0 : Math.max(places, 2), { thousandsSymbol: "," });
  return `${number} ${unit}`;
}
