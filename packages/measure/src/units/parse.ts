/*
 * Reads unit names and unsigned numbers as people type them, and gives null for what it cannot
 * read. Names are looked up in an inverted table; numbers are tried as a mixed number, a fraction
 * and a plain number, each pattern having to match the whole text.
 */
import { plainFractions } from "./fractionGlyphs";
import type { LengthUnit } from "./units";

/**
 * Names must be in lower case with single spaces, the form parseUnitName gives its input. A name
 * listed under two units would go to the later one.
 */
const NAMES_OF_UNITS: Readonly<Record<LengthUnit, readonly string[]>> = {
  pt: ["pt", "pts", "pt.", "point", "points"],
  in: ["in", "in.", "ins", "inch", "inches", '"', "″", 'in"'],
  ft: ["ft", "ft.", "foot", "feet", "'", "′", "ft'"],
  "ft-in": ["ft-in", "ft in", "ftin", "feet-inches", "feet and inches", "feet-and-inches", "ft-and-in"],
  yd: ["yd", "yds", "yd.", "yard", "yards"],
  mi: ["mi", "mi.", "mile", "miles"],
  mm: ["mm", "millimetre", "millimetres", "millimeter", "millimeters"],
  cm: ["cm", "centimetre", "centimetres", "centimeter", "centimeters"],
  m: ["m", "metre", "metres", "meter", "meters"],
  km: ["km", "kilometre", "kilometres", "kilometer", "kilometers"],
};
const UNIT_OF_NAME = new Map(
  Object.entries(NAMES_OF_UNITS).flatMap(([unit, names]) => names.map((name) => [name, unit as LengthUnit] as const)),
);

const MIXED_NUMBER = /^(\d+)(?:\s*-\s*|\s+)(\d+)\/(\d+)$/;
const SIMPLE_FRACTION = /^(\d+(?:\.\d+)?)\/(\d+(?:\.\d+)?)$/;
/** Commas may only part groups of three digits: that of "0,125" stands for a decimal point. */
const PLAIN_NUMBER = /^(?:(?:\d+|[1-9]\d{0,2}(?:,\d{3})+)(?:\.\d+)?|\.\d+)$/;

export function parseUnitName(name: unknown): LengthUnit | null {
  if (typeof name !== "string") return null;
  return UNIT_OF_NAME.get(name.trim().toLowerCase().replace(/\s+/g, " ")) ?? null;
}

/** Reads "1,250.5", ".5", "3/4", "1 1/2" and "1-1/2"; there is no sign and no exponent. */
export function parseNumberText(text: string): number | null {
  // Glyphs are spelled out first, so that "3½" becomes "3 1/2" and matches as a mixed number.
  const plain = plainFractions(text).trim();
  const mixed = MIXED_NUMBER.exec(plain);
  if (mixed) return finiteOrNull(Number(mixed[1]) + Number(mixed[2]) / Number(mixed[3]));
  const fraction = SIMPLE_FRACTION.exec(plain);
  if (fraction) return finiteOrNull(Number(fraction[1]) / Number(fraction[2]));
  // Commas can be dropped because the pattern has already checked their groups: "1,250.5" gives
  // 1250.5, while "0,125" fails the pattern instead of becoming 125.
  return PLAIN_NUMBER.test(plain) ? finiteOrNull(Number(plain.replaceAll(",", ""))) : null;
}

/** A zero denominator and endless digits both leave no number. */
function finiteOrNull(value: number): number | null {
  return Number.isFinite(value) ? value : null;
}
