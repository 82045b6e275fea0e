import { fractionGlyph } from "./fractionGlyphs";

/**
 * A shown number is rounded once, to a whole count of its last place (hundredths, sixteenths of an inch), and written
 * from that integer. Floating point never decides a digit. Every value here is a magnitude: the sign is put back last.
 */

/** How many parts of 1/`perUnit` a magnitude holds; halves go up. */
export function countParts(magnitude: number, perUnit: number, rounding: "round" | "truncate" = "round"): bigint {
  const parts = magnitude * perUnit;
  if (!Number.isFinite(parts)) return BigInt(magnitude) * BigInt(perUnit);
  // 2.675 * 100 lies just below 267.5: fifteen digits are what the person typed.
  const clean = parts < 1e15 ? Number(parts.toPrecision(15)) : parts;
  return BigInt(rounding === "round" ? Math.round(clean) : Math.floor(clean));
}

export function groupDigits(whole: bigint, separator: string): string {
  const digits = whole.toString();
  const first = digits.length % 3 || 3;
  return [digits.slice(0, first), ...(digits.slice(first).match(/\d{3}/g) ?? [])].join(separator);
}

export function decimalText(parts: bigint, places: number, decimalSymbol: string, thousandsSymbol: string): string {
  const perUnit = 10n ** BigInt(places);
  const whole = groupDigits(parts / perUnit, thousandsSymbol);
  return places === 0 ? whole : whole + decimalSymbol + (parts % perUnit).toString().padStart(places, "0");
}

/** Drops trailing zeros, but always keeps one decimal digit. */
export function trimmedDecimalText(
  parts: bigint,
  places: number,
  decimalSymbol: string,
  thousandsSymbol: string,
): string {
  let kept = parts;
  let keptPlaces = places;
  while (keptPlaces > 1 && kept % 10n === 0n) {
    kept /= 10n;
    keptPlaces--;
  }
  return decimalText(kept, keptPlaces, decimalSymbol, thousandsSymbol);
}

/** "3 1/2", or "3½" with glyphs. */
export function fractionText(parts: bigint, denominator: number, thousandsSymbol = "", glyphs = false): string {
  const perUnit = BigInt(denominator);
  const whole = parts / perUnit;
  const rest = parts % perUnit;
  if (rest === 0n) return groupDigits(whole, thousandsSymbol);
  const divisor = greatestCommonDivisor(rest, perUnit);
  const numerator = (rest / divisor).toString();
  const reduced = (perUnit / divisor).toString();
  const fraction = glyphs ? fractionGlyph(numerator, reduced) : `${numerator}/${reduced}`;
  return whole === 0n ? fraction : `${groupDigits(whole, thousandsSymbol)}${glyphs ? "" : " "}${fraction}`;
}

function greatestCommonDivisor(a: bigint, b: bigint): bigint {
  return b === 0n ? a : greatestCommonDivisor(b, a % b);
}
