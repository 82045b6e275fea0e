import { parseUnitName } from "../units/parse";
import { defaultPrecision, type NumberStyle, normalisePrecision, onePlace, type Precision } from "../units/precision";
import { convertLength, type Dimension, type LengthUnit, unitLabel } from "../units/units";
import {
  isPositive,
  isValidScale,
  type MeasureSettings,
  makeScale,
  type Scale,
  withUserUnit,
  worldMetresPerPoint,
  worldPerPoint,
} from "./scale";
import { parseScaleText, scaleText } from "./scaleText";

/** A PDF NumberFormat dictionary; each field names its key. */
export interface NumberFormat {
  /** U */
  readonly unit: string;
  /** C */
  readonly factor: number;
  /** F: decimal, fraction, round or truncate */
  readonly display: "D" | "F" | "R" | "T";
  /** D: a power of ten for decimals, the denominator of fractions, otherwise 1 */
  readonly precision: number;
  /** RD */
  readonly decimalSymbol: string;
  /** RT */
  readonly thousandsSymbol: string;
  /** PS */
  readonly prefix: string;
  /** SS */
  readonly suffix: string;
  /** O: suffix or prefix */
  readonly unitPosition: "S" | "P";
}

/** A PDF Measure dictionary of subtype RL. */
export interface RectilinearMeasure {
  /** R */
  readonly scaleText: string;
  /** X: turns a unit of user space into world units */
  readonly axis: readonly NumberFormat[];
  /** D: the first entry turns axis units into the shown unit, each further one the unit before it into its own */
  readonly distance: readonly NumberFormat[];
  /** A: turns squared axis units into the shown area unit */
  readonly area: readonly NumberFormat[];
}

export function toPdfMeasure(settings: MeasureSettings, userUnit = settings.userUnit ?? 1): RectilinearMeasure {
  const { scale, style } = settings;
  const factor = worldPerPoint(scale, userUnit);
  const worldUnit = scale.world.unit;
  const precision = normalisePrecision(settings.precision, worldUnit);
  const areaPrecision = precision.display === "fraction" ? onePlace : precision;
  const format = (unit: string, unitFactor: number) => numberFormat(unit, unitFactor, precision, style);
  const unit = worldUnit === "ft-in" ? "ft" : worldUnit;
  return {
    scaleText: scaleText(scale),
    axis: [format(unit, factor)],
    distance: worldUnit === "ft-in" ? [format("ft", 1), format("in", 12)] : [format(unit, 1)],
    area: [numberFormat(unitLabel(worldUnit, "area"), 1, areaPrecision, style)],
  };
}

function numberFormat(unit: string, factor: number, precision: Precision, style?: NumberStyle): NumberFormat {
  return {
    unit,
    factor,
    ...displayOf(precision),
    decimalSymbol: style?.decimalSymbol ?? ".",
    thousandsSymbol: style?.thousandsSymbol ?? ",",
    prefix: "",
    suffix: "",
    unitPosition: style?.unitPosition === "prefix" ? "P" : "S",
  };
}

function displayOf(precision: Precision): Pick<NumberFormat, "display" | "precision"> {
  switch (precision.display) {
    case "decimal":
      return { display: "D", precision: 10 ** precision.places };
    case "fraction":
      return { display: "F", precision: precision.denominator };
    case "round":
      return { display: "R", precision: 1 };
    case "truncate":
      return { display: "T", precision: 1 };
  }
}

/** How far rounding may part a scale's text and its factors. */
const ROUNDING_SHARE = 0.01;

/** A record as a file gives it: any field may be missing or wrong. */
type Loose<Type> = { readonly [Field in keyof Type]?: unknown };

/** Reads a measure record for lengths or areas; null when it holds no usable scale. */
export function fromPdfMeasure(
  measure: unknown,
  dimension: Dimension = "length",
  userUnit = 1,
): MeasureSettings | null {
  if (typeof measure !== "object" || measure === null) return null;
  const record = measure as Loose<RectilinearMeasure>;
  const axis = formatsOf(record.axis);
  const distance = formatsOf(record.distance);
  const area = formatsOf(record.area);
  const [own, other] = dimension === "area" ? [area, distance] : [distance, area];
  const factors = [
    scaleFromFactors(axis, own, dimension, userUnit),
    scaleFromFactors(axis, other, dimension === "area" ? "length" : "area", userUnit),
    scaleFromFactors(axis, [], dimension, userUnit),
  ];
  const told = parseScaleText(record.scaleText);
  // Readers put 1 for a factor that is missing.
  const checked = told ? checkedScale(told, axis[0]?.factor === 1 ? [] : factors) : factors[0];
  if (!checked) return null;
  const scale = dimension === "length" && isFeetThenInches(own) ? inFeetAndInches(checked) : checked;
  const format = own.at(-1) ?? other.at(-1) ?? axis.at(-1);
  const precision = normalisePrecision(format ? precisionOf(format) : defaultPrecision, scale.world.unit);
  const settings = format ? { scale, precision, style: styleOf(format) } : { scale, precision };
  return withUserUnit(settings, userUnit);
}

/**
 * The scale that the text tells, unless none of the factors bears it out: files measure by these, while the text, which
 * is for people, may round an eighth of an inch to 0.13 in or mean 1.25 by "1,250".
 */
function checkedScale(told: Scale, factors: readonly (Scale | null)[]): Scale {
  const known = factors.filter((scale) => scale !== null);
  const agrees = (scale: Scale) =>
    Math.abs(worldMetresPerPoint(scale) / worldMetresPerPoint(told) - 1) <= ROUNDING_SHARE;
  return known.length === 0 || known.some(agrees) ? told : known[0];
}

/** The text of a scale speaks of feet alone, also where lengths are shown in feet and inches. */
function inFeetAndInches(scale: Scale): Scale {
  const { value, unit } = scale.world;
  return unit === "ft" ? { ...scale, world: { value, unit: "ft-in" } } : scale;
}

function formatsOf(list: unknown): readonly Loose<NumberFormat>[] {
  return Array.isArray(list) ? list.filter((entry) => typeof entry === "object" && entry !== null) : [];
}

/** Still to be made sound by `normalisePrecision`. */
function precisionOf({ display, precision }: Loose<NumberFormat>): Loose<Precision> {
  if (display === "R") return { display: "round" };
  if (display === "T") return { display: "truncate" };
  if (display === "F") return { display: "fraction", denominator: precision };
  return isPositive(precision) && precision >= 1
    ? { display: "decimal", places: Math.log10(precision) }
    : defaultPrecision;
}

function styleOf({ decimalSymbol, thousandsSymbol, unitPosition }: Loose<NumberFormat>): NumberStyle {
  return {
    decimalSymbol: typeof decimalSymbol === "string" && decimalSymbol !== "" ? decimalSymbol : ".",
    thousandsSymbol: typeof thousandsSymbol === "string" ? thousandsSymbol : ",",
    unitPosition: unitPosition === "P" ? "prefix" : "suffix",
  };
}

/** The scale behind the factors of a measure whose text says none: so much of the page to one unit of the world. */
function scaleFromFactors(
  axis: readonly Loose<NumberFormat>[],
  shown: readonly Loose<NumberFormat>[],
  dimension: Dimension,
  userUnit: number,
): Scale | null {
  const axisFactor = axis[0]?.factor;
  const unit = parseFormatUnit((shown[0] ?? axis[0])?.unit);
  if (!isPositive(axisFactor) || !unit) return null;
  const given = shown[0]?.factor;
  const shownFactor = isPositive(given) ? given : 1;
  const worldPerUserUnit = axisFactor * (dimension === "area" ? Math.sqrt(shownFactor) : shownFactor);
  const feetAndInches = unit === "ft-in" || (dimension === "length" && isFeetThenInches(shown));
  const pageUnit = feetAndInches ? "in" : unit;
  const pageValue = convertLength(userUnit / worldPerUserUnit, "pt", pageUnit);
  const scale = makeScale(pageValue, pageUnit, 1, feetAndInches ? "ft-in" : unit);
  return isValidScale(scale) ? scale : null;
}

function isFeetThenInches(formats: readonly Loose<NumberFormat>[]): boolean {
  if (formats.length !== 2) return false;
  const [first, second] = formats.map((format) => parseFormatUnit(format.unit));
  return (first === "ft" || first === "ft-in") && second === "in";
}

/** Reads "sq ft", "square feet" and "ft²" as feet. */
function parseFormatUnit(unit: unknown): LengthUnit | null {
  if (typeof unit !== "string") return null;
  return parseUnitName(
    unit
      .trim()
      .replace(/^(?:sq\.?|square)\s+/i, "")
      .replace(/(?:\^2|²)$/, ""),
  );
}
