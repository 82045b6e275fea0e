/*
 * Writes lengths, areas and plain numbers as text. Missing parts of precision and style are filled
 * in first; then the magnitude is counted in whole parts of its last place and written from that
 * integer, and the minus sign and the unit are added last. Rounding thus happens once per value,
 * before any digit is written. A value that is not finite throws a RangeError.
 */
import { countParts, decimalText, fractionText, groupDigits, trimmedDecimalText } from "./digits";
import { type NumberStyle, normalisePrecision, onePlace, type Precision, wholePlaces } from "./precision";
import { type AreaUnit, type LengthUnit, unitLabel } from "./units";

type FullStyle = { readonly [Field in keyof NumberStyle]-?: NonNullable<NumberStyle[Field]> };

/** The text of a magnitude; `isZero` when rounding left nothing of it, so that it takes no minus sign. */
interface Magnitude {
  readonly text: string;
  readonly isZero: boolean;
}

export function formatLength(
  value: number,
  unit: LengthUnit,
  precision?: Precision | null,
  style?: NumberStyle | null,
): string {
  checkFinite(value);
  const full = fillStyle(style);
  const shown = normalisePrecision(precision, unit);
  // Feet and inches carry their own marks, so unitPosition has no effect on them.
  if (unit === "ft-in") return signed(value, feetAndInches(Math.abs(value), shown, full));
  const number = signed(value, magnitude(Math.abs(value), shown, full));
  // The inch mark follows the number even when the style asks for a prefix.
  if (unit === "in" && full.inchMarks && full.unitPosition !== "none") return `${number}"`;
  return withUnit(number, unit, "length", full);
}

export function formatArea(
  value: number,
  unit: AreaUnit,
  precision?: Precision | null,
  style?: NumberStyle | null,
): string {
  checkFinite(value);
  const full = fillStyle(style);
  // Square inches share the unit name "in" with lengths, so normalisePrecision would let a
  // fraction through; it is replaced before that call.
  const shown = precision?.display === "fraction" ? onePlace : normalisePrecision(precision, unit);
  return withUnit(signed(value, magnitude(Math.abs(value), shown, full)), unit, "area", full);
}

/** A plain number: no unit, and no grouping unless a thousands symbol is given. */
export function formatNumber(
  value: number,
  places = 2,
  symbols: Pick<NumberStyle, "decimalSymbol" | "thousandsSymbol"> = {},
): string {
  checkFinite(value);
  // NaN would pass through the clamp in wholePlaces, so places that are not finite become 2;
  // finite ones are rounded and kept within 0 to 6.
  const shown = Number.isFinite(places) ? wholePlaces(places) : 2;
  const parts = countParts(Math.abs(value), 10 ** shown);
  const text = trimmedDecimalText(parts, shown, symbols.decimalSymbol ?? ".", symbols.thousandsSymbol ?? "");
  return signed(value, { text, isZero: parts === 0n });
}

function checkFinite(value: number): void {
  if (!Number.isFinite(value)) throw new RangeError(`cannot format a non-finite measurement value: ${value}`);
}

/**
 * Null and undefined take the defaults, while the two switches are on only when exactly true.
 */
function fillStyle(style: NumberStyle | null | undefined): FullStyle {
  return {
    decimalSymbol: style?.decimalSymbol ?? ".",
    thousandsSymbol: style?.thousandsSymbol ?? ",",
    unitPosition: style?.unitPosition ?? "suffix",
    inchMarks: style?.inchMarks === true,
    fixedPlaces: style?.fixedPlaces === true,
  };
}

function signed(value: number, { text, isZero }: Magnitude): string {
  // -0.001 at two places counts 0 parts and reads 0.0, not -0.0.
  return value < 0 && !isZero ? `-${text}` : text;
}

function withUnit(number: string, unit: AreaUnit, dimension: "length" | "area", style: FullStyle): string {
  if (style.unitPosition === "none") return number;
  const label = unitLabel(unit, dimension);
  return style.unitPosition === "prefix" ? `${label} ${number}` : `${number} ${label}`;
}

function magnitude(value: number, precision: Precision, style: FullStyle): Magnitude {
  const parts = countParts(value, partsPerUnit(precision), precision.display === "truncate" ? "truncate" : "round");
  return { text: magnitudeText(parts, precision, style), isZero: parts === 0n };
}

function magnitudeText(parts: bigint, precision: Precision, style: FullStyle): string {
  switch (precision.display) {
    case "decimal": {
      // At two places 250 parts read 2.50 with fixed places and 2.5 without.
      const write = style.fixedPlaces ? decimalText : trimmedDecimalText;
      return write(parts, precision.places, style.decimalSymbol, style.thousandsSymbol);
    }
    case "fraction":
      return fractionText(parts, precision.denominator, style.thousandsSymbol, style.inchMarks);
    default:
      return groupDigits(parts, style.thousandsSymbol);
  }
}

/** Rounds the whole length once, so that 11.999 inches become a foot and never twelve inches. */
function feetAndInches(feet: number, precision: Precision, style: FullStyle): Magnitude {
  const perInch = partsPerUnit(precision);
  // With sixteenths a foot has 192 parts: 5.99999 ft is 1151.998 of them, rounds to 1152 and
  // divides into 6 feet and no inches, so 6'-0".
  const parts = countParts(feet, 12 * perInch, precision.display === "truncate" ? "truncate" : "round");
  const perFoot = BigInt(12 * perInch);
  // Decimal inches keep their trailing zeros whatever the style says: 3.375 ft at two places reads
  // 3'-4.50".
  const inches = magnitudeText(parts % perFoot, precision, { ...style, thousandsSymbol: "", fixedPlaces: true });
  return { text: `${groupDigits(parts / perFoot, style.thousandsSymbol)}'-${inches}"`, isZero: parts === 0n };
}

function partsPerUnit(precision: Precision): number {
  // Two places give 100 parts, sixteenths give 16, whole numbers 1.
  if (precision.display === "decimal") return 10 ** precision.places;
  return precision.display === "fraction" ? precision.denominator : 1;
}
