/** The shape of a scan's lettering, and the typefaces that come nearest to it. */
import { clamp, roundTo } from "@quorvel/core/geometry/numbers";
import { inkMapOf, inkPerRow, inkWidth } from "../inkMap";
import type { PixelMap } from "../pixelMaps";
import { clipBox, type InkLevels, type ScanPixels, type ScanWord, upperMedian } from "../scanPixels";

/** The shape of lettering, by which typefaces are held against a scan. */
export interface ScanShape {
  /** How thick strokes are against the ink's height. */
  readonly stroke: number;
  /** How wide a letter is against the ink's height. */
  readonly width: number;
  /** The share of the ink's height that small letters fill; null without small letters. */
  readonly xHeight: number | null;
  /** How much stems widen at their foot, from 0 to 1. */
  readonly serif: number;
  /** Of the ink, in pixels. */
  readonly height: number;
  /** How many words were measured. */
  readonly words: number;
}

export interface FaceShape {
  readonly id: string;
  readonly shape: ScanShape;
}

/** How far a typeface is from the scan's lettering, in all and by each measure: 0 is the same. */
export interface FaceScore {
  readonly id: string;
  readonly score: number;
  readonly stroke: number;
  readonly width: number;
  readonly xHeight: number | null;
  readonly serif: number;
}

/** Differences that count as one. */
const FACE_SCORE_SCALES = { stroke: 0.025, width: 0.08, xHeight: 0.06, serif: 0.35 } as const;

/** How wide feet are against their stems. */
const [PLAIN_FOOT, SERIF_FOOT] = [1.15, 1.5];
const MOST_WORDS = 60;
const [LEAST_COLUMNS, LEAST_ROWS] = [3, 6];

/** Null where no word can be measured. */
export function measureScanShape(
  pixels: ScanPixels,
  words: readonly ScanWord[],
  levels: InkLevels,
  isHollow = false,
): ScanShape | null {
  const shapes = words.slice(0, MOST_WORDS).flatMap((word) => measureWordShape(pixels, word, levels, isHollow) ?? []);
  if (shapes.length === 0) return null;
  const median = (measure: (shape: WordShape) => number) => upperMedian(shapes.map(measure));
  const xHeights = shapes.flatMap(({ xHeight }) => xHeight ?? []);
  return {
    stroke: median((shape) => shape.stroke),
    width: median((shape) => shape.width),
    xHeight: xHeights.length > 0 ? upperMedian(xHeights) : null,
    serif: median((shape) => shape.serif),
    height: median((shape) => shape.height),
    words: shapes.length,
  };
}

type WordShape = Omit<ScanShape, "words">;

function measureWordShape(
  pixels: ScanPixels,
  word: ScanWord,
  { paper, ink }: InkLevels,
  isHollow: boolean,
): WordShape | null {
  const letters = word.text.replace(/[^\p{L}\p{N}]/gu, "");
  const box = clipBox(word.box, pixels);
  if (letters === "" || !(box.x2 - box.x1 >= LEAST_COLUMNS && box.y2 - box.y1 >= LEAST_ROWS)) return null;
  const map = inkMapOf(pixels, box, (paper + ink) / 2);
  const counts = inkPerRow(map);
  const [first, last] = [counts.findIndex((count) => count > 0), counts.findLastIndex((count) => count > 0)];
  const height = last - first + 1;
  if (first < 0 || height < LEAST_ROWS) return null;

  const filled = 0.4 * upperMedian(counts.filter((count) => count > 0));
  const [top, baseline] = [
    counts.findIndex((count) => count > 0 && count >= filled),
    counts.findLastIndex((count) => count > 0 && count >= filled),
  ];
  const body = Math.max(1, baseline - top + 1);
  const middle = [top + Math.round(0.4 * body), Math.min(last, top + Math.round(0.6 * body))] as const;
  const stem = upperMedian(runsInRows(map, ...middle).map(lengthOf));
  // The feet are looked for in all but the faintest ink: serifs are thin.
  const faint = inkMapOf(pixels, box, paper - 0.35 * (paper - ink));
  const foot = isHollow
    ? hollowFoot(map, baseline, height) / Math.max(1, stem)
    : stemFoot(faint, middle, baseline, height);

  const hasSmallLetters = /\p{Ll}/u.test(letters) && !/\p{Lu}\p{Lu}/u.test(letters);
  const most = Math.max(...counts);
  return {
    stroke: stem / height,
    width: inkWidth(map, 0, map.height) / [...letters].length / height,
    xHeight: hasSmallLetters ? clamp(counts.filter((count) => count >= 0.4 * most).length / height, 0.3, 1) : null,
    serif: clamp((foot - PLAIN_FOOT) / (SERIF_FOOT - PLAIN_FOOT), 0, 1),
    height,
  };
}

interface Run {
  /** The first column, and the first one after the ink. */
  readonly start: number;
  readonly end: number;
}

function lengthOf({ start, end }: Run): number {
  return end - start;
}

/** All stretches of ink across the rows. */
function runsInRows({ width, height, on }: PixelMap, first: number, last: number): Run[] {
  const runs: Run[] = [];
  for (let y = Math.max(0, first); y <= Math.min(height - 1, last); y++) {
    for (let start = 0; start < width; start++) {
      if (!on[y * width + start]) continue;
      let end = start + 1;
      while (end < width && on[y * width + end]) end++;
      runs.push({ start, end });
      start = end;
    }
  }
  return runs;
}

function hollowFoot(map: PixelMap, baseline: number, height: number): number {
  const rows = Math.max(1, Math.round(0.06 * height));
  return upperMedian(runsInRows(map, baseline - rows, baseline).map(lengthOf));
}

/**
 * How much wider stems are at their foot than above it. Only what reaches out to both sides counts, and only strokes that
 * run straight down: the foot of an L or the round of an O is no serif.
 */
function stemFoot(map: PixelMap, middle: readonly [number, number], baseline: number, height: number): number {
  const stems = runsInRows(map, (middle[0] + middle[1]) >> 1, (middle[0] + middle[1]) >> 1);
  let widest = 0;
  for (let y = baseline - Math.max(2, Math.round(0.06 * height)); y <= baseline; y++) {
    const feet = runsInRows(map, y, y);
    const shares = stems.flatMap((stem) => {
      const centre = (stem.start + stem.end) / 2;
      const foot = feet.find(({ start, end }) => start <= stem.start + 1 && end >= stem.end - 1);
      return foot ? (2 * Math.min(centre - foot.start, foot.end - centre)) / lengthOf(stem) : [];
    });
    // Some strokes of a serif face have none: a t, a d, the sides of a round letter.
    widest = Math.max(widest, shares.sort((a, b) => a - b)[Math.floor(0.75 * shares.length)] ?? 0);
  }
  return widest;
}

/** Best first; equal ones stay in their order. */
export function rankScanFaces(scan: ScanShape, faces: readonly FaceShape[]): FaceScore[] {
  const off = (measure: keyof typeof FACE_SCORE_SCALES, shape: ScanShape) =>
    Math.abs((scan[measure] ?? 0) - (shape[measure] ?? 0)) / FACE_SCORE_SCALES[measure];
  const scores = faces.map(({ id, shape }) => {
    const [stroke, width, serif] = [off("stroke", shape), off("width", shape), off("serif", shape)];
    const xHeight = scan.xHeight === null || shape.xHeight === null ? null : off("xHeight", shape);
    return {
      id,
      score: roundTo(stroke + 0.7 * width + (xHeight ?? 0) + 2 * serif, 2),
      stroke: roundTo(stroke, 2),
      width: roundTo(width, 2),
      xHeight: xHeight === null ? null : roundTo(xHeight, 2),
      serif: roundTo(serif, 2),
    };
  });
  return scores.sort((a, b) => a.score - b.score);
}
