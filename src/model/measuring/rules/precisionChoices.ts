import type { LabelUnitChoice } from "@quorvel/measure/geometry/labels";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import { wholePlaces } from "@quorvel/measure/units/precision";
import { isImperialUnit, type LengthUnit } from "@quorvel/measure/units/units";

/**
 * How exactly labels are written is one number, kept in markups and settings: 0 to 5 are decimal places, 8 to 64 the
 * denominators of fractions, and the steps below 1 are decimals of feet and inches, which are else shown in fractions.
 */
const PLACES: readonly number[] = [0, 1, 2, 3, 4, 5];
const DENOMINATORS: readonly number[] = [8, 16, 32, 64];
const DECIMAL_STEPS: readonly number[] = [0.1, 0.01, 0.001, 0.0001];

export interface PrecisionChoice {
  readonly value: number;
  readonly label: string;
}

const placesChoices = PLACES.map((value) => ({ value, label: (10 ** -value).toFixed(value) }));
const fractionChoices = DENOMINATORS.map((value) => ({ value, label: `1/${value}` }));
const stepChoices = DECIMAL_STEPS.map((value) => ({ value, label: String(value) }));

export function isDecimalStep(precision: number): boolean {
  return DECIMAL_STEPS.includes(precision);
}

export function isPlacesPrecision(precision: number): boolean {
  return PLACES.includes(precision);
}

export function isFractionDenominator(precision: number): boolean {
  return DENOMINATORS.includes(precision);
}

export function isImperialUnits(units: LabelUnitChoice): boolean {
  return units === "imperial" || units === "in";
}

function takesFractions(units: LabelUnitChoice): boolean {
  return isImperialUnits(units) || units === "both";
}

export function isFractionPrecision(precision: number, units: LabelUnitChoice): boolean {
  return takesFractions(units) && !isDecimalStep(precision);
}

/** The decimal places that a precision comes to where fractions can't be shown. */
export function decimalPlacesOf(precision: number): number {
  if (isFractionDenominator(precision)) return 2;
  const step = DECIMAL_STEPS.indexOf(precision);
  return step < 0 ? wholePlaces(precision) : step + 1;
}

export function precisionChoices(units: LabelUnitChoice, precision: number): PrecisionChoice[] {
  if (!takesFractions(units)) return placesChoices;
  if (isDecimalStep(precision)) return stepChoices;
  return units === "both" ? [...placesChoices, ...fractionChoices] : fractionChoices;
}

/** Between fractions and decimals of feet and inches. */
export function switchPrecisionStyle(toFraction: boolean, precision: number, units: LabelUnitChoice): number {
  if (toFraction) return isDecimalStep(precision) ? 8 : precision;
  if (!isFractionPrecision(precision, units)) return precision;
  if (isFractionDenominator(precision)) return 0.1;
  return DECIMAL_STEPS[Math.min(4, Math.max(1, Math.round(precision))) - 1];
}

/** Units that are shown in fractions turn decimal places into one. */
export function toImperialPrecision(precision: number, units: LabelUnitChoice): number {
  if (!isImperialUnits(units) || isFractionDenominator(precision) || isDecimalStep(precision)) return precision;
  return units === "imperial" ? 16 : nearestDenominator(wholePlaces(precision));
}

/** The fraction whose size comes nearest to that of the last decimal place. */
function nearestDenominator(places: number): number {
  const distances = DENOMINATORS.map((denominator) => Math.abs(Math.log(denominator * 10 ** -places)));
  return DENOMINATORS[distances.indexOf(Math.min(...distances))];
}

/** What a precision becomes when the label units change. */
export function precisionForUnits(precision: number, units: LabelUnitChoice, worldUnit?: LengthUnit | null): number {
  if (isDecimalStep(precision)) return takesFractions(units) ? precision : decimalPlacesOf(precision);
  if (isFractionDenominator(precision)) {
    return isImperialUnits(units) || (units === "both" && isImperialUnit(worldUnit)) ? precision : 1;
  }
  return isImperialUnits(units) ? 8 : precision;
}

/** What a precision becomes when the page's scale changes. */
export function precisionForScale(precision: number, units: LabelUnitChoice, scale?: DrawingScale | null): number {
  if (!scale) return precision;
  const isArchitectural =
    scale.source === "preset" && scale.pageUnit === "in" && scale.worldUnit === "ft" && scale.worldValue === 1;
  if (!isArchitectural || !isImperialUnits(units) || isFractionDenominator(precision) || isDecimalStep(precision)) {
    return precisionForUnits(precision, units, scale.worldUnit);
  }
  if (scale.pageValue === 1 / 16 || scale.pageValue === 3 / 16) return 16;
  return scale.pageValue === 3 / 32 ? 32 : 8;
}
