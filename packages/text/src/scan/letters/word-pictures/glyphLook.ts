/** What the letters that were cut out have in common, so that drawn ones can be made like them. */
import { clamp } from "@quorvel/core/geometry/numbers";
import { type CoverageMask, upperMedian } from "../../scanPixels";
import { type LetterGlyph, type LetterGlyphs, SOLID_ALPHA } from "../letterCutouts";
import type { StrokeDrawer } from "../strokeLetters";
import { strokeWidth } from "../strokes";
import { spreadMask } from "../typedLetters";

export interface GlyphSetLook {
  /** Of capitals and digits, as shares of the word's height from its top. */
  readonly top: number;
  readonly bottom: number;
  /** How high small letters are against capitals; undefined without any. */
  readonly xHeight: number | undefined;
  readonly ink: readonly [number, number, number];
  /** How much of the ink is edge. */
  readonly soft: number;
  /** How thick strokes are, as a share of the word's height. */
  readonly stem: number;
}

const MOST_GLYPHS = 200;
const MOST_COLOURS = 50_000;
/** Fuller boxes are blobs. */
const MOST_FILLED = 0.85;
const EDGE_ALPHA = 0.15;

export function glyphSetLook(glyphs: LetterGlyphs): GlyphSetLook | null {
  const letters = [...glyphs].slice(0, MOST_GLYPHS).filter(([, { alpha }]) => {
    const inked = alpha.reduce((count, value) => count + (value >= 0.5 ? 1 : 0), 0);
    return inked < MOST_FILLED * alpha.length;
  });
  const capitals = letters.filter(([character]) => /[A-Z0-9]/.test(character));
  const measured = capitals.length > 0 ? capitals : letters;
  const top = upperMedian(measured.map(([, glyph]) => glyph.top));
  const bottom = upperMedian(
    measured.map(([, glyph]) => glyph.bottom),
    1,
  );
  const height = bottom - top;
  const small = letters.filter(([character]) => /[acemnorsuvwxz]/.test(character));
  const ink = solidColour(letters.map(([, glyph]) => glyph));
  if (!ink || !(height > 0)) return null;
  const stems = letters.map(([, glyph]) => stemShare(glyph)).filter((share) => share > 0);
  return {
    top,
    bottom,
    xHeight:
      small.length > 0
        ? clamp(upperMedian(small.map(([, glyph]) => glyph.bottom - glyph.top)) / height, 0.3, 0.9)
        : undefined,
    ink,
    soft: softShare(letters.map(([, { alpha }]) => alpha)),
    stem: Math.min(0.2 * height, upperMedian(stems, 0.05)),
  };
}

/** The usual colour of ink without paper in it; null without any. */
export function solidColour(glyphs: readonly LetterGlyph[]): [number, number, number] | null {
  const channels: [number[], number[], number[]] = [[], [], []];
  for (const { rgb, alpha } of glyphs) {
    for (let pixel = 0; pixel < alpha.length && channels[0].length < MOST_COLOURS; pixel++) {
      if (alpha[pixel]! >= SOLID_ALPHA) for (const at of [0, 1, 2] as const) channels[at].push(rgb[3 * pixel + at]!);
    }
  }
  if (channels[0].length === 0) return null;
  return [upperMedian(channels[0]), upperMedian(channels[1]), upperMedian(channels[2])];
}

function softShare(masks: readonly Float32Array[]): number {
  let [soft, solid] = [0, 0];
  for (const mask of masks) {
    for (const alpha of mask) {
      if (alpha >= SOLID_ALPHA) solid++;
      else if (alpha > EDGE_ALPHA) soft++;
    }
  }
  return soft + solid === 0 ? 0 : soft / (soft + solid);
}

/** How thick the letter's strokes are, as a share of the line's height. */
function stemShare({ width, height, alpha, top, bottom }: LetterGlyph): number {
  const ink = alpha.map((value) => (value > EDGE_ALPHA ? value : 0));
  return (strokeWidth({ width, height }, ink) * (bottom - top)) / height;
}

export interface InkRun {
  /** The first column, and the first one after the ink. */
  readonly start: number;
  readonly end: number;
}

/** The stretches of ink in a row that begins at `first`. */
export function inkRuns(alpha: Float32Array, first: number, width: number): InkRun[] {
  const runs: InkRun[] = [];
  for (let start = 0; start < width; start++) {
    if (alpha[first + start]! < 0.5) continue;
    let end = start + 1;
    while (end < width && alpha[first + end]! >= 0.5) end++;
    runs.push({ start, end });
    start = end;
  }
  return runs;
}

const MOST_COMPARED = 12;

/** How much wider the scan's capitals are than drawn ones: from 0.4 to 1.6. */
export function drawnLetterScale(
  glyphs: LetterGlyphs,
  draw: StrokeDrawer,
  letterHeight: number,
  stroke: number,
  wordHeight: number,
): number {
  const capitals = [...glyphs].filter(([character]) => /^[A-HK-Z]$/.test(character)).slice(0, MOST_COMPARED);
  const ratios = capitals.flatMap(([character, glyph]) => {
    const drawn = draw(character, letterHeight, stroke);
    if (!drawn) return [];
    const width = (glyph.width * (glyph.bottom - glyph.top) * wordHeight) / glyph.height;
    const ratio = width / ((drawn.width * letterHeight) / drawn.height);
    return Number.isFinite(ratio) ? clamp(ratio, 0.4, 1.6) : [];
  });
  return upperMedian(ratios, 1);
}

/** As wide as the factor says. */
export function stretchMask({ width, height, coverage }: CoverageMask, factor: number): CoverageMask {
  const stretched = Math.max(1, Math.round(width * factor));
  const result = new Float32Array(stretched * height);
  for (let x = 0; x < stretched; x++) {
    const source = clamp(((x + 0.5) * width) / stretched - 0.5, 0, width - 1);
    const [left, share] = [Math.floor(source), source % 1];
    const right = Math.min(width - 1, left + 1);
    for (let y = 0; y < height; y++) {
      result[y * stretched + x] = (1 - share) * coverage[y * width + left]! + share * coverage[y * width + right]!;
    }
  }
  return { width: stretched, height, coverage: result };
}

const MOST_SOFTENED_PIXELS = 1_000_000;

/** The mask, or its blur by a pixel or two: whichever has the edges of the letters that were cut out. */
export function matchSoftness(mask: CoverageMask, soft: number): CoverageMask {
  if (mask.coverage.length > MOST_SOFTENED_PIXELS) return mask;
  const distance = ({ coverage }: CoverageMask) => Math.abs(softShare([coverage]) - soft);
  return [spreadMask(mask, Array(3).fill(1)), spreadMask(mask, Array(5).fill(1))].reduce(
    (best, blurred) => (distance(blurred) < distance(best) ? blurred : best),
    mask,
  );
}
