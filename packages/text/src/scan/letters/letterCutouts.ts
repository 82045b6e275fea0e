/** Letters cut out of scanned words whose text is known. */
import { clamp } from "@quorvel/core/geometry/numbers";
import { scanPatch } from "../paper/patches";
import {
  type InkLevels,
  type PixelBox,
  type RgbPicture,
  rgbLuminanceAt,
  type ScanPixels,
  type ScanWord,
  upperMedian,
} from "../scanPixels";
import { type IsolatedLetter, isolateLetter, splitWordByWidths, splitWordEvenly, tellUFromV } from "./wordSplitting";

/** A letter cut out of a scan. */
export interface LetterGlyph extends RgbPicture {
  /** How dark each pixel is, from 0 (paper) to 1 (ink). */
  readonly alpha: Float32Array;
  /** Where it begins and ends below the top of its line, as shares of the line's height: a capital about at 0 and at 1. */
  readonly top: number;
  readonly bottom: number;
}

/** One letter for each character. */
export type LetterGlyphs = ReadonlyMap<string, LetterGlyph>;

/** A letter of another block on the sheet. */
export interface LibraryLetter {
  readonly character: string;
  readonly glyph: LetterGlyph;
  /** How high capitals of its word are, in pixels. */
  readonly wordHeight: number;
  /** The luminance of its ink. */
  readonly grey: number;
  readonly box: PixelBox;
}

/** Darker pixels are ink without any paper in them. */
export const SOLID_ALPHA = 0.85;
const MOST_WORDS = 200;
const USUAL_GAP = 0.12;
const LEAST_WORD_HEIGHT = 4;

/** From the top of capitals down to the baseline, in pixels. */
export interface LetterLine {
  readonly top: number;
  readonly height: number;
}

/** Small letters, a t and tails, against the height of capitals. */
const X_HEIGHT = 0.72;
const T_HEIGHT = 0.82;
export const TAIL = 0.3;
export const TAILED_LETTERS = /[gjpqy,;]/;

/** Where capitals stand in a word, or would stand. */
export function letterLine({ text, box }: ScanWord): LetterLine {
  const isLow = /^[acegmnopqrstuvwxyz.,;:\s-]*$/.test(text);
  const body = isLow ? (text.includes("t") ? T_HEIGHT : X_HEIGHT) : 1;
  const height = (box.y2 - box.y1) / (body + (TAILED_LETTERS.test(text) ? TAIL : 0));
  return { top: box.y1 - (1 - body) * height, height };
}

/** Whether new words are built of copied letters; only when the person's settings hold a 1. */
export function copiedLettersOn(readSetting: (key: string) => string | null): boolean {
  return readSetting("quorvel.scanCopiedLetters") === "1";
}

/**
 * The letters of the block's own words, for a line with capitals as high as `wordHeight` where it is given. `gap` is the usual
 * space between letters, as a share of that height.
 */
export function cutWordLetters(
  pixels: ScanPixels,
  words: readonly ScanWord[],
  levels: InkLevels,
  wordHeight: number | null,
): { glyphs: Map<string, LetterGlyph>; gap: number } {
  const cutouts = new Map<string, { glyph: LetterGlyph; wordHeight: number }[]>();
  const gaps: number[] = [];
  for (const word of words.filter(({ text }) => /^[A-Za-z0-9&]+$/.test(text)).slice(0, MOST_WORDS)) {
    const { text, box } = word;
    const line = letterLine(word);
    const letters = splitWordByWidths(pixels, box, (levels.paper + levels.ink) / 2, text.length, text);
    for (const [index, letter] of letters?.entries() ?? []) {
      const before = letters?.[index - 1];
      if (before) gaps.push((letter.x1 - before.x2) / line.height);
      const character = text[index]!;
      const others = cutouts.get(character) ?? [];
      cutouts.set(character, [
        ...others,
        { glyph: cutGlyph(pixels, { box: letter }, line, levels), wordHeight: line.height },
      ]);
    }
  }
  const glyphs = new Map<string, LetterGlyph>();
  for (const [character, letters] of cutouts) {
    const usualHeight = upperMedian(letters.map(({ glyph }) => glyph.bottom - glyph.top));
    const cost = ({ glyph, wordHeight: own }: (typeof letters)[number]) =>
      (wordHeight ? 10 * Math.abs(Math.log(own / wordHeight)) : 0) + Math.abs(glyph.bottom - glyph.top - usualHeight);
    const best = letters.reduce((cheapest, letter) => (cost(letter) < cost(cheapest) ? letter : cheapest));
    glyphs.set(character, best.glyph);
  }
  return { glyphs, gap: Math.max(0, upperMedian(gaps, USUAL_GAP)) };
}

/** All letters of other words on the sheet, several for a character where there are more. */
export function cutLibraryLetters(pixels: ScanPixels, words: readonly ScanWord[], levels: InkLevels): LibraryLetter[] {
  const cut = (levels.paper + levels.ink) / 2;
  const library: LibraryLetter[] = [];
  for (const word of words.filter(({ text }) => /^[A-Za-z]{3,64}$/.test(text)).slice(0, MOST_WORDS)) {
    const { text, box } = word;
    const line = letterLine(word);
    if (box.y2 - box.y1 < LEAST_WORD_HEIGHT) continue;
    const letters =
      splitWordByWidths(pixels, box, cut, text.length, text) ?? splitWordEvenly(pixels, box, cut, text.length);
    for (const [index, letterBox] of letters?.entries() ?? []) {
      const letter = isolateLetter(pixels, letterBox, cut);
      if (!letter) continue;
      const [width, height] = [letter.box.x2 - letter.box.x1, letter.box.y2 - letter.box.y1];
      if (width > 1.6 * height || height < 0.4 * line.height) continue;
      const read = text[index]!;
      const character = read === "U" || read === "V" ? tellUFromV(pixels, letter.box, cut) : read;
      const glyph = cutGlyph(pixels, letter, line, levels);
      library.push({
        character,
        glyph,
        wordHeight: line.height,
        grey: glyphInkGrey(glyph) ?? levels.ink,
        box: letter.box,
      });
    }
  }
  return library;
}

function cutGlyph(
  pixels: ScanPixels,
  { box, dropped }: Pick<IsolatedLetter, "box"> & Partial<IsolatedLetter>,
  line: LetterLine,
  { paper, ink }: InkLevels,
): LetterGlyph {
  const { width, height, rgb } = scanPatch(pixels, box);
  const alpha = new Float32Array(width * height);
  for (let pixel = 0; pixel < alpha.length; pixel++) {
    const darkness = (paper - rgbLuminanceAt(rgb, pixel)) / Math.max(1, paper - ink);
    alpha[pixel] = dropped?.[pixel] ? 0 : clamp(darkness, 0, 1);
  }
  const [top, bottom] = [(box.y1 - line.top) / line.height, (box.y2 - line.top) / line.height];
  return { width, height, rgb, alpha, top, bottom };
}

/** The luminance of its solid ink; null without any. */
export function glyphInkGrey({ rgb, alpha }: LetterGlyph): number | null {
  const solid = Array.from(alpha.keys()).filter((pixel) => alpha[pixel]! >= SOLID_ALPHA);
  return solid.length === 0 ? null : upperMedian(solid.map((pixel) => rgbLuminanceAt(rgb, pixel)));
}
