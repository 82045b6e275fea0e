/** Takes the ink of a word out of a scan and brings back the paper under it, with its tint, shades and grain. */

import { seededNoise } from "@quorvel/annotations/geometry/paths/randomSource";
import { clamp } from "@quorvel/core/geometry/numbers";
import { moveRect, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { inkMapOf } from "../inkMap";
import type { ScanLook } from "../letters/typedLetters";
import { dilateByDisc, extentOf, grownBySquare, type PixelMap, shapesInside, withoutLines } from "../pixelMaps";
import { clipBox, isEmptyBox, type PixelBox, type ScanPixels } from "../scanPixels";
import { LocalPaper, type PaperLevels } from "./localPaper";
import { evenColumns, matchPaperRound } from "./patchEvening";
import { type ScanPatch, scanPatch } from "./patches";

const LARGEST_AREA = 4_000_000;
const LARGEST_PATCH = 2_000_000;

/** The word's box, widened by whatever ink between the limits is joined to the word. */
export function growInkBox(scan: ScanPixels, word: PixelBox, limit: PixelBox, inkLevel: number): PixelBox {
  const area = clipBox(limit, scan);
  if (isEmptyBox(area) || rectWidth(area) * rectHeight(area) > LARGEST_AREA) return word;
  const own = moveRect(word, -area.x1, -area.y1);
  const ink = withoutLines(inkMapOf(scan, area, inkLevel), rectHeight(word));
  const reached = extentOf(shapesInside(ink, own, 0));
  if (!reached) return word;
  return { ...word, x1: Math.min(word.x1, reached.x1 + area.x1), x2: Math.max(word.x2, reached.x2 + area.x1) };
}

export interface WordPlace {
  /** What may be painted anew. */
  readonly patch: PixelBox;
  /** Where the word's ink is. */
  readonly word: PixelBox;
}

/** A patch of the scan without the word. */
export interface ErasedWord extends ScanPatch {
  /** What was painted anew. */
  readonly mask: PixelMap;
  /** Where the word's ink was. */
  readonly ink: PixelMap;
}

/** The same seed paints the same paper. */
export function eraseScannedWord(
  scan: ScanPixels,
  place: WordPlace,
  levels: PaperLevels,
  { blur, grain }: Pick<ScanLook, "blur" | "grain">,
  seed: number,
): ErasedWord {
  const box = patchBox(scan, place.patch);
  const dark = inkMapOf(scan, box, levels.ink);
  const ink = shapesInside(withoutLines(dark, rectHeight(place.word)), moveRect(place.word, -box.x1, -box.y1));
  const margin = clamp(Math.ceil(3 * Math.max(0, blur) + 1), 2, 6);
  const mask = withoutOtherInk(grownBySquare(ink, margin), ink, dark, blur);
  const erased = { ...scanPatch(scan, box), mask, ink };
  if (isEmptyBox(box)) return erased;
  const paper = new LocalPaper(scan, erased, margin, levels, { blur, grain });
  const grains = paper.paint(erased, seededNoise(seed));
  evenColumns(erased, grains);
  matchPaperRound(erased, scan, paper, levels.ink);
  return erased;
}

function patchBox(scan: ScanPixels, patch: PixelBox): PixelBox {
  const box = clipBox(patch, scan);
  if (isEmptyBox(box)) return { ...box, x2: box.x1, y2: box.y1 };
  return { ...box, y2: Math.min(box.y2, box.y1 + Math.floor(LARGEST_PATCH / rectWidth(box))) };
}

/** A line close to the word stays as it is, with its soft edge. */
function withoutOtherInk(mask: PixelMap, ink: PixelMap, dark: PixelMap, blur: number): PixelMap {
  const others = { ...dark, on: dark.on.map((isDark, pixel) => (isDark && !ink.on[pixel] ? 1 : 0)) };
  const edge = clamp(Math.round(2 * blur), 1, 3);
  const nearOthers = new Uint8Array(mask.on.length);
  const nearWord = new Uint8Array(mask.on.length);
  dilateByDisc(others, nearOthers, edge);
  dilateByDisc(ink, nearWord, edge);
  const isKept = (pixel: number) => others.on[pixel] || (nearOthers[pixel] && !nearWord[pixel]);
  return { ...mask, on: mask.on.map((isOn, pixel) => (isOn && !isKept(pixel) ? 1 : 0)) };
}

const FEATHER = 3;
const LEAST_COVERAGE = 0.02;

/**
 * How opaque the finished picture of a word is, one byte a pixel: wholly where the old word was or the new one is, and ever
 * less around them.
 */
export function wordPictureAlpha(
  { mask, ink }: Pick<ErasedWord, "mask" | "ink">,
  letters: Float32Array | null,
  feather = FEATHER,
): Uint8Array {
  const { width, height, on } = mask;
  const alpha = new Uint8Array(on.length);
  if (ink.on.length !== on.length || (letters && letters.length !== on.length)) return alpha;
  const reach = clamp(Math.round(feather), 0, 16);
  const isLetter = (pixel: number) => letters !== null && letters[pixel]! > LEAST_COVERAGE;
  const distances = Uint32Array.from(on, (isOn, pixel) => (isOn || isLetter(pixel) ? 0 : 0xffff));
  const look = (pixel: number, other: number, isThere: boolean) => {
    if (isThere) distances[pixel] = Math.min(distances[pixel]!, distances[other]! + 1);
  };
  for (let pixel = 0; pixel < on.length; pixel++) {
    look(pixel, pixel - 1, pixel % width > 0);
    look(pixel, pixel - width, pixel >= width);
  }
  for (let pixel = on.length - 1; pixel >= 0; pixel--) {
    look(pixel, pixel + 1, pixel % width < width - 1);
    look(pixel, pixel + width, pixel < on.length - width);
  }
  const share = (steps: number) => Math.round((255 * steps) / (reach + 1));
  for (let pixel = 0; pixel < on.length; pixel++) {
    const distance = distances[pixel]!;
    alpha[pixel] = distance > reach ? 0 : share(reach + 1 - distance);
    if (ink.on[pixel] || isLetter(pixel)) continue;
    const [x, y] = [pixel % width, Math.floor(pixel / width)];
    const edge = Math.min(x, y, width - 1 - x, height - 1 - y);
    if (edge < reach) alpha[pixel] = Math.min(alpha[pixel]!, share(edge + 1));
  }
  return alpha;
}
