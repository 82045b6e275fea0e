/** Words drawn in a typeface, with the ink, softness and grain of the scan that they are painted into. */

import { seededNoise } from "@quorvel/annotations/geometry/paths/randomSource";
import { clamp, roundTo } from "@quorvel/core/geometry/numbers";
import {
  type CoverageMask,
  clipBox,
  type InkLevels,
  luminanceAt,
  meanAndDeviation,
  type PixelBox,
  paperRing,
  type RgbPicture,
  rgbLuminanceAt,
  type ScanPixels,
  upperMedian,
} from "../scanPixels";

/** How ink and paper of a scan look from near. */
export interface ScanLook {
  readonly ink: readonly [number, number, number];
  /** How soft edges are: the standard deviation in pixels. */
  readonly blur: number;
  /** How much neighbouring pixels of paper differ. */
  readonly grain: number;
  /** The paper's luminance. */
  readonly paper: number;
}

const MOST_WORDS = 30;
const LONGEST_EDGE = 7;
/** How wide the edge of a sharp letter is, from nearly ink to nearly paper, for each pixel of softness. */
const EDGE_OF_BLUR = 2.56;

export function measureScanLook(pixels: ScanPixels, boxes: readonly PixelBox[], { paper, ink }: InkLevels): ScanLook {
  const [dark, light] = [ink + 0.1 * (paper - ink), ink + 0.9 * (paper - ink)];
  const inked: { level: number; pixel: number }[] = [];
  const [edges, papers, steps]: [number[], number[], number[]] = [[], [], []];
  const { width } = pixels;
  for (const box of boxes.slice(0, MOST_WORDS)) {
    const { x1, y1, x2, y2 } = clipBox(box, pixels);
    const end = Math.min(width - 1, x2);
    for (let y = y1; y < y2; y++) {
      let [edge, before] = [0, 0];
      for (let x = Math.max(1, x1); x < end; x++) {
        const pixel = y * width + x;
        const level = luminanceAt(pixels, pixel);
        if (level < (paper + ink) / 2) inked.push({ level, pixel });
        if (level > dark && level < light) {
          if (edge === 0) before = luminanceAt(pixels, pixel - 1);
          edge++;
          continue;
        }
        const isCrossed = (before >= light && level <= dark) || (before <= dark && level >= light);
        if (edge > 0 && edge <= LONGEST_EDGE && isCrossed) edges.push(edge);
        edge = 0;
        const next = luminanceAt(pixels, pixel + 1);
        if (level > light && next > light) {
          papers.push(level);
          steps.push(next - level);
        }
      }
    }
  }
  return {
    ink: darkestColour(pixels, inked) ?? [Math.round(ink), Math.round(ink), Math.round(ink)],
    blur: roundTo(clamp(upperMedian(edges) / EDGE_OF_BLUR, 0.3, 3), 2),
    grain: roundTo(meanAndDeviation(steps).deviation / Math.SQRT2, 2),
    paper: Math.round(upperMedian(papers)) || Math.round(paper),
  };
}

/** The mean of the darkest tenth. */
function darkestColour(
  { data }: ScanPixels,
  inked: { level: number; pixel: number }[],
): [number, number, number] | null {
  if (inked.length === 0) return null;
  const darkest = inked.sort((a, b) => a.level - b.level).slice(0, Math.max(1, Math.floor(inked.length / 10)));
  const mean = (channel: number) =>
    Math.round(darkest.reduce((sum, { pixel }) => sum + data[4 * pixel + channel]!, 0) / darkest.length);
  return [mean(0), mean(1), mean(2)];
}

/** A new mask; beyond its edges it goes on as it is there. */
export function blurMask(mask: CoverageMask, sigma: number): CoverageMask {
  if (sigma <= 0.05) return { ...mask, coverage: mask.coverage.slice() };
  const radius = Math.max(1, Math.ceil(3 * sigma));
  const weights = Array.from({ length: 2 * radius + 1 }, (_, at) => Math.exp(-((at - radius) ** 2) / (2 * sigma ** 2)));
  return spreadMask(mask, weights);
}

/** As `blurMask`, with a weight for each neighbour, the pixel itself in their middle. */
export function spreadMask({ width, height, coverage }: CoverageMask, weights: readonly number[]): CoverageMask {
  const radius = weights.length >> 1;
  const sum = weights.reduce((total, weight) => total + weight, 0);
  const blurLine = (from: Float32Array, to: Float32Array, start: number, count: number, step: number) => {
    for (let i = 0; i < count; i++) {
      let value = 0;
      for (const [at, weight] of weights.entries()) {
        const near = Math.min(count - 1, Math.max(0, i + at - radius));
        value += weight * from[start + near * step]!;
      }
      to[start + i * step] = value / sum;
    }
  };
  const [rows, blurred] = [new Float32Array(coverage.length), new Float32Array(coverage.length)];
  for (let y = 0; y < height; y++) blurLine(coverage, rows, y * width, width, 1);
  for (let x = 0; x < width; x++) blurLine(rows, blurred, x, height, width);
  return { width, height, coverage: blurred };
}

/** Thinner ink is left out. */
const LEAST_COVERAGE = 0.004;

/** The variance of a pixel's width: so soft the edges of a mask are already. */
const MASK_SOFTNESS = 1 / 12;

/** Paints the word onto the picture of its paper, which has the mask's size. The same seed gives the same picture. */
export function paintTypedWord(
  { rgb }: RgbPicture,
  word: CoverageMask,
  look: ScanLook,
  seed: number,
  isHollow = false,
): void {
  const letters = isHollow ? word.coverage.map((value) => clamp((value - 0.25) / 0.5, 0, 1)) : word.coverage;
  const softness = isHollow ? look.blur : Math.sqrt(Math.max(0, look.blur ** 2 - MASK_SOFTNESS));
  const { coverage } = blurMask({ ...word, coverage: letters }, softness);
  const random = seededNoise(seed);
  for (const [pixel, covered] of coverage.entries()) {
    if (covered < LEAST_COVERAGE) continue;
    const distance = Math.sqrt(-2 * Math.log(Math.max(1e-9, random())));
    const grain = distance * Math.cos(2 * Math.PI * random()) * look.grain;
    for (const [channel, ink] of look.ink.entries()) {
      const at = 3 * pixel + channel;
      rgb[at] = clamp(Math.round(rgb[at]! * (1 - covered) + (ink + grain) * covered), 0, 255);
    }
  }
}

/** The usual luminance of the patch's paper, which is no darker than the cut; 0 without any. */
export function patchPaperLevel({ rgb }: RgbPicture, paperCut: number): number {
  const levels: number[] = [];
  for (let pixel = 0; 3 * pixel < rgb.length; pixel++) {
    const level = rgbLuminanceAt(rgb, pixel);
    if (level >= paperCut) levels.push(level);
  }
  return upperMedian(levels);
}

/** As `patchPaperLevel`, of the scan's paper in a ring round the box, so many pixels wide. */
export function ringPaperLevel(pixels: ScanPixels, box: PixelBox, ring: number, paperCut: number): number {
  return upperMedian(paperRing(pixels, box, ring, paperCut).map((pixel) => luminanceAt(pixels, pixel)));
}

/** Specks that text recognition takes for marks beside a word. */
const SPECK = "[.,\u00b7]";

const QUOTES = /['"`\u2018\u2019\u201c\u201d]/g;

/**
 * Whether a drawn word was read as what it says. Thin marks between its letters, as in W-101, may have been passed over, and
 * those of 3'-6" are mixed up as often as not.
 */
export function readsBackAs(word: string, read: string): boolean {
  const wanted = word.replace(QUOTES, "").trim();
  let left = read.replace(QUOTES, "").trim();
  if (/^[\p{L}\p{N}]/u.test(wanted)) left = left.replace(new RegExp(`^${SPECK}`), "");
  if (/[\p{L}\p{N}]$/u.test(wanted)) left = left.replace(new RegExp(`${SPECK}$`), "");
  if (left === wanted) return true;
  const letters = /[\p{L}\p{N}]/u;
  const isSeen = (character: string) => letters.test(character) || left.includes(character);
  return letters.test(wanted) && left === [...wanted].filter(isSeen).join("");
}
