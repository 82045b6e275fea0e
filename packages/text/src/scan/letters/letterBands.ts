/** Which parts of a page to render for the letters of its other words. */

import type { Rect } from "@quorvel/core/geometry/geometry";
import { inflateRect, rectArea, rectIntersection, rectUnionAll, rectWidth } from "@quorvel/core/geometry/rect";

/** An area of the page, and the numbers of the blocks that it covers. */
export interface LetterBand {
  readonly rect: Rect;
  readonly blocks: readonly number[];
}

export interface LetterPlan {
  /** Blocks covered by all bands. */
  readonly count: number;
  readonly bands: readonly LetterBand[];
}

const MOST_BAND_PIXELS = 12_000_000;
const MOST_BANDS = 3;
/** So many of the nearest blocks are enough for a single band. */
const ENOUGH_BLOCKS = 8;
const MARGIN = 4;

/** For the bounds of blocks, the nearest first, and pixels a point. Null when none of them can be rendered. */
export function planLetterBands(blocks: readonly Rect[], viewBox: Rect, scale: number): LetterPlan | null {
  const padded = paddedBlocks(blocks, viewBox);
  const pixelsOf = (count: number) => {
    const shown = padded.slice(0, count).filter((rect) => rect !== null);
    return shown.length === 0 ? Number.POSITIVE_INFINITY : rectArea(rectUnionAll(shown)) * scale ** 2;
  };
  let count = blocks.length;
  while (count > 0 && pixelsOf(count) > MOST_BAND_PIXELS) count--;
  const isEnough = count > 0 && count >= Math.min(ENOUGH_BLOCKS, blocks.length);
  const bands = isEnough
    ? [bandOf(padded, [...blocks.keys()].slice(0, count))]
    : splitLetterBands(blocks, viewBox, scale);
  if (bands.length === 0) return null;
  return { count: bands.reduce((sum, band) => sum + band.blocks.length, 0), bands };
}

/** Up to three bands across the page, each round the nearest block that has none yet. */
function splitLetterBands(blocks: readonly Rect[], viewBox: Rect, scale: number): LetterBand[] {
  const padded = paddedBlocks(blocks, viewBox);
  const shown = padded.filter((rect) => rect !== null);
  if (shown.length === 0) return [];
  const height = (0.999 * MOST_BAND_PIXELS) / (rectWidth(rectUnionAll(shown)) * scale ** 2);
  const left = new Set([...padded.keys()].filter((index) => padded[index] && heightOf(padded[index]) <= height));
  const bands: LetterBand[] = [];
  for (const first of left) {
    if (bands.length === MOST_BANDS) break;
    const { y1, y2 } = padded[first]!;
    const bottom = Math.max(viewBox.y1, Math.min((y1 + y2 - height) / 2, viewBox.y2 - height));
    const inside = [...left].filter((index) => padded[index]!.y1 >= bottom && padded[index]!.y2 <= bottom + height);
    for (const index of inside) left.delete(index);
    if (inside.length > 0) bands.push(bandOf(padded, inside));
  }
  return bands;
}

function heightOf({ y1, y2 }: Rect): number {
  return y2 - y1;
}

/** Null for blocks outside the page's view. */
function paddedBlocks(blocks: readonly Rect[], viewBox: Rect): (Rect | null)[] {
  return blocks.map((bounds) => {
    const rect = rectIntersection(inflateRect(bounds, MARGIN), viewBox);
    return rect && rectArea(rect) > 0 ? rect : null;
  });
}

function bandOf(padded: readonly (Rect | null)[], blocks: readonly number[]): LetterBand {
  return { rect: rectUnionAll(blocks.flatMap((index) => padded[index] ?? [])), blocks };
}
