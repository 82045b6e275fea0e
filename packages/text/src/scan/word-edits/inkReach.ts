/*
 * Measures on the picture of a scan where there is ink in and beside boxes given in page units.
 * Each measurement turns its box into pixels with `pixelsOf`, counts as ink what is darker than a
 * fixed share of the paper's luminance, and gives its result as page units or as a share. Page y
 * grows upwards while picture rows grow downwards, so the two edges of a box swap on the way.
 * `inkReach` checks the picture itself; `inkShare` and `inkFreeRoom` divide by its sizes unchecked
 * and need one that `isScanPicture` accepts.
 */
import { luminance } from "@quorvel/core/geometry/colour";
import type { Colour, Rect } from "@quorvel/core/geometry/geometry";
import { inflateRect, rectContainsPoint, rectHeight, rectsIntersect, rectWidth } from "@quorvel/core/geometry/rect";
import { inkMapOf } from "../inkMap";
import { roomToRight } from "../letters/word-pictures/paperPatches";
import { withoutLines } from "../pixelMaps";
import {
  clipBox,
  hasPixels,
  isEmptyBox,
  isFiniteBox,
  luminanceAt,
  type PixelBox,
  type ScanPicture,
} from "../scanPixels";

const MOST_PIXELS = 4_000_000;

/**
 * Sizes must be whole and their product at most 4,000,000, so 2000 by 2000 just passes. The box
 * must have an area, since callers divide by its width and height.
 */
export function isScanPicture(scan: ScanPicture | undefined): scan is ScanPicture {
  if (!scan) return false;
  const { width, height, rect } = scan;
  const isWhole = Number.isInteger(width) && Number.isInteger(height) && width * height <= MOST_PIXELS;
  return isWhole && hasPixels(scan) && isFiniteBox(rect) && !isEmptyBox(rect);
}

const MOST_ROWS = 4000;
/**
 * On paper with a luminance of 200, pixels below 124 are ink.
 */
const INK_SHARE = 0.62;
/**
 * A single dark pixel in a column is not enough to count as ink.
 */
const FEWEST_INKED = 2;
/** How far ink is looked for on each side. */
const MOST_SIZES = 3;

export interface InkReach {
  readonly left: number;
  readonly right: number;
}

/** How far the ink of a word goes on beside its box, in page units: the recognised box may be too narrow. Lines don't count. */
export function inkReach(scan: ScanPicture, paper: Colour, box: Rect, size: number, others: readonly Rect[]): InkReach {
  // Written as a negation so that a size of NaN also ends here.
  if (!isScanPicture(scan) || !(size > 0.1)) return { left: 0, right: 0 };
  const { rect, width } = scan;
  const across = width / rectWidth(rect);
  // Only the middle 60 percent of the height is searched, which keeps ink of the lines above and
  // below out. A box 20 high gives a band of 12.
  const band = inflateRect(box, 0, -0.2 * rectHeight(box));
  const { y1: first, y2: end } = clipBox(pixelsOf(scan, band), scan);
  const near = clipBox(pixelsOf(scan, inflateRect(box, MOST_SIZES * size, rectHeight(box))), scan);
  if (isEmptyBox(near) || end <= first || end - first > MOST_ROWS) return { left: 0, right: 0 };
  const darkest = INK_SHARE * luminance(paper.r, paper.g, paper.b);
  // Dividing by 0.6 gets back from the band to the full height of the box, in pixels.
  const letters = withoutLines(inkMapOf(scan, near, darkest), (end - first) / 0.6);
  const isInked = (column: number) => {
    let inked = 0;
    // The map begins at the corner of `near`, so rows and columns of the picture are shifted by
    // it.
    for (let row = first - near.y1; row < end - near.y1; row++)
      inked += letters.on[row * letters.width + column - near.x1]!;
    return inked >= FEWEST_INKED;
  };
  const beside = others.filter((other) => other.y2 > band.y1 && other.y1 < band.y2);
  const reachOn = (step: 1 | -1) => {
    // A neighbour may overlap the box by up to half a size and still count as beside it. Its gap
    // is then negative, which leaves no room on that side.
    const gaps = beside.flatMap((other) => {
      if (step > 0) return other.x1 >= box.x2 - 0.5 * size ? [other.x1 - box.x2] : [];
      return other.x2 <= box.x1 + 0.5 * size ? [box.x1 - other.x2] : [];
    });
    // With a size of 10 and a neighbour 3 units away, the room is min(30, 3 - 0.5) = 2.5.
    const room = Math.min(MOST_SIZES * size, ...gaps.map((gap) => gap - 0.05 * size));
    if (room <= 0) return 0;
    const start = Math.floor(((step > 0 ? box.x2 : box.x1) - rect.x1) * across);
    const mostBlank = Math.max(1, Math.round(0.3 * size * across));
    // Starting at -1 makes the blank columns since the last ink `steps - inked - 1` from the first
    // step on. At 2 pixels a unit and a size of 10, up to 6 blank columns are bridged.
    let inked = -1;
    for (let steps = 0; steps <= room * across && steps - inked <= mostBlank + 1; steps++) {
      const column = start + step * steps;
      if (column < near.x1 || column >= near.x2) break;
      if (isInked(column)) inked = steps;
    }
    // Ink last seen at step 5 means 6 columns: at 2 pixels a unit and a size of 10, 3 + 0.4 = 3.4
    // units, but no more than the room.
    return inked < 0 ? 0 : Math.min(room, (inked + 1) / across + 0.04 * size);
  };
  return { left: reachOn(-1), right: reachOn(1) };
}

/** How much of an area of the page is ink, without what lies in the boxes that are left out. */
export function inkShare(scan: ScanPicture, paper: Colour, area: Rect, leftOut: readonly Rect[]): number {
  const { rect, width } = scan;
  const [across, down] = [width / rectWidth(rect), scan.height / rectHeight(rect)];
  const darkest = INK_SHARE * luminance(paper.r, paper.g, paper.b);
  const box = clipBox(pixelsOf(scan, area), scan);
  const near = leftOut.filter((other) => rectsIntersect(other, area));
  let ink = 0;
  for (let row = box.y1; row < box.y2; row++) {
    for (let column = box.x1; column < box.x2; column++) {
      if (luminanceAt(scan, row * width + column) >= darkest) continue;
      // The centre of the pixel, back on the page, decides whether it lies in a box that is left
      // out.
      const place = { x: rect.x1 + (column + 0.5) / across, y: rect.y2 - (row + 0.5) / down };
      if (!near.some((other) => rectContainsPoint(other, place))) ink++;
    }
  }
  // Pixels in the boxes left out still count in the area, so they lower the share. An empty area
  // gives 0.
  return ink / Math.max(1, rectWidth(box) * rectHeight(box));
}

/** How far right of a box the paper is free of ink, as far as the picture shows it. */
export function inkFreeRoom(scan: ScanPicture, paper: Colour, box: Rect): number {
  const darkest = INK_SHARE * luminance(paper.r, paper.g, paper.b);
  const room = roomToRight(scan, pixelsOf(scan, box), darkest);
  return (room * rectWidth(scan.rect)) / scan.width;
}

/** From the page to the picture. */
export function pixelsOf({ rect, width, height }: ScanPicture, area: Rect): PixelBox {
  const [across, down] = [width / rectWidth(rect), height / rectHeight(rect)];
  return {
    x1: (area.x1 - rect.x1) * across,
    y1: (rect.y2 - area.y2) * down,
    x2: (area.x2 - rect.x1) * across,
    y2: (rect.y2 - area.y1) * down,
  };
}
