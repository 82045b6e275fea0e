import { hasPixels, type PaperAndInk, type PixelBox, type ScanPixels, trueMedian } from "../scanPixels";
import { scanInkCut, wordBoxesToMeasure } from "./paperAndInk";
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
  /** How much they look like hollow letters, from 0 to 1. */
  readonly outline: number;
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
    outline: median((word) => word.outline),
  };
}
