/** Builds the picture of a new word out of letters that were copied from the scan. */
import { clamp } from "@quorvel/core/geometry/numbers";
import { type CoverageMask, type PixelBox, type RgbPicture, type ScanWord, upperMedian } from "../../scanPixels";
import {
  type LetterGlyph,
  type LetterGlyphs,
  type LetterLine,
  letterLine,
  TAIL,
  TAILED_LETTERS,
} from "../letterCutouts";
import type { StrokeDrawer } from "../strokeLetters";
import { drawnLetterScale, type GlyphSetLook, glyphSetLook, matchSoftness, stretchMask } from "./glyphLook";
import {
  copyRowsBeside,
  ENOUGH_TILES,
  levelWithPaper,
  type patchPaperFromScan,
  type WordSurroundings,
  xorshift,
} from "./paperPatches";

/** Where the letters stand in the picture. */
export interface WordLine extends LetterLine {
  /** How much paper is left free at both ends. */
  readonly margin: number;
}

export interface WordPictureRequest {
  readonly text: string;
  readonly width: number;
  readonly height: number;
  /** The whole picture where it isn't given. */
  readonly line?: WordLine;
  readonly glyphs: LetterGlyphs;
  /** Between letters, as a share of the line's height. */
  readonly gap: number;
  /** Counts only where its box has the picture's size. */
  readonly around?: WordSurroundings;
  readonly patchPaper?: typeof patchPaperFromScan;
  /** Samples of the paper's colour, three bytes each. */
  readonly paper: Uint8Array;
  readonly ink: readonly [number, number, number];
  /** Of drawn letters, in pixels. */
  readonly stroke: number;
  /** Without it a letter that can't be copied is missing. */
  readonly drawMissing?: StrokeDrawer;
  readonly seed?: number;
}

export type WordPictureResult =
  | {
      readonly ok: true;
      readonly rgb: Uint8Array;
      /** Characters that were drawn rather than copied. */
      readonly drawn: string;
      /** By how much the word was shrunk; 1 where it wasn't. */
      readonly scale: number;
    }
  | { readonly ok: false; readonly why: "bad" | "missing" }
  /** `need`: the width in pixels that the word would take. */
  | { readonly ok: false; readonly why: "too-wide"; readonly need: number };

const MOST_CHARACTERS = 200;
const MOST_PIXELS = 1_000_000;
/** A letter that is nearly as high as it has to be is copied pixel for pixel. */
const COPY_TOLERANCE = 0.12;
const LEAST_SCALE = 0.9;

interface Paper {
  readonly samples: Uint8Array;
  /** The usual colour. */
  readonly colour: readonly [number, number, number];
  readonly random: () => number;
}

interface PlacedLetter {
  readonly glyph: LetterGlyph;
  /** At full size, in pixels. */
  readonly width: number;
  readonly height: number;
  readonly isCopied: boolean;
}

/** A number is the width of a space. */
type WordItem = PlacedLetter | number;

/** Beyond the ink of a word lies its soft edge, which has to go with it. */
const EDGE = 3;

/** The part of the scan that a picture of the new word takes, inside the limit, and where its letters stand in it. */
export function wordPicturePlace(old: ScanWord, text: string, limit: PixelBox): { box: PixelBox; line: WordLine } {
  const { top, height } = letterLine(old);
  const tail = TAILED_LETTERS.test(text) ? TAIL * height : 0;
  const box = {
    x1: Math.max(Math.ceil(limit.x1), Math.floor(old.box.x1) - EDGE),
    y1: Math.max(Math.ceil(limit.y1), Math.floor(Math.min(old.box.y1, top)) - EDGE),
    x2: Math.min(Math.floor(limit.x2), Math.ceil(old.box.x2) + EDGE),
    y2: Math.min(Math.floor(limit.y2), Math.ceil(Math.max(old.box.y2, top + height + tail)) + EDGE),
  };
  return { box, line: { top: top - box.y1, height, margin: Math.max(0, old.box.x1 - box.x1) } };
}

export function composeWordPicture(request: WordPictureRequest): WordPictureResult {
  const { text, width, height } = request;
  const isWhole = (side: number) => Number.isInteger(side) && side >= 1;
  if (!isWhole(width) || !isWhole(height) || width * height > MOST_PIXELS || text.length > MOST_CHARACTERS)
    return { ok: false, why: "bad" };

  const seed = request.seed ?? width * 7919 + height;
  const samples = request.paper;
  const median = (channel: number) =>
    upperMedian(
      samples.filter((_, at) => at % 3 === channel),
      255,
    );
  const paper: Paper = { samples, colour: [median(0), median(1), median(2)], random: xorshift(seed, 0x9e37_79b9) };
  const picture = paperPicture(request, paper, seed);

  const line = request.line ?? { top: 0, height, margin: 0 };
  const word = wordItems(request, line, paper);
  if (!word) return { ok: false, why: "missing" };
  const fit = fitWord(word.items, width - 2 * line.margin, request.gap * line.height);
  if (fit.scale < LEAST_SCALE) return { ok: false, why: "too-wide", need: fit.need + 2 * line.margin };
  drawWord(picture, word.items, line, fit, paper.colour);
  return { ok: true, rgb: picture.rgb, drawn: word.drawn, scale: fit.scale };
}

function paperPicture(
  { width, height, around, patchPaper }: WordPictureRequest,
  paper: Paper,
  seed: number,
): RgbPicture {
  const picture = { width, height, rgb: new Uint8Array(3 * width * height) };
  for (let pixel = 0; pixel < width * height; pixel++) picture.rgb.set(randomSample(paper), 3 * pixel);
  const box = around?.box;
  if (!around || !box || box.x2 - box.x1 !== width || box.y2 - box.y1 !== height) return picture;
  const hasTiles = (patchPaper?.(picture, around, seed) ?? 0) >= ENOUGH_TILES;
  copyRowsBeside(picture, around, hasTiles ? 8 : 1);
  levelWithPaper(picture, around);
  return picture;
}

function randomSample({ samples, colour, random }: Paper): ArrayLike<number> {
  const count = Math.floor(samples.length / 3);
  if (count === 0) return colour;
  const first = 3 * Math.floor(random() * count);
  return samples.subarray(first, first + 3);
}

/** Null when a letter can neither be copied nor drawn. */
function wordItems(
  request: WordPictureRequest,
  { height }: WordLine,
  paper: Paper,
): { items: WordItem[]; drawn: string } | null {
  const { text, glyphs, gap } = request;
  const items: WordItem[] = [];
  let drawn = "";
  let drawer: ((character: string) => LetterGlyph | null) | null = null;
  for (const character of text) {
    const copied = glyphs.get(character);
    if (character === " ") items.push(Math.max(height / 3, 3 * gap * height));
    else if (copied) items.push(placedLetter(copied, height, true));
    else {
      drawer ??= letterDrawer(request, height, paper);
      const letter = drawer(character);
      if (!letter) return null;
      items.push(placedLetter(letter, height, false));
      drawn += character;
    }
  }
  return { items, drawn };
}

function placedLetter(glyph: LetterGlyph, lineHeight: number, isCut: boolean): PlacedLetter {
  const height = (glyph.bottom - glyph.top) * lineHeight;
  const scale = height / glyph.height;
  const isCopied = isCut && Math.abs(scale - 1) <= COPY_TOLERANCE;
  return { glyph, height, width: isCopied ? glyph.width : glyph.width * scale, isCopied };
}

/** Draws letters like those that were cut out: as high, as thick, as soft and as wide. */
function letterDrawer(
  request: WordPictureRequest,
  height: number,
  paper: Paper,
): (character: string) => LetterGlyph | null {
  const { glyphs, drawMissing } = request;
  const look: GlyphSetLook | null = glyphSetLook(glyphs);
  const letterHeight = look ? Math.max(4, (look.bottom - look.top) * height) : height;
  const stroke = look ? Math.max(1, look.stem * height) : request.stroke;
  const isMask = (mask: CoverageMask | null | undefined): mask is CoverageMask =>
    !!mask && mask.coverage.length > 0 && mask.coverage.length === mask.width * mask.height;
  let widthFactor: number | null = null;
  return (character) => {
    const mask = drawMissing?.(character, letterHeight, stroke, look?.xHeight);
    if (!drawMissing || !isMask(mask)) return null;
    widthFactor ??= drawnLetterScale(glyphs, drawMissing, letterHeight, stroke, height);
    const stretched = stretchMask(mask, widthFactor);
    const { coverage, ...size } = look ? matchSoftness(stretched, look.soft) : stretched;
    const rgb = new Uint8Array(3 * coverage.length);
    for (let pixel = 0; pixel < coverage.length; pixel++) {
      const grain = (randomSample(paper)[0]! - paper.colour[0]) / 2;
      const ink = (look?.ink ?? request.ink).map((channel) => clamp(channel + grain, 0, 255));
      // Like those of a cut-out, the colours of soft edges have paper in them.
      const covered = coverage[pixel]!;
      rgb.set(
        ink.map((channel, at) => covered * channel + (1 - covered) * paper.colour[at]!),
        3 * pixel,
      );
    }
    return { ...size, rgb, alpha: coverage, top: look?.top ?? 0, bottom: look?.bottom ?? 1 };
  };
}

interface WordFit {
  /** Between neighbours, in pixels. */
  readonly gap: number;
  readonly scale: number;
  /** The width that the word would like to have. */
  readonly need: number;
}

/** Narrows the gaps first, then the letters. */
function fitWord(items: readonly WordItem[], width: number, gap: number): WordFit {
  const inked = items.reduce<number>((sum, item) => sum + (typeof item === "number" ? item : item.width), 0);
  const gaps = Math.max(0, items.length - 1);
  const need = Math.ceil(inked + gaps * gap);
  if (inked + gaps * gap <= width) return { gap, scale: 1, need };
  if (inked <= width) return { gap: gaps === 0 ? 0 : (width - inked) / gaps, scale: 1, need };
  return { gap: 0, scale: width / inked, need };
}

function drawWord(
  picture: RgbPicture,
  items: readonly WordItem[],
  line: WordLine,
  { gap, scale }: WordFit,
  paper: readonly [number, number, number],
): void {
  let x = line.margin;
  for (const [index, item] of items.entries()) {
    if (index > 0) x += gap * scale;
    if (typeof item === "number") {
      x += item * scale;
      continue;
    }
    // It shrinks towards the baseline.
    const top = line.top + line.height * (1 - (1 - item.glyph.top) * scale);
    if (item.isCopied && scale === 1) copyLetter(picture, item, Math.round(x), top, paper);
    else scaleLetter(picture, item, { x, top, scale }, paper);
    x += item.width * scale;
  }
}

function copyLetter(
  picture: RgbPicture,
  { glyph, height }: PlacedLetter,
  left: number,
  top: number,
  paper: readonly [number, number, number],
): void {
  const first = Math.round(top + height) - glyph.height;
  for (let pixel = 0; pixel < glyph.alpha.length; pixel++) {
    const alpha = glyph.alpha[pixel]!;
    const [x, y] = [left + (pixel % glyph.width), first + Math.floor(pixel / glyph.width)];
    if (alpha > 0) blendPixel(picture, x, y, glyph.rgb.subarray(3 * pixel, 3 * pixel + 3), alpha, alpha, paper);
  }
}

function scaleLetter(
  picture: RgbPicture,
  { glyph, ...size }: PlacedLetter,
  place: { readonly x: number; readonly top: number; readonly scale: number },
  paper: readonly [number, number, number],
): void {
  const [width, height] = [size.width * place.scale, size.height * place.scale];
  const enlarged = Math.max(1, height / glyph.height);
  for (let y = Math.floor(place.top); y < place.top + height; y++) {
    const sourceY = ((y + 0.5 - place.top) / height) * glyph.height - 0.5;
    if (sourceY < -0.5 || sourceY > glyph.height - 0.5) continue;
    for (let x = Math.floor(place.x); x < place.x + width; x++) {
      const sourceX = ((x + 0.5 - place.x) / width) * glyph.width - 0.5;
      if (sourceX < -0.5 || sourceX > glyph.width - 0.5) continue;
      const { alpha, colour } = sampleGlyph(glyph, sourceX, sourceY);
      const covered = clamp((alpha - 0.5) * enlarged + 0.5, 0, 1);
      blendPixel(picture, x, y, colour, covered, alpha, paper);
    }
  }
}

function sampleGlyph(glyph: LetterGlyph, sourceX: number, sourceY: number): { alpha: number; colour: number[] } {
  const { width, height, rgb } = glyph;
  const [x, y] = [clamp(sourceX, 0, width - 1), clamp(sourceY, 0, height - 1)];
  const [left, top] = [Math.floor(x), Math.floor(y)];
  const [right, bottom] = [Math.min(width - 1, left + 1), Math.min(height - 1, top + 1)];
  const [shareX, shareY] = [x - left, y - top];
  const corners = [
    [top * width + left, (1 - shareX) * (1 - shareY)],
    [top * width + right, shareX * (1 - shareY)],
    [bottom * width + left, (1 - shareX) * shareY],
    [bottom * width + right, shareX * shareY],
  ] as const;
  const mixed = (valueAt: (pixel: number) => number) =>
    corners.reduce((sum, [pixel, weight]) => sum + weight * valueAt(pixel), 0);
  return {
    alpha: mixed((pixel) => glyph.alpha[pixel]!),
    colour: [0, 1, 2].map((channel) => mixed((pixel) => rgb[3 * pixel + channel]!)),
  };
}

/** The letter's colours hold the paper that shone through its edges: that is taken out first. */
function blendPixel(
  { width, height, rgb }: RgbPicture,
  x: number,
  y: number,
  colour: ArrayLike<number>,
  covered: number,
  alpha: number,
  paper: readonly [number, number, number],
): void {
  if (x < 0 || y < 0 || x >= width || y >= height) return;
  for (const [channel, paperChannel] of paper.entries()) {
    const at = 3 * (y * width + x) + channel;
    const seen = colour[channel]!;
    const ink = alpha >= 0.999 ? seen : (seen - (1 - alpha) * paperChannel) / Math.max(0.001, alpha);
    rgb[at] = clamp(Math.round(rgb[at]! * (1 - covered) + clamp(ink, 0, 255) * covered), 0, 255);
  }
}
