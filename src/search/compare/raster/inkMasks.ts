import { luminance, type Size } from "@quorvel/core/geometry";

/** A picture with four bytes for each pixel, row by row from the top left: red, green, blue and how opaque it is. */
export interface Raster extends Size {
  readonly data: Uint8ClampedArray;
}

/** One byte for each pixel: 1 for ink, 0 for paper. */
export type InkPixels = Uint8Array;

export const INK_THRESHOLD = 200;
/** A fainter pixel is paper, whatever its colour. */
const LEAST_ALPHA = 16;

export function blankRaster({ width, height }: Size): Raster {
  return { width, height, data: new Uint8ClampedArray(4 * width * height) };
}

/** How bright each pixel is on white paper, from 0 to 255 and rounded up. */
export interface Brightness extends Size {
  /** To the eye. */
  readonly grey: Uint8Array;
  /** Of the darkest among red, green and blue. */
  readonly darkest: Uint8Array;
}

export function brightnessOf({ width, height, data }: Raster): Brightness {
  const grey = new Uint8Array(width * height).fill(255);
  const darkest = grey.slice();
  for (let index = 0; index < grey.length; index++) {
    const first = 4 * index;
    const alpha = data[first + 3]!;
    if (alpha < LEAST_ALPHA) continue;
    const [red, green, blue] = [data[first]!, data[first + 1]!, data[first + 2]!];
    // The weights of the colours don't add up to exactly 1 in floating point, which must not make a grey brighter.
    grey[index] = Math.ceil((luminance(red, green, blue) * alpha) / 255 + 255 - alpha - 1e-6);
    darkest[index] = Math.ceil((Math.min(red, green, blue) * alpha) / 255 + 255 - alpha);
  }
  return { width, height, grey, darkest };
}

/** What is as dark as the threshold, or darker. */
export function inkMask({ grey }: Brightness, threshold = INK_THRESHOLD): InkPixels {
  return grey.map((shade) => (shade <= threshold ? 1 : 0));
}

/** Paper is whiter than this in every colour. */
const PALE_THRESHOLD = 230;
/** Single pixels of a tint are specks of a scan. */
const LEAST_PALE_RUN = 3;

/**
 * Yellow lines, light grounds and other tints that are too bright for ink, also those that are so many shades paler. Empty
 * where the paper itself is tinted.
 */
export function paleMask(brightness: Brightness, paler = 0): InkPixels {
  const { width, height, darkest } = brightness;
  const brightest = PALE_THRESHOLD + paler;
  let count = 0;
  for (const shade of darkest) if (shade <= brightest) count++;
  const mask = new Uint8Array(darkest.length);
  if (count > mask.length / 2) return paler > 0 ? paleMask(brightness) : mask;
  const markRuns = (start: number, step: number, length: number) => {
    for (let at = 0, run = 0; at <= length; at++) {
      if (at < length && darkest[start + at * step]! <= brightest) run++;
      else {
        if (run >= LEAST_PALE_RUN) for (let back = 1; back <= run; back++) mask[start + (at - back) * step] = 1;
        run = 0;
      }
    }
  };
  for (let y = 0; y < height; y++) markRuns(width * y, 1, width);
  for (let x = 0; x < width; x++) markRuns(x, width, height);
  return mask;
}

/** Ink grows by so many pixels to every side. */
export function dilateInk(mask: InkPixels, width: number, height: number, radius: number): InkPixels {
  if (radius <= 0) return mask;
  const wide = new Uint8Array(mask.length);
  for (let y = 0; y < height; y++) {
    const row = width * y;
    for (let x = 0; x < width; x++) {
      if (mask[row + x] === 1) wide.fill(1, row + Math.max(0, x - radius), row + Math.min(width - 1, x + radius) + 1);
    }
  }
  const grown = new Uint8Array(mask.length);
  for (let y = 0; y < height; y++) {
    const last = Math.min(height - 1, y + radius);
    for (let near = Math.max(0, y - radius); near <= last; near++) {
      const [to, from] = [width * y, width * near];
      for (let x = 0; x < width; x++) grown[to + x]! |= wide[from + x]!;
    }
  }
  return grown;
}

/** What leaves the picture is lost. */
export function shiftMask(mask: InkPixels, width: number, height: number, dx: number, dy: number): InkPixels {
  if (dx === 0 && dy === 0) return mask;
  const moved = new Uint8Array(mask.length);
  const [left, right] = [Math.max(0, -dx), Math.min(width, width - dx)];
  if (left >= right) return moved;
  for (let y = Math.max(0, -dy); y < Math.min(height, height - dy); y++) {
    moved.set(mask.subarray(width * y + left, width * y + right), width * (y + dy) + left + dx);
  }
  return moved;
}

/** Another size of the same picture. No line is lost when it gets smaller. */
export function scaleMask(mask: InkPixels, from: Size, to: Size): InkPixels {
  if (from.width === to.width && from.height === to.height) return mask;
  const scaled = new Uint8Array(to.width * to.height);
  const [columns, rows] = [partsOf(from.width, to.width), partsOf(from.height, to.height)];
  for (let y = 0; y < to.height; y++) {
    for (let x = 0; x < to.width; x++) {
      for (let row = rows[y]!.first; row < rows[y]!.end; row++) {
        const start = from.width * row;
        if (mask.subarray(start + columns[x]!.first, start + columns[x]!.end).includes(1)) scaled[to.width * y + x] = 1;
      }
    }
  }
  return scaled;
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

/** The move by whole pixels that lays the second picture best onto the first. */
export function bestShift(first: Raster, second: Raster, largest = 12): SheetShift {
  const { width, height } = first;
  const ink = inkMask(brightnessOf(first));
  const other = scaleMask(inkMask(brightnessOf(second)), second, first);
  const samples = samplesOf(other, width);
  if (samples.length === 0 || !ink.includes(1)) return { dx: 0, dy: 0, score: 0 };
  const near = dilateInk(ink, width, height, 1);
  let best = { dx: 0, dy: 0, score: -1 };
  for (let dy = -largest; dy <= largest; dy++) {
    for (let dx = -largest; dx <= largest; dx++) {
      let score = 0;
      for (const { x, y } of samples) {
        const [toX, toY] = [x + dx, y + dy];
        if (toX < 0 || toY < 0 || toX >= width || toY >= height) continue;
        const at = width * toY + toX;
        if (ink[at] === 1) score++;
        else if (near[at] === 1) score += 0.25;
      }
      const isCloser = Math.abs(dx) + Math.abs(dy) < Math.abs(best.dx) + Math.abs(best.dy);
      if (score > best.score || (score === best.score && isCloser)) best = { dx, dy, score };
    }
  }
  return { ...best, score: best.score / samples.length };
}

function samplesOf(mask: InkPixels, width: number): { readonly x: number; readonly y: number }[] {
  let count = 0;
  for (const value of mask) count += value;
  const stride = Math.max(1, Math.floor(count / MAX_SAMPLES));
  const samples: { x: number; y: number }[] = [];
  for (let index = 0, met = 0; index < mask.length; index++) {
    if (mask[index] === 1 && met++ % stride === 0) samples.push({ x: index % width, y: Math.floor(index / width) });
  }
  return samples;
}
