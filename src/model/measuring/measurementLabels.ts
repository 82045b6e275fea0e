import { MEASURING_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, MarkupMeasure } from "@quorvel/annotations/model/markupRecord";
import { takeoffKindOf, unitSystemOf } from "@quorvel/annotations/model/operations/takeoff";
import { hasDerivedLabel } from "@quorvel/annotations/model/quantities/derivedLabel";
import { markupQuantity } from "@quorvel/annotations/model/quantities/markupQuantity";
import { lengthPrefix } from "@quorvel/annotations/model/quantities/quantityLabels";
import { PRECISION_CHOICES, readPrecision } from "@quorvel/annotations/model/reviewData";
import type { PageIndex } from "@quorvel/core/pageCounting";
import {
  formatQuantity,
  isLabelUnitChoice,
  type LabelUnitChoice,
  type LabelUnits,
} from "@quorvel/measure/geometry/labels";
import type { Quantity } from "@quorvel/measure/geometry/quantity";
import { type NumberFormat, type RectilinearMeasure, toPdfMeasure } from "@quorvel/measure/scales/pdfMeasure";
import { isValidScale, type MeasureSettings, scaleKey } from "@quorvel/measure/scales/scale";
import type { Precision } from "@quorvel/measure/units/precision";
import { significantText } from "@quorvel/measure/units/significant";
import {
  convertLength,
  isImperialUnit,
  isLandAreaUnit,
  isLengthUnit,
  type LengthUnit,
} from "@quorvel/measure/units/units";
import { systemOfLabels } from "./quantity-units/labelUnits";
import { sameFields } from "./quantity-units/measureTools";
import { volumeText } from "./quantity-units/quantityTexts";
import { volumeFromMeasure, volumeUnitFor, widthAndDepthOf } from "./quantity-units/volumes";
import {
  decimalPlacesOf,
  isDecimalStep,
  isFractionDenominator,
  isPlacesPrecision,
  toImperialPrecision,
} from "./rules/precisionChoices";

/**
 * From a measured quantity to its label. The two choices that a person has, label units and precision, stand in each
 * markup's data; for the numbers that name a precision see `rules/precisionChoices`.
 */

const singleUnits = ["mm", "cm", "km", "ft", "in", "yd", "mi"] as const;
type SingleUnit = (typeof singleUnits)[number];

/** Feet and inches are shown in sixteenths where only decimal places were chosen. */
const FEET_AND_INCHES_PRECISION = 16;

export function precisionRecord(precision: number, unit: LengthUnit): Precision {
  const takesFractions = unit === "in" || unit === "ft-in";
  if (takesFractions && isFractionDenominator(precision)) return { display: "fraction", denominator: precision };
  return { display: "decimal", places: decimalPlacesOf(precision) };
}

/** The unit of a choice that labels both lengths and areas in one unit. */
export function singleLabelUnit(choice: LabelUnitChoice): SingleUnit | undefined {
  return singleUnits.find((unit) => unit === choice);
}

export function labelOptionsFor(worldUnit: LengthUnit, choice: LabelUnitChoice, precision: number): LabelUnits {
  const ownSystem = isImperialUnit(worldUnit) ? "imperial" : "metric";
  if (isLandAreaUnit(choice)) {
    const options = labelOptionsFor(worldUnit, ownSystem, precision);
    return { ...options, areaUnit: choice, areaPrecision: precisionRecord(precision, "m") };
  }
  const single = choice === "metric" ? "m" : singleLabelUnit(choice);
  if (single) return labelOptions(single, single, precision, precision);
  if (choice === "imperial") return labelOptions("ft-in", "ft", feetAndInchesPrecision(precision), precision);
  const other = ownSystem === "imperial" ? "metric" : "imperial";
  return {
    ...labelOptionsFor(worldUnit, ownSystem, precision),
    also: labelOptionsFor(worldUnit, other, precision),
  };
}

function labelOptions(unit: LengthUnit, areaUnit: LengthUnit, precision: number, areaPrecision: number): LabelUnits {
  return {
    unit,
    areaUnit,
    precision: precisionRecord(precision, unit),
    areaPrecision: precisionRecord(areaPrecision, areaUnit),
    style: { inchMarks: true },
  };
}

function feetAndInchesPrecision(precision: number): number {
  return isPlacesPrecision(precision) ? FEET_AND_INCHES_PRECISION : precision;
}

export function quantityText(
  { value, quantity, unit }: Pick<Quantity, "value" | "quantity" | "unit">,
  choice: LabelUnitChoice,
  precision: number,
): string {
  return formatQuantity(value, quantity, unit, labelOptionsFor(unit, choice, precision));
}

/** A markup's label units from its stored choice, else from its scale; the tools' stand in `quantity-units`. */
export function labelUnitsOf(stored: unknown, settings?: Pick<MeasureSettings, "scale"> | null): LabelUnitChoice {
  if (isLabelUnitChoice(stored)) return stored;
  const worldUnit = settings?.scale.world.unit;
  if (!isLengthUnit(worldUnit)) return "both";
  const single = singleUnits.find((unit) => unit === worldUnit);
  return single ?? (isImperialUnit(worldUnit) ? "imperial" : "metric");
}

/** Lists, totals and legends speak metres or feet as the markup's label does, and as its scale where that says neither. */
export function quantitySystemOf({ data, measure }: Annotation): "metric" | "imperial" {
  const settings = measure?.settings;
  return systemOfLabels(labelUnitsOf(data[MEASURING_KEYS.labelUnits], settings), settings?.scale.world.unit);
}

/** The unit in which a markup's quantity is told when it isn't that of its scale. */
export function quantityUnitOf(worldUnit: LengthUnit, markup: Annotation): LengthUnit {
  if (worldUnit !== "pt" && isToldInYards(markup)) return "yd";
  const isImperial = quantitySystemOf(markup) === "imperial";
  if (isImperial === isImperialUnit(worldUnit) || worldUnit === "pt") return unitSystemOf(worldUnit);
  return isImperial ? "ft-in" : "m";
}

/** Volumes and walls follow the choice of yards, as lengths and plain areas do. */
function isToldInYards(markup: Annotation): boolean {
  const kind = takeoffKindOf(markup);
  if (kind !== "volume" && kind !== "wall") return false;
  return labelUnitsOf(markup.data[MEASURING_KEYS.labelUnits], markup.measure?.settings) === "yd";
}

/** A markup's precision from its stored choice, fitted to its label units, else from its measure settings. */
export function labelPrecisionOf(
  stored: unknown,
  settings?: Partial<Pick<MeasureSettings, "scale" | "precision">> | null,
  choice?: LabelUnitChoice | null,
): number {
  if (typeof stored === "number" && PRECISION_CHOICES.includes(stored)) {
    return choice ? toImperialPrecision(stored, choice) : stored;
  }
  const precision = settings?.precision;
  if (!precision) return 2;
  if (precision.display === "fraction") {
    return isFractionDenominator(precision.denominator) ? precision.denominator : FEET_AND_INCHES_PRECISION;
  }
  if (precision.display !== "decimal") return 0;
  const places = isPlacesPrecision(precision.places) ? precision.places : 2;
  const worldUnit = settings?.scale?.world.unit;
  const step = Number((10 ** -places).toFixed(places));
  return (worldUnit === "in" || worldUnit === "ft-in") && isDecimalStep(step) ? step : places;
}

/** The label of a length or a net area that take-off data decides, such as a radius; null for all other markups. */
export function derivedLabelText(markup: Annotation, choice: LabelUnitChoice, precision: number): string | null {
  if (!hasDerivedLabel(markup)) return null;
  const quantity = markupQuantity(markup, undefined, null);
  if (!quantity?.unit || !Number.isFinite(quantity.value)) return null;
  const { kind, dimension, value, unit } = quantity;
  // An area must not change its units when something is cut out of it.
  if (kind === "area") return quantityText({ value, quantity: "area", unit }, choice, precision);
  if (dimension !== "length") return null;
  const text = lengthPrefix(kind) + quantityText({ value, quantity: "length", unit }, choice, precision);
  const volume = kind === "closed-perimeter" ? labelVolumeText(markup, value, unit, choice) : "";
  return volume ? `${text}, ${volume}` : text;
}

/** The volume that a markup's label also says, from its length; empty when it says none. */
export function labelVolumeText(
  markup: Annotation,
  length: number,
  lengthUnit: LengthUnit,
  choice: LabelUnitChoice,
): string {
  if (markup.data[MEASURING_KEYS.labelVolume] !== true) return "";
  const { width, depth } = widthAndDepthOf(markup);
  const isImperial = isImperialUnit(lengthUnit);
  const volumeUnit = volumeUnitFor(choice, isImperial);
  return volumeText(volumeFromMeasure(length, lengthUnit, width, depth, isImperial, volumeUnit));
}

/** Where a choice of units or precision holds: on one page, and wherever else its scale is used. */
export interface RelabelTarget {
  readonly page: PageIndex;
  /** Null for a page without a scale. */
  readonly scaleKey: string | null;
}

function measureToRelabel({ page, measure }: Annotation, target: RelabelTarget): MarkupMeasure | null {
  if (!measure || page === target.page) return measure;
  const { scale } = measure.settings;
  return isValidScale(scale) && scaleKey(scale) === target.scaleKey ? measure : null;
}

/** The markups that a new precision changes, as it leaves them but for their labels. */
export function markupsWithPrecision(
  markups: readonly Annotation[],
  target: RelabelTarget,
  choice: number,
): Annotation[] {
  return markups.flatMap((markup) => {
    const measure = measureToRelabel(markup, target);
    if (!measure) return [];
    const { settings } = measure;
    const precision = precisionRecord(choice, settings.scale.world.unit);
    const stored = markup.data[MEASURING_KEYS.precision];
    const isStored = stored !== undefined && readPrecision(stored) === choice;
    if (isStored && sameFields(precision, settings.precision)) return [];
    const data = { ...markup.data, [MEASURING_KEYS.precision]: choice };
    return [{ ...markup, data, measure: { ...measure, settings: { ...settings, precision } } }];
  });
}

/** The markups that new label units change, as they leave them but for their labels. */
export function markupsWithLabelUnits(
  markups: readonly Annotation[],
  target: RelabelTarget,
  choice: LabelUnitChoice,
): Annotation[] {
  return markups.flatMap((markup) => {
    const measure = measureToRelabel(markup, target);
    if (!measure) return [];
    const { [MEASURING_KEYS.labelUnitsAuto]: followsScale, ...data } = markup.data;
    if (followsScale !== true && labelUnitsOf(data[MEASURING_KEYS.labelUnits], measure.settings) === choice) return [];
    return [{ ...markup, data: { ...data, [MEASURING_KEYS.labelUnits]: choice } }];
  });
}

/** The settings with a scale that speaks the label units, for the measure that is written into files. */
export function labelMeasureSettings(
  settings: MeasureSettings,
  choice: LabelUnitChoice,
  precision: number,
): MeasureSettings {
  const { page, world } = settings.scale;
  const unit = labelLengthUnit(world.unit, choice);
  if (unit === world.unit || world.unit === "pt") {
    return { ...settings, precision: precisionRecord(precision, world.unit) };
  }
  const value = convertLength(world.value, world.unit, unit);
  // Programs that round the world side to a few decimals must not lose it.
  const factor = value > 0 && value < 1 ? 10 ** Math.ceil(-Math.log10(value)) : 1;
  return {
    ...settings,
    scale: { page: { ...page, value: page.value * factor }, world: { value: value * factor, unit } },
    precision: precisionRecord(unit === "ft-in" ? feetAndInchesPrecision(precision) : precision, unit),
  };
}

function labelLengthUnit(worldUnit: LengthUnit, choice: LabelUnitChoice): LengthUnit {
  const single = singleLabelUnit(choice);
  if (single) return single;
  if (choice === "metric") return "m";
  return choice === "imperial" || isImperialUnit(worldUnit) ? "ft-in" : "m";
}

/** The measure as files keep it, with units that other programs show behind feet and inches. */
export function labelMeasureRecord(
  settings: MeasureSettings,
  choice: LabelUnitChoice,
  precision: number,
): RectilinearMeasure {
  const labelled = labelMeasureSettings(settings, choice, precision);
  const { page, world } = labelled.scale;
  const measure = toPdfMeasure(labelled);
  const scaleText = [page, world].map(({ value, unit }) => `${significantText(value)} ${unit}`).join(" = ");
  return { ...measure, scaleText, distance: measure.distance.map((format) => withMarks(format, world.unit)) };
}

function withMarks(format: NumberFormat, worldUnit: LengthUnit): NumberFormat {
  if (format.unit === "in") return { ...format, unit: 'in"' };
  return format.unit === "ft" && worldUnit === "ft-in" ? { ...format, unit: "ft'" } : format;
}
