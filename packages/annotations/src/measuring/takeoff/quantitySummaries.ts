/*
 * Gathers the rows of measured markups into totals for a summary list. Rows are grouped by a text
 * key, each group is folded into one summary, and the summaries are sorted for reading. A group is
 * uniform in subject, dimension, scale and unit, so its first row can speak for all of them and
 * the values can be added without converting. Lengths and areas that counted markers stand for may
 * differ in unit within a group, and are left to `lengthTotal` and `areaTotal`.
 */
import { compareNaturally } from "@quorvel/core/compareNaturally";
import { groupBy } from "@quorvel/core/groupBy";
import { scaleKey } from "@quorvel/measure/scales/scale";
import type { AreaUnit, LengthUnit } from "@quorvel/measure/units/units";
import { MEASURE_KIND_NAMES, type TakeoffDimension } from "../../model/operations/takeoff";
import { areaTotal, lengthTotal } from "../../model/quantities/countSummary";
import type { QuantityRow } from "./quantityRows";

/** The total of the rows that share a subject, a dimension, a scale and a unit. */
export interface QuantitySummary {
  readonly subject: string;
  readonly dimension: TakeoffDimension;
  /** Display names, joined by ", ". */
  readonly kinds: string;
  readonly scaleText: string;
  readonly unitText: string;
  readonly items: number;
  /** NaN for angles, which have no sum. */
  readonly total: number;
  /**
   * Left out, not 0, where no row of the group has a perimeter.
   */
  readonly perimeter?: number;
  /** Ascending, counted from 0. */
  readonly pages: readonly number[];
  /**
   * The most decimals that any row of the group needs, so that the total is no coarser than its
   * parts.
   */
  readonly places: number;
  /** What the counted markers stand for. */
  readonly length?: number;
  readonly lengthUnit?: LengthUnit;
  readonly area?: number;
  readonly areaUnit?: AreaUnit;
}

const DIMENSIONS: readonly TakeoffDimension[] = ["length", "area", "volume", "count", "angle"];

export function summariseQuantities(rows: readonly QuantityRow[]): QuantitySummary[] {
  return Array.from(groupBy(rows, groupKey).values(), summaryOf).sort(compareSummaries);
}

/**
 * JSON keeps the parts apart even where a subject contains commas or quotes. The subject is
 * lowered for the key alone: "Room 10" and "room 10" share a group, which shows the spelling of
 * its first row.
 */
function groupKey({ subject, quantity, scaleText }: QuantityRow): string {
  const { dimension, scale, unitText } = quantity;
  return JSON.stringify([subject.toLowerCase(), dimension, scale ? scaleKey(scale) : "", scaleText, unitText]);
}

/**
 * A later comparison counts where the earlier ones give 0. Natural order puts "Room 2" before
 * "Room 10".
 */
function compareSummaries(a: QuantitySummary, b: QuantitySummary): number {
  return (
    compareNaturally(a.subject, b.subject) ||
    DIMENSIONS.indexOf(a.dimension) - DIMENSIONS.indexOf(b.dimension) ||
    compareNaturally(a.scaleText, b.scaleText)
  );
}

function summaryOf(rows: readonly QuantityRow[]): QuantitySummary {
  const [{ subject, scaleText, quantity }] = rows;
  const { dimension, unitText } = quantity;
  const details = rows.flatMap((row) => row.quantity.detail ?? []);
  // `flatMap` drops the missing perimeters but keeps one of 0, which a test for truth would lose.
  const perimeters = details.flatMap(({ perimeter }) => perimeter ?? []);
  const length = lengthTotal(details);
  const area = areaTotal(details);
  return {
    subject,
    dimension,
    kinds: [...new Set(rows.map(({ kind }) => MEASURE_KIND_NAMES[kind]))].join(", "),
    scaleText,
    unitText,
    items: rows.length,
    total: dimension === "angle" ? Number.NaN : sum(rows.map((row) => row.quantity.value)),
    ...(perimeters.length > 0 && { perimeter: sum(perimeters) }),
    pages: [...new Set(rows.map(({ page }) => page))].sort((a, b) => a - b),
    places: rows.reduce((most, { places }) => Math.max(most, places), 0),
    ...(length.bearing > 0 && { length: length.total, lengthUnit: length.unit }),
    ...(area.bearing > 0 && { area: area.total, areaUnit: area.unit }),
  };
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}
