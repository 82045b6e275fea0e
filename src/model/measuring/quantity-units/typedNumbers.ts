import { roundTo } from "@quorvel/core/geometry/numbers";
import { type DrawingUnit, parseLengthText } from "@quorvel/measure/scales/lengthText";
import { metresPerUnit } from "@quorvel/measure/units/units";
import { type Refusal, refuse } from "../../refusal";
import { MAX_THICKNESS } from "./volumes";

/** What people type into the fields of the measuring tools. */

export type TypedNumber =
  /** Null for an empty field. */
  { readonly ok: true; readonly value: number | null } | Refusal;

const DECIMAL = /^[+-]?(?:\d+\.?\d*|\.\d+)$/;
const UNSIGNED = /^(?:\d+\.?\d*|\.\d+)$/;
const GROUPED = /^[+-]?[1-9]\d{0,2}(?:,\d{3})+(?:\.\d*)?$/;

const MAX_RISES = 256;
const MAX_COUNT_VALUE = 1e6;
const MIN_SIZE_FACTOR = 0.25;
const MAX_SIZE_FACTOR = 8;

function numberOf(text: string, form: RegExp): number | null {
  const value = form.test(text) ? Number(text) : Number.NaN;
  return Number.isFinite(value) ? value : null;
}

/** Commas may only part thousands: dropped from "0,25" as well, they would make it 25. */
export function withoutThousands(text: string): string {
  const typed = text.trim();
  return GROUPED.test(typed) ? typed.replaceAll(",", "") : typed;
}

const DECIMAL_COMMA = /^[+-]?\d+,\d+[\sa-z'"°]*$/i;

/** Why a text can't be read: whoever put a comma before decimals is told of the point. */
export function refuseNumber(text: string, otherwise: string): Refusal {
  return refuse(DECIMAL_COMMA.test(text.trim()) ? "Decimals take a point" : otherwise);
}

const SIGNED_SIZE = /^\s*([+-]?)(.*)$/s;
/** A depth of 4" is a third of a foot: with six places, the volume under a parking lot would be some cubic inches short. */
export const SIZE_PLACES = 10;

/** A size that has a unit of its own or fractions, as decimals of the field's unit: `8'-1 1/2"` is "8.125" in feet. */
export function sizeAsDecimals(text: string, unit: DrawingUnit): string {
  const [, sign, size] = SIGNED_SIZE.exec(text)!;
  const metres = /[^\d.,\s]/.test(size) ? parseLengthText(size, unit) : null;
  return metres === null ? text : `${sign}${roundTo(metres / metresPerUnit[unit], SIZE_PLACES)}`;
}

/** For small numbers, where a comma is the decimal sign. */
function withDecimalPoint(text: string): string {
  return text.trim().replace(",", ".");
}

/** For sizes with a decimal point or comma: "0,25" is a quarter, but "1,189" more than a thousand, as in all other fields. */
export function sizeWithDecimalPoint(text: string): string {
  return withDecimalPoint(withoutThousands(text));
}

export function parseWidthOrDepth(text: string): TypedNumber {
  if (text.trim() === "") return { ok: true, value: null };
  const value = numberOf(withoutThousands(text), DECIMAL);
  if (value === null) return refuseNumber(text, "Enter a number, 0 or more");
  if (value < 0) return refuse("A width or depth cannot be negative");
  if (value > MAX_THICKNESS) return refuse("That is too large");
  return { ok: true, value: value || null };
}

/** The rise of each segment of a run; null when any can't be read. */
export function riseList(text: string): number[] | null {
  const rises = text
    .split(/[\s,;]+/)
    .filter(Boolean)
    .map((rise) => numberOf(rise, DECIMAL));
  return rises.length <= MAX_RISES && rises.every((rise) => rise !== null) ? rises : null;
}

/** Null for a run that doesn't climb. */
export function risesInMetres(text: string, isImperial: boolean): number[] | null {
  const rises = riseList(text);
  if (!rises?.some((rise) => rise !== 0)) return null;
  return isImperial ? rises.map((rise) => rise * metresPerUnit.ft) : rises;
}

export function positiveNumber(text: string): number | null {
  return numberOf(withoutThousands(text), UNSIGNED) || null;
}

/** The length or area that each counted item stands for. */
export function countLengthEach(text: string): TypedNumber {
  const typed = sizeWithDecimalPoint(text);
  if (typed === "") return { ok: true, value: null };
  const value = numberOf(typed, UNSIGNED);
  if (value === null || value > MAX_COUNT_VALUE) {
    return refuse("Enter a length above 0, or leave it empty for a plain count.");
  }
  return { ok: true, value: Math.round(value * 1e6) === 0 ? null : value };
}

/** Degrees; null when the text is none. */
export function countAngle(text: string): number | null {
  const typed = withDecimalPoint(text);
  if (typed === "") return 0;
  const size = numberOf(typed.replace(/^-/, ""), UNSIGNED);
  if (size === null || size > MAX_COUNT_VALUE) return null;
  return typed.startsWith("-") && size !== 0 ? -size : size;
}

/** Null stands for the plain size. */
export function countSizeFactor(text: string): TypedNumber {
  const typed = withDecimalPoint(text);
  if (typed === "") return { ok: true, value: null };
  const value = numberOf(typed, UNSIGNED);
  if (value === null || value < MIN_SIZE_FACTOR || value > MAX_SIZE_FACTOR) {
    return refuse("Enter a size factor from 0.25 to 8, or leave it empty for 1.");
  }
  return { ok: true, value: value === 1 ? null : value };
}
