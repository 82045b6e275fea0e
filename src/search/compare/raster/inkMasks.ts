import { luminance } from "@quorvel/core/geometry/colour";
import type { Size } from "@quorvel/core/geometry/geometry";

/** A picture with four bytes for each pixel, row by row from the top left: red, green, blue and how opaque it is. */
export interface Raster extends Size {
  readonly data: Uint8ClampedArray;
}

/** What the pixels of a sheet are: one byte for each, with a bit for each thing that it is; 0 is paper. */
export interface SheetMarks extends Size {
  readonly marks: Uint8Array;
}

/**
 * Two files can draw the same a little lighter or darker: what is hardly ink in one of them is hardly paper in the other.
 * So beside ink there is what stays ink when it is drawn lighter, and what would be ink if it were drawn darker.
 */
export const INK = 1;
export const SURE_INK = 2;
export const FAINT_INK = 4;
/** Yellow lines, light grounds and others that are too bright for ink, and those that are still paler. */
export const TINT = 8;
export const FAINT_TINT = 16;
const TINTS = TINT | FAINT_TINT;
/**
 * A thin line that falls between two rows of pixels is spread over both, which leaves each with little more than a third of its
 * darkness. Where it falls depends on how a sheet is turned, and on its size. What would no longer be ink like that, and what
 * may be such a line.
 */
export const PALE_INK = 32;
export const SPREAD_LINE = 64;

/** So many shades of grey apart two files can draw the same line. */
const SHADES = 20;
const INK_THRESHOLD = 200;
const PALE_FROM = 100;
const SPREAD_THRESHOLD = 230;
/** Paper is whiter than this in every colour. */
const TINT_THRESHOLD = 230;
/** A fainter pixel is paper, whatever its colour. */
const LEAST_ALPHA = 16;

export function blankRaster({ width, height }: Size): Raster {
  return { width, height, data: new Uint8ClampedArray(4 * width * height) };
}

/** What each pixel is on white paper. */
export function sheetMarksOf({ width, height, data }: Raster): SheetMarks {
  const colours = new Uint32Array(data.buffer, data.byteOffset, width * height);
  const marks = new Uint8Array(colours.length);
  let [colour, mark] = [0, 0];
  for (let index = 0; index < marks.length; index++) {
    // Most pixels have the colour of the one before.
    if (colours[index] !== colour) {
      colour = colours[index]!;
      mark = markOf(data[4 * index]!, data[4 * index + 1]!, data[4 * index + 2]!, data[4 * index + 3]!);
    }
    if (mark !== 0) marks[index] = mark;
  }
  return withTrueMarks({ width, height, marks });
}

function markOf(red: number, green: number, blue: number, alpha: number): number {
  if (alpha < LEAST_ALPHA) return 0;
  // The weights of the colours don't add up to exactly 1 in floating point, which must not make a grey brighter.
  const grey = Math.ceil((luminance(red, green, blue) * alpha) / 255 + 255 - alpha - 1e-6);
  const darkest = Math.ceil((Math.min(red, green, blue) * alpha) / 255 + 255 - alpha);
  return (
    (grey <= INK_THRESHOLD ? INK : 0) |
    (grey <= INK_THRESHOLD - SHADES ? SURE_INK : 0) |
    (grey <= INK_THRESHOLD + SHADES ? FAINT_INK : 0) |
    (grey > PALE_FROM && grey <= INK_THRESHOLD ? PALE_INK : 0) |
    (grey <= SPREAD_THRESHOLD ? SPREAD_LINE : 0) |
    (darkest <= TINT_THRESHOLD ? TINT : 0) |
    (darkest <= TINT_THRESHOLD + SHADES ? FAINT_TINT : 0)
  );
}

/**
 * Specks of a scan are no tints: these go on for three pixels in a row or a column. And a ground is no spread line, which is two
 * pixels wide.
 */
function withTrueMarks({ width, height, marks }: SheetMarks): SheetMarks {
  const found = new Uint8Array(marks.length);
  for (let y = 0, index = 0; y < height; y++) {
    for (let x = 0; x < width; x++, index++) {
      const mark = marks[index]!;
      if (mark === 0) continue;
      const isLong = mark & TINTS ? threesAt(marks, index, 1, x, width) | threesAt(marks, index, width, y, height) : 0;
      const isWide =
        mark & SPREAD_LINE && isWithin(marks, index, 2, x, width) && isWithin(marks, index, 2 * width, y, height);
      found[index] = (mark & ~(TINTS | (isWide ? SPREAD_LINE : 0))) | (isLong & TINTS);
    }
  }
  return { width, height, marks: found };
}

/**
 * A sheet without what its paper has: a tint over more than half of it that the other sheet, of the same size, hasn't there.
 * What both have is drawn, however large it is.
 */
export function withoutPaperTint(sheet: SheetMarks, other: SheetMarks): SheetMarks {
  const { width, height, marks } = sheet;
  let [tinted, pale] = [0, 0];
  for (let index = 0; index < marks.length; index++) {
    const [own, others] = [marks[index]! & TINTS, other.marks[index]!];
    if (own & TINT) tinted += others & (INK | TINTS) ? 0 : 1;
    else if (own !== 0) pale += others & TINT ? 0 : 1;
  }
  const half = marks.length / 2;
  if (tinted > half) return { width, height, marks: marks.map((mark) => mark & ~TINTS) };
  if (pale > half) return { width, height, marks: marks.map((mark) => (mark & TINT ? mark : mark & ~TINTS)) };
  return sheet;
}

/** Whether it goes on two pixels away on both sides, as far as the sheet does. */
function isWithin(marks: Uint8Array, index: number, step: number, place: number, length: number): boolean {
  const before = place > 1 ? marks[index - step]! : SPREAD_LINE;
  const after = place + 2 < length ? marks[index + step]! : SPREAD_LINE;
  return (before & after & SPREAD_LINE) !== 0;
}

/** What a pixel shares with two others that follow each other beside it. `place` is where it stands in its row or column. */
function threesAt(marks: Uint8Array, index: number, step: number, place: number, length: number): number {
  const before = place > 0 ? marks[index - step]! : 0;
  const after = place + 1 < length ? marks[index + step]! : 0;
  const secondBefore = place > 1 ? marks[index - 2 * step]! : 0;
  const secondAfter = place + 2 < length ? marks[index + 2 * step]! : 0;
  return marks[index]! & ((before & (secondBefore | after)) | (after & secondAfter));
}

/** Everything grows by a pixel to every side. */
export function grown({ width, height, marks }: SheetMarks): SheetMarks {
  const wide = marks.slice();
  for (let y = 0, index = 0; y < height; y++) {
    for (let x = 0; x < width; x++, index++) {
      const mark = marks[index]!;
      if (mark === 0) continue;
      if (x > 0) wide[index - 1]! |= mark;
      if (x + 1 < width) wide[index + 1]! |= mark;
    }
  }
  const all = wide.slice();
  for (let index = 0; index < wide.length; index++) {
    const mark = wide[index]!;
    if (mark === 0) continue;
    if (index >= width) all[index - width]! |= mark;
    if (index + width < all.length) all[index + width]! |= mark;
  }
  return { width, height, marks: all };
}

/** What leaves the picture is lost. */
export function shifted(sheet: SheetMarks, dx: number, dy: number): SheetMarks {
  if (dx === 0 && dy === 0) return sheet;
  const { width, height, marks } = sheet;
  const moved = new Uint8Array(marks.length);
  const [left, right] = [Math.max(0, -dx), Math.min(width, width - dx)];
  if (left >= right) return { width, height, marks: moved };
  for (let y = Math.max(0, -dy); y < Math.min(height, height - dy); y++) {
    moved.set(marks.subarray(width * y + left, width * y + right), width * (y + dy) + left + dx);
  }
  return { width, height, marks: moved };
}

/** Another size of the same picture. No line is lost when it gets smaller. */
export function scaledMarks(from: SheetMarks, to: Size): SheetMarks {
  if (from.width === to.width && from.height === to.height) return from;
  const result = new Uint8Array(to.width * to.height);
  const [columns, rows] = [partsOf(from.width, to.width), partsOf(from.height, to.height)];
  for (let y = 0; y < to.height; y++) {
    for (let x = 0; x < to.width; x++) {
      for (let row = rows[y]!.first; row < rows[y]!.end; row++) {
        for (let column = columns[x]!.first; column < columns[x]!.end; column++) {
          result[to.width * y + x]! |= from.marks[from.width * row + column]!;
        }
      }
    }
  }
  return { width: to.width, height: to.height, marks: result };
}

/** The pixels that each pixel of another length stands for: the nearest one, or all that it takes in. */
function partsOf(from: number, to: number): { readonly first: number; readonly end: number }[] {
  return Array.from({ length: to }, (_, index) => {
    if (to >= from) {
      const nearest = Math.floor(((index + 0.5) * from) / to);
      return { first: nearest, end: nearest + 1 };
    }
    return { first: Math.round((index * from) / to), end: Math.round(((index + 1) * from) / to) };
  });
}

export interface SheetShift {
  readonly dx: number;
  readonly dy: number;
  /** How much of the ink lands on ink, from 0 to 1. */
  readonly score: number;
}

const MAX_SAMPLES = 20_000;

/** The move by whole pixels that lays the second sheet best onto the first. */
export function bestShift(first: SheetMarks, second: SheetMarks, largest = 12): SheetShift {
  const { width, height, marks } = first;
  const samples = samplesOf(scaledMarks(second, first));
  if (samples.length === 0 || !marks.some((mark) => mark & INK)) return { dx: 0, dy: 0, score: 0 };
  const near = grown(first).marks;
  /** Gives up once it can't reach the score to beat. */
  const scoreOf = (dx: number, dy: number, toBeat: number) => {
    let score = 0;
    let left = samples.length;
    for (const { x, y } of samples) {
      if (score + left < toBeat) return score;
      left--;
      const [toX, toY] = [x + dx, y + dy];
      if (toX < 0 || toY < 0 || toX >= width || toY >= height) continue;
      const at = width * toY + toX;
      if (marks[at]! & INK) score++;
      else if (near[at]! & INK) score += 0.25;
    }
    return score;
  };
  // Most sheets lie on each other as they are, and nearly all other moves are given up soon.
  let best = { dx: 0, dy: 0, score: scoreOf(0, 0, 0) };
  for (let dy = -largest; dy <= largest; dy++) {
    for (let dx = -largest; dx <= largest; dx++) {
      const score = scoreOf(dx, dy, best.score);
      const isCloser = Math.abs(dx) + Math.abs(dy) < Math.abs(best.dx) + Math.abs(best.dy);
      if (score > best.score || (score === best.score && isCloser)) best = { dx, dy, score };
    }
  }
  return { ...best, score: best.score / samples.length };
}

function samplesOf({ width, marks }: SheetMarks): { readonly x: number; readonly y: number }[] {
  let count = 0;
  for (const mark of marks) if (mark & INK) count++;
  const stride = Math.max(1, Math.floor(count / MAX_SAMPLES));
  const samples: { x: number; y: number }[] = [];
  for (let index = 0, met = 0; index < marks.length; index++) {
    if (marks[index]! & INK && met++ % stride === 0) samples.push({ x: index % width, y: Math.floor(index / width) });
  }
  return samples;
}
