import {
  hasPixels,
  inkLevels,
  isEmptyBox,
  luminanceAt,
  type PaperAndInk,
  type PixelBox,
  type ScanPixels,
  trueMedian,
} from "../pixels";
import { MOST_WORD_PIXELS, scanInkCut, wordBoxesToMeasure } from "./paperAndInk";
import { measureWordLettering, type WordLettering } from "./wordLettering";

/** What the letters of a scanned block look like; each measure is the median of its words. */
export interface ScanLettering {
  /** How thick strokes are, as a share of the letters' height. */
  readonly stroke: number;
  /** How thick upright strokes are against cross strokes. */
  readonly contrast: number;
  /** By how many pixels a letter leans to the right for each pixel of its height. */
  readonly slant: number;
  /** Of the ink, in pixels. */
  readonly height: number;
  /** How many words were measured. */
  readonly words: number;
  /** The share of stems with serifs. */
  readonly serif: number;
  /** How much they look like hollow letters, from 0 to 1. */
  readonly outline: number;
}

export interface ScanNoise {
  /** The standard deviation of the paper's luminance. */
  readonly noise: number;
  /** Pixels between paper and ink at each edge of a letter. */
  readonly blur: number;
}

/** Letters don't lean further: the measure was led astray. */
export const MOST_SLANT = 0.33;

export function measureScanLettering(
  pixels: ScanPixels,
  boxes: readonly PixelBox[],
  colours: PaperAndInk,
): ScanLettering | null {
  const cut = hasPixels(pixels) ? scanInkCut(pixels, boxes, colours) : null;
  if (cut === null) return null;
  const words = wordBoxesToMeasure(pixels, boxes).flatMap((box) => measureWordLettering(pixels, box, cut) ?? []);
  if (words.length === 0) return null;
  const median = (measure: (word: WordLettering) => number) => trueMedian(words.map(measure));
  return {
    stroke: median((word) => word.stroke),
    contrast: median((word) => word.contrast),
    slant: median((word) => (word.slant > MOST_SLANT ? 0 : word.slant)),
    height: median((word) => word.height),
    words: words.length,
    serif: median((word) => word.serif),
    outline: median((word) => word.outline),
  };
}

export function measureScanNoise(
  pixels: ScanPixels,
  boxes: readonly PixelBox[],
  colours: PaperAndInk,
): ScanNoise | null {
  const cut = hasPixels(pixels) ? scanInkCut(pixels, boxes, colours) : null;
  if (cut === null) return null;
  const { paper } = inkLevels(colours);
  const ink = 2 * cut - paper;
  const span = paper - ink;
  let [papers, sum, squares, midTones, edges] = [0, 0, 0, 0, 0];
  for (const box of wordBoxesToMeasure(pixels, boxes)) {
    const [x1, y1] = [Math.max(1, box.x1), Math.max(1, box.y1)];
    const [x2, y2] = [Math.min(pixels.width - 1, box.x2), Math.min(pixels.height - 1, box.y2)];
    if (isEmptyBox({ x1, y1, x2, y2 }) || (x2 - x1) * (y2 - y1) > MOST_WORD_PIXELS) continue;
    for (let y = y1; y < y2; y++) {
      for (let x = x1; x < x2; x++) {
        const level = luminanceAt(pixels, y * pixels.width + x);
        const darkness = (paper - level) / span;
        if (darkness < 0.35) {
          papers++;
          sum += level;
          squares += level * level;
        }
        if (darkness > 0.25 && darkness < 0.75) midTones++;
        const isAfterPaper = (luminanceAt(pixels, y * pixels.width + x - 1) - ink) / span > 0.5;
        if (darkness >= 0.5 && isAfterPaper) edges++;
      }
    }
  }
  if (papers === 0 || edges === 0) return null;
  return { noise: Math.sqrt(Math.max(0, squares / papers - (sum / papers) ** 2)), blur: midTones / edges };
}
