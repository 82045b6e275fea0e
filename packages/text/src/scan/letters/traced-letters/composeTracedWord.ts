import type { Size } from "@quorvel/core/geometry/geometry";
import { type CoverageMask, upperMedian } from "../../scanPixels";
import type { FaceLetter } from "../scanFaces";
import { type MatchedLetter, matchFaceStroke, sampleMask } from "./faceStroke";
import { fillOutline } from "./letterOutlines";
import { type TracedLetter, type TracedLetters, type WordMetrics, X_HIGH_LETTERS } from "./traceLetters";

export interface TracedWordMask {
  /** Null where the word doesn't fit, or a letter is missing: then `need` is infinite. */
  readonly mask: CoverageMask | null;
  /** The width in pixels that the word takes. */
  readonly need: number;
  /** The letters drawn from traced outlines, and those drawn in the typeface. */
  readonly traced: string;
  readonly faced: string;
  /** By what share of its width the word was narrowed. */
  readonly condense: number;
}

const USUAL_GAP = 0.12;
const SPACE = 0.45;
const LEAST_SQUEEZE = 0.88;
const MOST_COMPARED = 12;
/** Fainter columns of a face's letter are its soft edge. */
const LEAST_INK = 0.1;

type WordItem =
  | { readonly width: number; readonly traced: TracedLetter; readonly scale: number }
  | { readonly width: number; readonly faced: MatchedLetter; readonly first: number }
  | { readonly width: number };

/** Draws a word with traced letters, and in the typeface where there are none. */
export function composeTracedWord(
  word: string,
  letters: TracedLetters,
  faceLetter: (character: string) => FaceLetter | null,
  { width, height, baseline, unit }: Size & WordMetrics,
): TracedWordMask {
  const all = [...letters.values()];
  const gap =
    unit *
    upperMedian(
      all.map((letter) => Math.min(letter.gap, letter.unit) / letter.unit),
      USUAL_GAP,
    );
  let weight: number | null = null;
  const xHigh = all.filter(({ character }) => X_HIGH_LETTERS.test(character));
  const xHeight = unit * upperMedian(xHigh.map((letter) => -letter.top / letter.unit));
  const items: WordItem[] = [];
  let [tracedText, facedText] = ["", ""];
  for (const character of word) {
    const traced = letters.get(character);
    if (/\s/.test(character)) {
      items.push({ width: SPACE * unit });
    } else if (traced) {
      const scale = unit / traced.unit;
      items.push({ width: traced.width * scale, traced, scale });
      tracedText += character;
    } else {
      const face = faceLetter(character);
      if (!face)
        return { mask: null, need: Number.POSITIVE_INFINITY, traced: tracedText, faced: facedText, condense: 0 };
      weight ??= weightAgainstFace(all, faceLetter);
      const stroke = (weight * unit * face.stroke) / face.capHeight;
      items.push(facedItem(matchFaceStroke(face, targetUnit(character, face, unit, xHeight), stroke)));
      facedText += character;
    }
  }
  const needed = items.reduce((sum, item) => sum + item.width, 0) + gap * Math.max(0, items.length - 1);
  const squeeze = needed > width ? width / needed : 1;
  const result = { need: Math.ceil(needed), traced: tracedText, faced: facedText };
  if (squeeze < LEAST_SQUEEZE) return { ...result, mask: null, condense: 0 };

  const mask = { width, height, coverage: new Float32Array(width * height) };
  let x = 0;
  for (const item of items) {
    drawItem(mask, item, { x, baseline, squeeze });
    x += (item.width + gap) * squeeze;
  }
  return { ...result, mask, condense: Math.round((1 - squeeze) * 1000) / 1000 };
}

/** How many times as thick the scan's letters are as the same ones of the typeface; 0 where that can't be told. */
function weightAgainstFace(
  letters: readonly TracedLetter[],
  faceLetter: (character: string) => FaceLetter | null,
): number {
  const compared = letters.filter(({ character }) => /[\p{L}\p{N}]/u.test(character)).slice(0, MOST_COMPARED);
  return upperMedian(
    compared.flatMap(({ character, stroke, unit }) => {
      const face = faceLetter(character);
      return face ? (stroke * face.capHeight) / (unit * face.stroke) : [];
    }),
  );
}

/** Small letters of the typeface become as high as the scan's own, where it shows any. */
function targetUnit(character: string, face: FaceLetter, unit: number, xHeight: number): number {
  if (!/\p{Ll}/u.test(character)) return unit;
  return xHeight > 0 ? xHeight : (unit * face.unit) / face.capHeight;
}

/** A letter is as wide as its inked columns. */
function facedItem(faced: MatchedLetter): WordItem {
  const isInked = (x: number) => {
    for (let pixel = x; pixel < faced.coverage.length; pixel += faced.width) {
      if (faced.coverage[pixel]! >= LEAST_INK) return true;
    }
    return false;
  };
  let [first, end] = [0, faced.width];
  while (first < end && !isInked(first)) first++;
  while (end > first && !isInked(end - 1)) end--;
  return { width: end - first, faced, first };
}

interface Place {
  readonly x: number;
  readonly baseline: number;
  readonly squeeze: number;
}

function drawItem(mask: CoverageMask, item: WordItem, { x, baseline, squeeze }: Place): void {
  if ("traced" in item) {
    const { traced, scale } = item;
    fillOutline(mask, traced.outline, (point) => ({ x: x + point.x * scale * squeeze, y: baseline + point.y * scale }));
  }
  if (!("faced" in item)) return;
  const { faced, first, width } = item;
  for (let row = 0; row < mask.height; row++) {
    for (
      let column = Math.max(0, Math.floor(x) - 1);
      column < Math.min(mask.width, x + width * squeeze + 1);
      column++
    ) {
      const source = first - 0.5 + (column + 0.5 - x) / squeeze;
      const covered = sampleMask(faced, source, row - baseline + faced.baseline);
      const pixel = row * mask.width + column;
      if (covered > mask.coverage[pixel]!) mask.coverage[pixel] = covered;
    }
  }
}
