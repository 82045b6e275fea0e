/** How thick letters are drawn, and how they are made thicker or thinner. */

import { luminance } from "@quorvel/core/geometry/colour";
import type { Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import {
  type CoverageMask,
  clipBox,
  isEmptyBox,
  luminanceAt,
  type PixelBox,
  type ScanPixels,
  upperMedian,
} from "../scanPixels";
import type { ScanLook } from "./typedLetters";

const MOST_WORDS = 60;
/** Fainter pixels are paper with its grain. */
const LEAST_INK = 0.12;
/** In pixels on each side. */
const MOST_GROWTH = 1.6;

/** How thick strokes are to be drawn, in pixels, so that painted with this look they get as dark as these words; 0 without ink. */
export function scanStroke(pixels: ScanPixels, boxes: readonly PixelBox[], { paper, ink }: ScanLook): number {
  const contrast = Math.max(1, paper - luminance(...ink));
  const strokes = boxes.slice(0, MOST_WORDS).flatMap((word) => {
    const box = clipBox(word, pixels);
    if (isEmptyBox(box)) return [];
    const size = { width: box.x2 - box.x1, height: box.y2 - box.y1 };
    const covered = Float32Array.from({ length: size.width * size.height }, (_, pixel) => {
      const source = (box.y1 + Math.floor(pixel / size.width)) * pixels.width + box.x1 + (pixel % size.width);
      const darkness = (paper - luminanceAt(pixels, source)) / contrast;
      return darkness < LEAST_INK ? 0 : darkness;
    });
    return strokeWidth(size, covered) || [];
  });
  return upperMedian(strokes);
}

/** How thick the strokes are on the whole: the ink against the length of its edges, whatever letters it makes. */
export function strokeWidth({ width }: Size, ink: ArrayLike<number>): number {
  const isInk = (pixel: number) => (ink[pixel] ?? 0) >= 0.5;
  let [inked, edges] = [0, 0];
  for (let pixel = 0; pixel < ink.length; pixel++) {
    inked += ink[pixel]!;
    if (!isInk(pixel)) continue;
    const x = pixel % width;
    if (x === 0 || !isInk(pixel - 1)) edges++;
    if (x === width - 1 || !isInk(pixel + 1)) edges++;
    if (!isInk(pixel - width)) edges++;
    if (!isInk(pixel + width)) edges++;
  }
  return edges === 0 ? 0 : (2 * inked) / edges;
}

/**
 * By how much letters have to grow on each side for a stroke. They grow in height as well, so they are drawn as much lower:
 * `share` is how thick the typeface's strokes are against the height that is to be kept.
 */
export function strokeGrowth(stroke: number, share: number, height: number): number {
  if (!(stroke > 0) || !(share < 1)) return 0;
  return clamp((stroke - share * height) / (2 * (1 - share)), -MOST_GROWTH, MOST_GROWTH);
}

/** Thicker by so many pixels on each side, or thinner. */
export function grownMask(mask: CoverageMask, growth: number): CoverageMask {
  const { width, height } = mask;
  const choose = growth > 0 ? Math.max : Math.min;
  let { coverage } = mask;
  for (let left = Math.abs(growth); left > 0; left -= 1) {
    const from = coverage;
    const share = Math.min(1, left);
    coverage = from.map((value, pixel) => {
      const x = pixel % width;
      const chosen = choose(
        value,
        x > 0 ? from[pixel - 1]! : 0,
        x < width - 1 ? from[pixel + 1]! : 0,
        pixel >= width ? from[pixel - width]! : 0,
        pixel < width * (height - 1) ? from[pixel + width]! : 0,
      );
      return value + share * (chosen - value);
    });
  }
  return { width, height, coverage };
}
