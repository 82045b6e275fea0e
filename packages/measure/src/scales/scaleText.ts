/*
 * Writes a scale as text and reads such text back. Writing checks the scale, then shows inches as
 * fractions where they are a whole number of 64ths and as decimals elsewhere. Reading first evens
 * out the signs, then tries a bare ratio, whose sides are both millimetres, and otherwise splits
 * at the equals sign. One unreadable side makes the whole result null.
 */
import { fractionText } from "../units/digits";
import { parseNumberText, parseUnitName } from "../units/parse";
import { significantText } from "../units/significant";
import { plainSigns } from "./lengthText";
import { checkScale, isValidScale, makeScale, type Scale, type ScaleSide } from "./scale";

const SIXTY_FOURTHS_PER_FOOT = 12 * 64;

const RATIO = /^([\d.,/\s]+):([\d.,/\s]+)$/;
/** To some people 2.500 is two and a half, to others 2,500 is: either may be a thousand times more. */
const MAYBE_GROUPED = /^[1-9]\d{0,2}[.,]\d{3}$/;
/**
 * The hyphen of 1'-0" is matched outside the inches group, because parseNumberText takes no sign.
 */
const FEET_AND_INCHES = /^([\d.,/\s-]+)(?:'|ft\.?|feet|foot)(?:\s*-)?([\d.,/\s-]+)(?:"|in\.?|inch|inches)$/i;
const NUMBER_AND_UNIT = /^([\d.,/\s-]*\d)\s*([^\d.,/\s-].*)$/;

/** The text people read and type, such as `1/4" = 1'-0"` or "1 mm = 100 mm"; `parseScaleText` reads it back. */
export function scaleText(scale: Scale): string {
  checkScale(scale);
  const { page, world } = scale;
  return `${sideText(page, world.unit === "ft-in")} = ${sideText(world, false)}`;
}

function sideText({ value, unit }: ScaleSide, besideFeetAndInches: boolean): string {
  if (unit === "ft-in") return feetAndInchesText(value);
  if (unit === "in" && (besideFeetAndInches || !Number.isInteger(value))) {
    const count = wholeSixtyFourths(value);
    // Zero falls through as well as null: 1e-12 in rounds to 0 sixty-fourths and would otherwise
    // be written as no length at all.
    if (count) return `${fractionText(BigInt(count), 64)}"`;
  }
  return `${significantText(value)} ${unit}`;
}

function feetAndInchesText(value: number): string {
  const feet = Math.floor(value);
  const inches = (value - feet) * 12;
  const count = wholeSixtyFourths(inches);
  if (count !== null) {
    // A value just under a whole foot rounds up to 768 sixty-fourths: 2 - 1e-13 ft splits into 1
    // ft and 768/64 in, and the carry makes it 2'-0" instead of 1'-12".
    const carry = count >= SIXTY_FOURTHS_PER_FOOT ? 1 : 0;
    return feetAndInchMarks(feet + carry, fractionText(BigInt(count - carry * SIXTY_FOURTHS_PER_FOOT), 64));
  }
  const text = significantText(inches);
  // Tests the rounded text, not the value, since inches slightly below 12 may be written as 12 and
  // then belong to the next foot.
  if (Number(text) < 12) return feetAndInchMarks(feet, text);
  return feetAndInchMarks(feet + 1, significantText(Math.max(0, inches - 12)));
}

function feetAndInchMarks(feet: number, inches: string): string {
  return `${significantText(feet)}'-${inches}"`;
}

/** How many 64ths of an inch these inches are, or null when they are no whole number of them. */
function wholeSixtyFourths(inches: number): number | null {
  const count = Math.round(inches * 64);
  // The tolerance grows with the count, as floating-point error does.
  return Math.abs(inches * 64 - count) <= 1e-9 * Math.max(1, count) ? count : null;
}

/** Reads "1:100", "1 in = 8 ft" and `1/4" = 1'-0"`. */
export function parseScaleText(text: unknown): Scale | null {
  if (typeof text !== "string") return null;
  const plain = plainSigns(text);
  const ratio = RATIO.exec(plain);
  const sides = ratio ? ratio.slice(1).map(parseMillimetres) : plain.split("=").map(parseSide);
  const [page, world] = sides;
  // The count of sides refuses "1 cm = 1 m = 2 m", whose first two sides would read well.
  if (sides.length !== 2 || !page || !world) return null;
  const scale = makeScale(page.value, page.unit, world.value, world.unit);
  return isValidScale(scale) ? scale : null;
}

function parseMillimetres(text: string): ScaleSide | null {
  const value = MAYBE_GROUPED.test(text.trim()) ? null : parseNumberText(text);
  return value === null ? null : { value, unit: "mm" };
}

function parseSide(text: string): ScaleSide | null {
  const side = text.trim();
  const both = FEET_AND_INCHES.exec(side);
  if (both) {
    const feet = parseNumberText(both[1]);
    const inches = parseNumberText(both[2]);
    // 5 feet 6 inches become 5 + 6 / 12 = 5.5. If either number is unreadable, the side gets a
    // second try as one number with a unit.
    if (feet !== null && inches !== null) return { value: feet + inches / 12, unit: "ft-in" };
  }
  const single = NUMBER_AND_UNIT.exec(side);
  if (!single) return null;
  const value = parseNumberText(single[1]);
  const unit = parseUnitName(single[2]);
  return value === null || unit === null ? null : { value, unit };
}
