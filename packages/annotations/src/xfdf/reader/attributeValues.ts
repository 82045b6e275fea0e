import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import type { Fringe } from "../../geometry/bounds/fringe";

// Reading the texts of attributes; null or an empty list for what can't be read.

const MAX_DISTANCE = 14_400;
const DIGIT_ZERO = 48;

/** The numbers parted by white space, commas or semicolons; anything else gives NaN. */
export function numbersOf(text: string | null, start = 0, end = text?.length ?? 0): number[] {
  const numbers: number[] = [];
  if (text === null) return numbers;
  for (let from = start, to: number; from < end; from = to + 1) {
    to = from;
    while (to < end && !isSeparator(text.charCodeAt(to))) to++;
    if (to > from) numbers.push(plainNumber(text, from, to) ?? Number(text.slice(from, to)));
  }
  return numbers;
}

function isSeparator(code: number): boolean {
  return code <= 0x20 || code === 0x2c || code === 0x3b || code === 0xa0;
}

/**
 * What `Number` gives, without cutting out the text: drawings hold so many points that this decides how long reading
 * takes. Null for other than plain decimals, and above 15 digits, where a division is no longer exact.
 */
function plainNumber(text: string, start: number, end: number): number | null {
  const isNegative = text[start] === "-";
  let digits = 0;
  let decimals = -1;
  let value = 0;
  for (let at = isNegative ? start + 1 : start; at < end; at++) {
    const digit = text.charCodeAt(at) - DIGIT_ZERO;
    if (digit >= 0 && digit <= 9) {
      value = value * 10 + digit;
      digits++;
      if (decimals >= 0) decimals++;
    } else if (text[at] === "." && decimals < 0) {
      decimals = 0;
    } else {
      return null;
    }
  }
  if (digits === 0 || digits > 15) return null;
  const size = decimals > 0 ? value / 10 ** decimals : value;
  return isNegative ? -size : size;
}

function exactly(count: number, numbers: number[]): number[] | null {
  return numbers.length === count && numbers.every(Number.isFinite) ? numbers : null;
}

export function pointOf(text: string | null): Point | null {
  return pointFrom(numbersOf(text));
}

function pointFrom(numbers: number[]): Point | null {
  return exactly(2, numbers) && { x: numbers[0], y: numbers[1] };
}

/** The usual "12.5,-3" without a list of its numbers. */
function plainPoint(text: string, start: number, end: number): Point | null {
  const comma = text.indexOf(",", start);
  if (comma < 0 || comma >= end) return null;
  const x = plainNumber(text, start, comma);
  const y = plainNumber(text, comma + 1, end);
  return x === null || y === null ? null : { x, y };
}

/** Points parted by ";", or numbers taken in pairs. */
export function pointsOf(text: string | null): Point[] {
  const points: Point[] = [];
  const add = (point: Point | null) => {
    if (point) points.push(point);
  };
  if (text?.includes(";")) {
    for (let start = 0, end: number; start < text.length; start = end + 1) {
      end = text.indexOf(";", start);
      if (end < 0) end = text.length;
      add(plainPoint(text, start, end) ?? pointFrom(numbersOf(text, start, end)));
    }
    return points;
  }
  const numbers = numbersOf(text);
  for (let index = 0; index + 1 < numbers.length; index += 2) add(pointFrom(numbers.slice(index, index + 2)));
  return points;
}

export function rectOf(text: string | null): Rect | null {
  const numbers = exactly(4, numbersOf(text));
  return numbers && rectFromCoords(numbers[0], numbers[1], numbers[2], numbers[3]);
}

export function fringeFrom(text: string | null): Fringe | null {
  const numbers = exactly(4, numbersOf(text));
  return numbers && { left: numbers[0], top: numbers[1], right: numbers[2], bottom: numbers[3] };
}

/** The number that the text begins with: "2pt" gives 2. */
export function leadingNumber(text: string | null): number | null {
  const number = Number.parseFloat(text ?? "");
  return Number.isFinite(number) ? number : null;
}

export function boundedNumber(text: string | null, least = -MAX_DISTANCE): number | null {
  const number = leadingNumber(text);
  return number !== null && number >= least && number <= MAX_DISTANCE ? number : null;
}

export function isYes(text: string | null): boolean {
  return ["yes", "true", "1"].includes(text?.trim().toLowerCase() ?? "");
}
