/** The pixels of scanned sheets, and the measures that everything here is built on. */

import { luminance } from "@quorvel/core/geometry/colour";
import type { Colour, Rect, Size } from "@quorvel/core/geometry/geometry";
import { inflateRect } from "@quorvel/core/geometry/rect";

/** Four bytes a pixel, row by row from the top: red, green, blue and a fourth that counts for nothing. */
export interface ScanPixels extends Size {
  readonly data: Uint8Array | Uint8ClampedArray;
}

/** A part of a page as it is shown: `rect` is what the picture covers, in page space. */
export interface ScanPicture extends ScanPixels {
  readonly rect: Rect;
}

/** Three bytes a pixel, row by row from the top: red, green and blue. */
export interface RgbPicture extends Size {
  readonly rgb: Uint8Array;
}

/** How much of each pixel is ink, from 0 to 1, row by row from the top. */
export interface CoverageMask extends Size {
  readonly coverage: Float32Array;
}

/** In pixels from the top left corner, y downwards; x2 and y2 are the first column and row outside. May be fractional. */
export type PixelBox = Rect;

/** A word that was recognised, and where it stands in the picture. */
export interface ScanWord {
  readonly text: string;
  readonly box: PixelBox;
}

export interface PaperAndInk {
  readonly paper: Colour;
  readonly ink: Colour;
}

/** How light paper and ink are, from 0 to 255. */
export interface InkLevels {
  readonly paper: number;
  readonly ink: number;
}

/** From 0 to 255, not rounded. */
export function luminanceAt({ data }: ScanPixels, pixel: number): number {
  return luminance(data[4 * pixel]!, data[4 * pixel + 1]!, data[4 * pixel + 2]!);
}

/** Of a picture with three bytes a pixel. */
export function rgbLuminanceAt(rgb: Uint8Array, pixel: number): number {
  return luminance(rgb[3 * pixel]!, rgb[3 * pixel + 1]!, rgb[3 * pixel + 2]!);
}

export function inkLevels({ paper, ink }: PaperAndInk): InkLevels {
  return { paper: luminance(paper.r, paper.g, paper.b), ink: luminance(ink.r, ink.g, ink.b) };
}

/** Whether there is a picture, with all its pixels. */
export function hasPixels({ width, height, data }: ScanPixels): boolean {
  return width > 0 && height > 0 && data.length >= width * height * 4;
}

/** The middle of the sorted values; of two middle ones the greater. */
export function upperMedian(values: Iterable<number>, ofNone = 0): number {
  const sorted = Float64Array.from(values).sort();
  return sorted[sorted.length >> 1] ?? ofNone;
}

/** The middle of the sorted values; of two middle ones their mean. 0 without values. */
export function trueMedian(values: Iterable<number>): number {
  const sorted = Float64Array.from(values).sort();
  const middle = sorted.length >> 1;
  if (sorted.length === 0) return 0;
  return sorted.length % 2 === 1 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2;
}

/** Both are 0 without values. */
export function meanAndDeviation(values: readonly number[]): { readonly mean: number; readonly deviation: number } {
  const count = Math.max(1, values.length);
  const mean = values.reduce((sum, value) => sum + value, 0) / count;
  return { mean, deviation: Math.sqrt(values.reduce((sum, value) => sum + (value - mean) ** 2, 0) / count) };
}

/** Whole pixels that hold the box, inside the picture. May be empty: see `isEmptyBox`. */
export function clipBox(box: PixelBox, { width, height }: Size): PixelBox {
  return {
    x1: Math.max(0, Math.floor(box.x1)),
    y1: Math.max(0, Math.floor(box.y1)),
    x2: Math.min(width, Math.ceil(box.x2)),
    y2: Math.min(height, Math.ceil(box.y2)),
  };
}

/** Also where a coordinate is no number. */
export function isEmptyBox({ x1, y1, x2, y2 }: PixelBox): boolean {
  return !(x2 > x1 && y2 > y1);
}

export function isFiniteBox({ x1, y1, x2, y2 }: PixelBox): boolean {
  return [x1, y1, x2, y2].every(Number.isFinite);
}

/** The pixels of a ring round the box, so many wide, that are at least so light, row by row. */
export function paperRing(pixels: ScanPixels, box: PixelBox, ring: number, cut: number): number[] {
  const inner = clipBox(box, pixels);
  const { x1, y1, x2, y2 } = clipBox(inflateRect(box, ring), pixels);
  const paper: number[] = [];
  for (let y = y1; y < y2; y++) {
    for (let x = x1; x < x2; x++) {
      const pixel = y * pixels.width + x;
      const isInside = x >= inner.x1 && x < inner.x2 && y >= inner.y1 && y < inner.y2;
      if (!isInside && luminanceAt(pixels, pixel) >= cut) paper.push(pixel);
    }
  }
  return paper;
}
