/** Evens out the paper that was painted into a patch, until it can't be told from the scan round it. */
import { clamp } from "@quorvel/core/geometry/numbers";
import { rgbLuminanceAt, type ScanPixels, upperMedian } from "../scanPixels";
import type { LocalPaper, MaskedPatch } from "./localPaper";
import { paperThirds } from "./wordChecks";

/** Takes off what the borrowed grain adds to a stretch of columns as a whole. */
export function evenColumns(patch: MaskedPatch, grains: Float32Array): void {
  const { width, height, mask, rgb } = patch;
  // Each column is averaged with up to this many on either side, so a patch 20 high uses windows
  // of at most 41 columns, cut off at the patch's ends.
  const reach = Math.max(4, height);
  for (const channel of [0, 1, 2]) {
    // Sums over the columns to the left of each.
    const counts = new Float64Array(width + 1);
    const sums = new Float64Array(width + 1);
    for (let x = 0; x < width; x++) {
      let [count, sum] = [0, 0];
      for (let pixel = x; pixel < mask.on.length; pixel += width) {
        if (!mask.on[pixel]) continue;
        count++;
        sum += grains[3 * pixel + channel]!;
      }
      counts[x + 1] = counts[x]! + count;
      sums[x + 1] = sums[x]! + sum;
    }
    // From x1 up to but not including x2, as a difference of two running sums. A stretch without
    // masked pixels gives NaN, but that is never used: a masked pixel's own column is in its
    // window.
    const mean = (from: number, to: number) => (sums[to]! - sums[from]!) / (counts[to]! - counts[from]!);
    const means = Array.from({ length: width }, (_, x) => mean(Math.max(0, x - reach), Math.min(width, x + reach + 1)));
    eachMasked(patch, (pixel, x) => {
      const at = 3 * pixel + channel;
      rgb[at] = clamp(Math.round(rgb[at]! - means[x]!), 0, 255);
    });
  }
}

function eachMasked({ width, mask }: MaskedPatch, visit: (pixel: number, x: number, y: number) => void): void {
  for (let pixel = 0; pixel < mask.on.length; pixel++) {
    if (mask.on[pixel]) visit(pixel, pixel % width, Math.floor(pixel / width));
  }
}

const ROUNDS = 2;

/**
 * Each step measures what the one before it left. The second round caps and measures again, since
 * levelling and border matching can lift pixels above the paper's tone.
 */
export function matchPaperRound(patch: MaskedPatch, scan: ScanPixels, paper: LocalPaper, inkLevel: number): void {
  for (let round = 0; round < ROUNDS; round++) {
    // Only darkens: a pixel lighter than the paper's tone is brought down to it, a darker one
    // stays.
    shift(patch, (pixel) => Math.min(0, paper.tone - rgbLuminanceAt(patch.rgb, pixel)));
    levelThirds(patch, scan, inkLevel);
    matchBorders(patch, paper, inkLevel);
  }
}

/** Makes what was painted lighter or darker. */
function shift(patch: MaskedPatch, amountAt: (pixel: number, x: number, y: number) => number): void {
  const { rgb } = patch;
  eachMasked(patch, (pixel, x, y) => {
    const amount = amountAt(pixel, x, y);
    // All three channels move by the same amount, so the tint stays apart from rounding and
    // clamping.
    for (let at = 3 * pixel; at < 3 * pixel + 3; at++) rgb[at] = clamp(Math.round(rgb[at]! + amount), 0, 255);
  });
}

const MOST_FOR_THIRD = 8;

function levelThirds(patch: MaskedPatch, scan: ScanPixels, inkLevel: number): void {
  const { levels, rings } = paperThirds(patch, scan, inkLevel);
  const changes = levels.map((level, third) => {
    const ring = rings[third]!;
    // A third without a usable level inside or round it is left alone.
    return level > 0 && ring > 0 ? clamp(ring - level, -MOST_FOR_THIRD, MOST_FOR_THIRD) : 0;
  });
  shift(patch, (_, x) => {
    // Changes blend between the middles of the thirds, so no step shows. With width 30, x = 14
    // gives 0.95; changes of 2 and 6 then make 5.8.
    const place = clamp((3 * (x + 0.5)) / patch.width - 0.5, 0, 2); // 0 in the middle of the first third
    // At most 1, so that the entry after it exists even at place 2.
    const before = Math.min(1, Math.floor(place));
    return changes[before]! + (changes[before + 1]! - changes[before]!) * (place - before);
  });
}

const STRIP = 3;
const FEWEST = 6;
const MOST_AT_BORDER = 12;
const BORDER_REACH = 9;

function matchBorders(patch: MaskedPatch, paper: LocalPaper, inkLevel: number): void {
  const { box, width, height, rgb } = patch;
  const offset = (inside: readonly [number, number, number, number], outside: typeof inside) => {
    const levels = levelsOf(inside, (x, y) => rgbLuminanceAt(rgb, y * width + x)).filter((level) => level >= inkLevel);
    // The paper takes scan coordinates, the strips count from the patch's corner. Where no clean
    // level is known, -1 drops out as darker than ink.
    const around = levelsOf(outside, (x, y) => paper.cleanLevel(x + box.x1, y + box.y1) ?? -1).filter(
      (level) => level >= inkLevel,
    );
    // Too few pixels for a median: this side asks for no change.
    if (levels.length < FEWEST || around.length < FEWEST) return 0;
    return clamp(upperMedian(around) - upperMedian(levels), -MOST_AT_BORDER, MOST_AT_BORDER);
  };
  const [rows, columns] = [Math.min(STRIP, height), Math.min(STRIP, width)];
  // All four sides are measured before anything is shifted, so none sees another's correction.
  const top = offset([0, 0, width, rows], [0, -STRIP, width, 0]);
  const bottom = offset([0, height - rows, width, height], [0, height, width, height + STRIP]);
  const left = offset([0, 0, columns, height], [-STRIP, 0, 0, height]);
  const right = offset([width - columns, 0, width, height], [width, 0, width + STRIP, height]);
  // An amount of 9 is 6 at distance 3 and nothing from distance 9 on. Near corners the amounts of
  // both sides add up.
  const fading = (amount: number, distance: number) => amount * Math.max(0, 1 - distance / BORDER_REACH);
  shift(patch, (_, x, y) => {
    const [fromRight, fromBottom] = [width - 1 - x, height - 1 - y];
    return fading(top, y) + fading(bottom, fromBottom) + fading(left, x) + fading(right, fromRight);
  });
}

function levelsOf(
  [x1, y1, x2, y2]: readonly [number, number, number, number],
  levelAt: (x: number, y: number) => number,
): number[] {
  const levels: number[] = [];
  for (let y = y1; y < y2; y++) for (let x = x1; x < x2; x++) levels.push(levelAt(x, y));
  return levels;
}
