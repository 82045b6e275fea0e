/*
 * Brings two kinds of input into the form in which a page keeps its scale: parsed data that may
 * hold anything, and a scale measured in the program. Both paths end in two positive lengths, each
 * in a unit from a fixed list, and a label. A stored entry that breaks a rule is dropped without
 * harm to its neighbours, while a measured scale is first converted into the listed units.
 */
import { isPlainObject } from "@quorvel/core/plainObject";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import { isPositive, isValidScale, type Scale } from "@quorvel/measure/scales/scale";
import { scaleText } from "@quorvel/measure/scales/scaleText";
import { significantText } from "@quorvel/measure/units/significant";
import { convertLength, type LengthUnit } from "@quorvel/measure/units/units";
import { cleanReviewText, MARKUP_LIMITS } from "../../model/reviewData";

const METRIC_UNITS: readonly LengthUnit[] = ["mm", "cm", "m", "km"];
const PAGE_UNITS = ["pt", "in", "mm", "cm"] as const;
const WORLD_UNITS = ["mm", "cm", "m", "km", "in", "ft", "yd", "mi"] as const;

/** How near a ratio must lie to a whole number to be written as one. */
const WHOLE_RATIO_TOLERANCE = 0.0005;

export interface PageScale {
  /** Counted from 1. */
  readonly page: number;
  readonly scale: DrawingScale;
}

/** The usable entries of a parsed list of page scales, however many: what isn't read is lost with the next save. */
export function readPageScales(value: unknown, pageCount: number): PageScale[] {
  if (!Array.isArray(value)) return [];
  return value.map((entry) => readPageScale(entry, pageCount)).filter((entry) => entry !== null);
}

function readPageScale(entry: unknown, pageCount: number): PageScale | null {
  if (!isPlainObject(entry)) return null;
  const { page, pageValue, worldValue, label, source } = entry;
  const pageUnit = PAGE_UNITS.find((unit) => unit === entry.pageUnit);
  const worldUnit = WORLD_UNITS.find((unit) => unit === entry.worldUnit);
  if (typeof page !== "number" || !Number.isInteger(page) || page < 1 || page > pageCount) return null;
  if (!isPositive(pageValue) || !isPositive(worldValue) || !pageUnit || !worldUnit) return null;
  // Blank text counts as no label, so " " for 1 in to 20 ft becomes "1 in = 20 ft".
  const given = typeof label === "string" ? cleanReviewText(label, MARKUP_LIMITS.scaleLabel) : "";
  return {
    page,
    scale: {
      pageValue,
      pageUnit,
      worldValue,
      worldUnit,
      label: given.trim() ? given : `${pageValue} ${pageUnit} = ${worldValue} ${worldUnit}`,
      source: source === "preset" || source === "calibrated" ? source : "custom",
    },
  };
}

/** A measured scale as a page keeps it; null for a scale without positive sides. */
export function pageScaleFromMeasure(scale: Scale): DrawingScale | null {
  if (!isValidScale(scale)) return null;
  const page = sideIn(PAGE_UNITS, scale.page.value, scale.page.unit, "mm");
  // The value is taken over unchanged, since "ft-in" counts feet and differs only in how they are
  // written.
  const worldUnit = scale.world.unit === "ft-in" ? "ft" : scale.world.unit;
  const world = sideIn(WORLD_UNITS, scale.world.value, worldUnit, "m");
  // Checked again after conversion, which can round a tiny side down to zero and would leave the
  // ratio below without a divisor.
  if (!isPositive(page.value) || !isPositive(world.value)) return null;
  return {
    pageValue: page.value,
    pageUnit: page.unit,
    worldValue: world.value,
    worldUnit: world.unit,
    label:
      page.unit === world.unit || isMetric(scale)
        ? ratioLabel(convertLength(world.value, world.unit, page.unit) / page.value)
        : scaleText(scale),
    source: "custom",
  };
}

/** People write such scales as 1:200. */
function isMetric({ page, world }: Scale): boolean {
  // Looks at the units before conversion: 1 m to 2 pt is stored in mm and m, yet keeps its label
  // "1 m = 2 pt".
  return [page.unit, world.unit].every((unit) => METRIC_UNITS.includes(unit));
}

/**
 * A listed unit keeps its value exactly; only others are converted, so 1 m on the page becomes
 * 1000 mm.
 */
function sideIn<Unit extends LengthUnit>(units: readonly Unit[], value: number, unit: LengthUnit, other: Unit) {
  const known = units.find((candidate) => candidate === unit);
  return known ? { value, unit: known } : { value: convertLength(value, unit, other), unit: other };
}

function ratioLabel(ratio: number): string {
  const whole = Math.round(ratio);
  // The tolerance grows with the ratio: at 100 it is 0.05, so 100.02 is written 1:100 but 100.2
  // stays 1:100.2.
  const isWhole = whole > 0 && Math.abs(ratio - whole) <= WHOLE_RATIO_TOLERANCE * whole;
  return `1:${isWhole ? whole : significantText(ratio, 6)}`;
}
