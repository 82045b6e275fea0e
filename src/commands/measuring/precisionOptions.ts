/*
 * Works out which precisions can be offered beside the label units, how one is worded, and how a
 * calibration in feet or inches switches between fractions and decimals. A precision is a plain
 * number throughout, read either as a fraction's denominator or as decimals.
 */
import {
  decimalPlacesOf,
  isFractionDenominator,
  isFractionPrecision,
  type PrecisionChoice,
  precisionChoices,
  switchPrecisionStyle,
} from "@app/model/measuring/rules/precisionChoices";
import type { MeasureChoice } from "@app/model/saved-tools/savedTool";
import type { LabelUnitChoice } from "@quorvel/measure/geometry/labels";
import type { LengthUnit } from "@quorvel/measure/units/units";

/**
 * A denominator of 8 gives "1/8"; two decimal places give "0.01", and none give "1".
 */
export function precisionLabel(precision: number): string {
  if (isFractionDenominator(precision)) return `1/${precision}`;
  const places = decimalPlacesOf(precision);
  return (10 ** -places).toFixed(places);
}

/** What can be chosen beside these units; the current precision is always among it. */
export function precisionOptions(units: LabelUnitChoice, current: number): PrecisionChoice[] {
  const choices = precisionChoices(units, current);
  const isThere = choices.some(({ value }) => value === current);
  return isThere ? choices : [...choices, { value: current, label: precisionLabel(current) }];
}

/** What a calibration in feet or inches changes when the person wants fractions there, or none; null for nothing. */
export function calibrationPrecisionChange(
  wantsFractions: boolean,
  unit: LengthUnit,
  { units, precision }: Pick<MeasureChoice, "units" | "precision">,
): Pick<MeasureChoice, "units" | "precision"> | null {
  // Other units never change the precision, nor does a style that is already the wanted one.
  if ((unit !== "in" && unit !== "ft") || wantsFractions === isFractionPrecision(precision, units)) return null;
  if (!wantsFractions) return { precision: switchPrecisionStyle(false, precision, units), units };
  const keepsUnits = units === "both" || units === "imperial" || units === "in";
  // A denominator is kept; anything else becomes eighths. Metric units with decimals turn into 8
  // and "imperial", while "in" stays "in".
  const change = {
    precision: isFractionDenominator(precision) ? precision : 8,
    units: keepsUnits ? units : "imperial",
  } as const;
  return change.precision === precision && change.units === units ? null : change;
}
