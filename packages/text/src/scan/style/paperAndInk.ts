/*
 * Estimates the paper and ink colours of a picture of lettering, and the luminance that parts ink
 * from paper in scanned words. Paper is the median of the picture's frame, and ink the mean of the
 * darkest samples inside it. The cut lies halfway between two given colours; where these are too
 * close, a histogram of the words' own pixels supplies the dark level instead. Both ways ask for
 * the same least contrast, but the colours fall back to black and the cut to null.
 */
import { BLACK, luminance, WHITE } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import {
  clipBox,
  hasPixels,
  inkLevels,
  isEmptyBox,
  isFiniteBox,
  luminanceAt,
  type PaperAndInk,
  type PixelBox,
  type ScanPixels,
  upperMedian,
} from "../scanPixels";

const MOST_SAMPLES = 4_000_000;
const MOST_WORDS = 60;
export const MOST_WORD_PIXELS = 400_000;
/** Luminance between paper and ink, below which there is no ink to speak of. */
const LEAST_CONTRAST = 40;

/** The colours of a picture of lettering. `border`: the width in pixels of its frame, which counts as paper. */
export function scanPaperAndInk(pixels: ScanPixels, border: number): PaperAndInk {
  if (!hasPixels(pixels)) return { paper: WHITE, ink: BLACK };
  const { width, height, data } = pixels;
  // Skips rows and columns alike, so 8000 by 8000 pixels give a step of 4 and four million
  // samples.
  const step = Math.max(1, Math.ceil(Math.sqrt((width * height) / MOST_SAMPLES)));
  // At least one pixel, and at most a third of the shorter side, so that a wide border can't
  // swallow a picture of three pixels or more.
  const frame = Math.max(1, Math.min(Math.floor(border), Math.floor(Math.min(width, height) / 3)));
  const frameChannels: [number[], number[], number[]] = [[], [], []];
  const inner: number[] = [];
  for (let y = 0; y < height; y += step) {
    const isFrameRow = y < frame || y >= height - frame;
    for (let x = 0; x < width; x += step) {
      const pixel = y * width + x;
      if (isFrameRow || x < frame || x >= width - frame) {
        for (const channel of [0, 1, 2] as const) frameChannels[channel].push(data[4 * pixel + channel]!);
      } else inner.push(pixel);
    }
  }
  const [r, g, b] = frameChannels.map((values) => upperMedian(values, 255)) as [number, number, number];
  return { paper: { r, g, b, a: 1 }, ink: inkColour(pixels, inner, luminance(r, g, b)) };
}

/** The mean of the darkest samples. */
function inkColour(pixels: ScanPixels, samples: readonly number[], paperLevel: number): Colour {
  const levels = Float64Array.from(samples, (pixel) => luminanceAt(pixels, pixel));
  const darkest = levels.reduce((least, level) => Math.min(least, level), Number.POSITIVE_INFINITY);
  // At most 40% of the way from the darkest sample to paper: 106 for 30 on 220. The outer maximum
  // keeps the darkest sample itself when all are lighter than paper.
  const limit = Math.max(darkest, darkest + 0.4 * (paperLevel - darkest));
  const dark = levels.filter((level) => level <= limit).sort();
  const taken = Math.min(dark.length, Math.max(1, Math.floor(samples.length / 10)));
  if (taken === 0) return BLACK;
  const last = dark[taken - 1]!;
  // How many samples of exactly the last level still belong to those taken. For levels 10, 20, 20,
  // 20 and two taken it is 1, so the sums hold just `taken` samples.
  let ofLast = taken - dark.indexOf(last);
  let [r, g, b] = [0, 0, 0];
  for (const [index, pixel] of samples.entries()) {
    if (levels[index]! > last || (levels[index] === last && ofLast-- <= 0)) continue;
    r += pixels.data[4 * pixel]!;
    g += pixels.data[4 * pixel + 1]!;
    b += pixels.data[4 * pixel + 2]!;
  }
  const ink = { r: r / taken, g: g / taken, b: b / taken, a: 1 };
  return paperLevel - luminance(ink.r, ink.g, ink.b) < LEAST_CONTRAST ? BLACK : ink;
}

/** The first words of a block, as whole pixels of the picture. */
export function wordBoxesToMeasure(pixels: ScanPixels, boxes: readonly PixelBox[]): PixelBox[] {
  // Broken boxes go first, so they don't use up places among the sixty. Clipped boxes may be
  // empty, which callers have to check.
  return boxes
    .filter(isFiniteBox)
    .slice(0, MOST_WORDS)
    .map((box) => clipBox(box, pixels));
}

/** The luminance below which a pixel is ink; null without enough contrast. */
export function scanInkCut(pixels: ScanPixels, boxes: readonly PixelBox[], colours: PaperAndInk): number | null {
  const { paper, ink } = inkLevels(colours);
  if (paper - ink >= LEAST_CONTRAST) return (paper + ink) / 2;
  const dark = darkLevelOfWords(pixels, boxes);
  return dark !== null && paper - dark >= LEAST_CONTRAST ? (paper + dark) / 2 : null;
}

/** Two of a hundred pixels are as dark, or darker. */
function darkLevelOfWords(pixels: ScanPixels, boxes: readonly PixelBox[]): number | null {
  const counts = new Uint32Array(256);
  let total = 0;
  for (const box of wordBoxesToMeasure(pixels, boxes)) {
    const area = (box.x2 - box.x1) * (box.y2 - box.y1);
    if (isEmptyBox(box) || area > MOST_WORD_PIXELS) continue;
    total += area;
    for (let y = box.y1; y < box.y2; y++) {
      for (let x = box.x1; x < box.x2; x++) counts[Math.round(luminanceAt(pixels, y * pixels.width + x))]!++;
    }
  }
  if (total === 0) return null;
  let seen = 0;
  // The index is the level itself. One is always found, since the counts add up to `total`.
  return counts.findIndex((count) => {
    seen += count;
    return seen >= 0.02 * total;
  });
}
