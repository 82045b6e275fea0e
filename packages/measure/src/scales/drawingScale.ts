/*
 * Describes page scales as a pair of lengths, one on paper and one in the world, each in its own
 * unit and with a label for people. Scales come from the preset lists, from typed values or from a
 * line of known length. `metresPerPoint` reduces them to one number, which lets
 * `printedDrawingScale` compare a resized scale with the presets. The label may be rounded; the
 * values are what measuring must use.
 */
import { fractionText } from "../units/digits";
import { significantText } from "../units/significant";
import { metresPerUnit, unitSystem } from "../units/units";
import { type DrawingUnit, formatFeetInchesFromMetres } from "./lengthText";
import { isPositive } from "./scale";

/** The scale of a page, as chosen from a list, typed or measured. */
export interface DrawingScale {
  /**
   * So much paper stands for `worldValue` in the world: 1 in and 10 ft for 1" = 10'.
   */
  readonly pageValue: number;
  readonly pageUnit: DrawingUnit;
  readonly worldValue: number;
  readonly worldUnit: DrawingUnit;
  readonly label: string;
  readonly source: "preset" | "custom" | "calibrated";
}

export const metricScalePresets: readonly DrawingScale[] = [
  1, 2, 5, 10, 20, 25, 50, 75, 100, 125, 200, 250, 500, 1000, 1250, 2500,
].map((ratio) => preset(1, "mm", ratio, "mm", ratioLabel(ratio)));

/**
 * Each size must be a whole number of 1/32 inch, as `BigInt` throws on a fraction: 3/32 gives 3,
 * and 1.5 gives 48.
 */
const architecturalScales = [1 / 16, 3 / 32, 1 / 8, 3 / 16, 1 / 4, 3 / 8, 1 / 2, 3 / 4, 1, 1.5, 3].map((inches) =>
  preset(inches, "in", 1, "ft", `${fractionText(BigInt(inches * 32), 32)}" = 1'-0"`),
);
const engineeringScales = [10, 20, 30, 40, 50, 60, 100].map((feet) => preset(1, "in", feet, "ft", `1" = ${feet}'`));

export const imperialScalePresets: readonly DrawingScale[] = [...architecturalScales, ...engineeringScales];

/**
 * Looks at the two values only; units, label and source are not checked. Null and undefined give
 * false.
 */
export function isValidDrawingScale(value: unknown): value is DrawingScale {
  const { pageValue, worldValue } = (value ?? {}) as Partial<DrawingScale>;
  return isPositive(pageValue) && isPositive(worldValue);
}

/**
 * A relative difference, to absorb rounding after a division.
 */
const SAME_SCALE = 1e-6;

/** World metres per PDF point. */
export function metresPerPoint({ pageValue, pageUnit, worldValue, worldUnit }: DrawingScale): number {
  // The quotient is the plain ratio, free of units. For 1:50 it is 50, so one point stands for
  // about 0.01764 m.
  return ((worldValue * metresPerUnit[worldUnit]) / (pageValue * metresPerUnit[pageUnit])) * metresPerUnit.pt;
}

export function customScale(
  pageValue: number,
  pageUnit: DrawingUnit,
  worldValue: number,
  worldUnit: DrawingUnit,
): DrawingScale {
  // 1 mm = 50 mm reads as 1:50, but 2 mm = 100 mm keeps both its sides in the label.
  const isRatio = pageUnit === worldUnit && pageValue === 1;
  const label = isRatio
    ? ratioLabel(worldValue)
    : `${significantText(pageValue, 8)} ${pageUnit} = ${significantText(worldValue, 8)} ${worldUnit}`;
  return { pageValue, pageUnit, worldValue, worldUnit, label, source: "custom" };
}

/** The scale under which a length on the page, in points, measures so many metres. */
export function calibratedScale(
  pagePoints: number,
  realMetres: number,
  system: "metric" | "imperial",
): DrawingScale | null {
  // A line without length, or a real length of zero, gives no ratio.
  if (!isPositive(pagePoints) || !isPositive(realMetres)) return null;
  const pageMetres = pagePoints * metresPerUnit.pt;
  const source = "calibrated";
  if (system === "metric") {
    // 72 points are an inch, 0.0254 m; if they measure 1.27 m, the value is 50. Only the label is
    // cut to four significant digits.
    const worldValue = realMetres / pageMetres;
    const label = `${ratioLabel(Number(worldValue.toPrecision(4)))} (calibrated)`;
    return { pageValue: 1, pageUnit: "mm", worldValue, worldUnit: "mm", label, source };
  }
  // World metres to one inch of paper. The label rounds them to feet and inches, while
  // `worldValue` keeps the unrounded feet.
  const metresPerInch = realMetres / (pageMetres / metresPerUnit.in);
  const label = `1" = ${formatFeetInchesFromMetres(metresPerInch)} (calibrated)`;
  return { pageValue: 1, pageUnit: "in", worldValue: metresPerInch / metresPerUnit.ft, worldUnit: "ft", label, source };
}

/** As `printedScale`, under the name that people know it by: a half-size print of 1:50 is 1:100. */
export function printedDrawingScale(scale: DrawingScale, factor: number): DrawingScale {
  const { pageValue, pageUnit, worldValue, worldUnit, source } = scale;
  // A larger print spreads the same world over more points, so each point stands for less.
  const metres = metresPerPoint(scale) / factor;
  const isUsual = (usual: DrawingScale) => Math.abs(metresPerPoint(usual) / metres - 1) < SAME_SCALE;
  // Units must match too, so that a scale in inches and feet never comes back as a metric ratio.
  // 1/8" = 1'-0" at half size finds the preset for 1/16".
  const usual = [...metricScalePresets, ...imperialScalePresets].find(
    (candidate) => candidate.pageUnit === pageUnit && candidate.worldUnit === worldUnit && isUsual(candidate),
  );
  // Calibrated scales are built anew from one point and its metres, and win over a matching preset
  // so that they remain marked as calibrated.
  const calibrated = source === "calibrated" ? calibratedScale(1, metres, unitSystem(worldUnit)) : null;
  return calibrated ?? usual ?? customScale(pageValue, pageUnit, worldValue / factor, worldUnit);
}

function preset(
  pageValue: number,
  pageUnit: DrawingUnit,
  worldValue: number,
  worldUnit: DrawingUnit,
  label: string,
): DrawingScale {
  // Frozen because the lists and `printedDrawingScale` hand out the same object to every caller.
  return Object.freeze({ pageValue, pageUnit, worldValue, worldUnit, label, source: "preset" });
}

function ratioLabel(ratio: number): string {
  // Whole ratios are written in full; others get six significant digits.
  return `1:${Number.isInteger(ratio) ? ratio : significantText(ratio, 6)}`;
}
