/** Letters that the scan doesn't offer, made of others that it does. */
import { clamp } from "@quorvel/core/geometry/numbers";
import { distanceToSegment } from "@quorvel/core/geometry/polygon";
import { upperMedian } from "../../scanPixels";
import type { LetterGlyph } from "../letterCutouts";
import { type InkRun, inkRuns, solidColour } from "./glyphLook";

const DARK_GREY: readonly [number, number, number] = [40, 40, 40];
/** Capitals that begin with a stem, the best first. */
const STEMMED = ["I", "F", "P", "R", "B", "D", "H", "K", "N", "M"];

/** Adds letters to those that are there, and gives their characters. */
export function deriveMissingLetters(glyphs: Map<string, LetterGlyph>, text: string): string {
  let derived = "";
  for (const character of new Set(text)) {
    const glyph = glyphs.has(character) ? null : deriveLetter(glyphs, character);
    if (!glyph) continue;
    glyphs.set(character, glyph);
    derived += character;
  }
  return derived;
}

function deriveLetter(glyphs: ReadonlyMap<string, LetterGlyph>, character: string): LetterGlyph | null {
  const made = (from: string, make: (glyph: LetterGlyph, stem: number) => LetterGlyph | null) => {
    const glyph = glyphs.get(from);
    const stem = glyph && stemEdge(glyph);
    return glyph && stem ? make(glyph, stem) : null;
  };
  if (character === "R") return made("P", addLeg);
  if (character === "P") return made("R", dropLeg);
  if (character !== "L") return null;
  for (const from of ["E", ...STEMMED]) {
    const letter = made(from, from === "E" ? keepFoot : addFoot);
    if (letter) return letter;
  }
  return null;
}

/** The column where the letter's first stroke ends; null for letters too small to be changed. */
function stemEdge({ width, height, alpha }: LetterGlyph): number | null {
  const ends: number[] = [];
  for (let y = Math.floor(0.2 * height); y < 0.8 * height; y++) {
    const run = inkRuns(alpha, y * width, width)[0];
    if (run) ends.push(run.end);
  }
  const edge = upperMedian(ends);
  return edge >= 1 && width >= 2 * edge && height >= 6 ? edge : null;
}

/** A glyph whose pixels can be changed. */
function copyOf(glyph: LetterGlyph): LetterGlyph {
  return { ...glyph, rgb: glyph.rgb.slice(), alpha: glyph.alpha.slice() };
}

function paint({ rgb, alpha }: LetterGlyph, pixel: number, colour: ArrayLike<number>, covered: number): void {
  rgb.set(colour, 3 * pixel);
  alpha[pixel] = covered;
}

function paperColour({ rgb, alpha }: LetterGlyph): readonly number[] {
  const papers = [...alpha.keys()].filter((pixel) => alpha[pixel]! <= 0.1);
  return [0, 1, 2].map((channel) =>
    upperMedian(
      papers.map((pixel) => rgb[3 * pixel + channel]!),
      255,
    ),
  );
}

/** An R of a P. */
function addLeg(glyph: LetterGlyph, stem: number): LetterGlyph {
  const { width, height, alpha } = glyph;
  const letter = copyOf(glyph);
  const ink = solidColour([glyph]) ?? DARK_GREY;
  const paper = paperColour(glyph);
  let joint = Math.round(0.55 * height);
  for (let y = Math.ceil(0.3 * height); y <= 0.8 * height; y++) {
    if (inkRuns(alpha, y * width, width).some(({ end }) => end > stem + 1)) joint = y;
  }
  const from = { x: stem + 0.3 * (width - stem), y: joint };
  const to = { x: width - 1 - stem / 2, y: height - 1 };
  const half = Math.max(0.5, stem / 2);
  for (let y = joint; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const pixel = y * width + x;
      const covered = clamp(half + 0.5 - distanceToSegment({ x, y }, from, to), 0, 1);
      if (covered <= alpha[pixel]!) continue;
      // A cut-out holds the colours of the scan: those of soft edges have paper in them.
      paint(
        letter,
        pixel,
        ink.map((channel, at) => Math.round(covered * channel + (1 - covered) * paper[at]!)),
        covered,
      );
    }
  }
  return letter;
}

/** A P of an R. */
function dropLeg(glyph: LetterGlyph, stem: number): LetterGlyph | null {
  const { height } = glyph;
  const joint = lastRowWithInk(glyph, stem, Math.ceil(0.35 * height), Math.floor(0.75 * height), 0.4);
  return joint === null ? null : clearedRightOf(glyph, stem, (y) => y > joint);
}

/** An L of an E. */
function keepFoot(glyph: LetterGlyph, stem: number): LetterGlyph | null {
  const { width, height, alpha } = glyph;
  const isFilled = (y: number) => inkShare(alpha, y * width + stem, width - stem) >= 0.5;
  const least = Math.ceil(0.6 * height);
  let foot = height - 1;
  while (foot >= least && !isFilled(foot)) foot--;
  if (foot < least) return null;
  while (foot > least && isFilled(foot - 1)) foot--;
  return clearedRightOf(glyph, stem, (y) => y < foot);
}

/** An L of any letter with a stem. */
function addFoot(glyph: LetterGlyph, stem: number): LetterGlyph {
  const { height } = glyph;
  const kept = glyph.width <= 1.6 * stem ? glyph.width : stem + 1;
  const width = Math.max(kept + stem, Math.round(0.55 * height));
  const letter = { ...glyph, width, rgb: new Uint8Array(3 * width * height), alpha: new Float32Array(width * height) };
  const [paper, ink] = [paperColour(glyph), solidColour([glyph]) ?? DARK_GREY];
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const source = y * glyph.width + x;
      if (y >= height - stem) paint(letter, y * width + x, ink, 1);
      else if (x >= kept) paint(letter, y * width + x, paper, 0);
      else paint(letter, y * width + x, glyph.rgb.subarray(3 * source, 3 * source + 3), glyph.alpha[source]!);
    }
  }
  return letter;
}

function lastRowWithInk(
  { width, alpha }: LetterGlyph,
  stem: number,
  first: number,
  last: number,
  share: number,
): number | null {
  for (let y = last; y >= first; y--) if (inkShare(alpha, y * width + stem, width - stem) >= share) return y;
  return null;
}

function inkShare(alpha: Float32Array, first: number, count: number): number {
  return alpha.subarray(first, first + count).reduce((sum, value) => sum + (value >= 0.5 ? 1 : 0), 0) / count;
}

function clearedRightOf(glyph: LetterGlyph, stem: number, isCleared: (y: number) => boolean): LetterGlyph {
  const letter = copyOf(glyph);
  const paper = paperColour(glyph);
  for (let y = 0; y < glyph.height; y++) {
    for (let x = stem; isCleared(y) && x < glyph.width; x++) paint(letter, y * glyph.width + x, paper, 0);
  }
  return letter;
}

/** Whether a cut-out that was read as a P or an L has its shape; true for every other character. */
export function checkPOrLShape(character: string, glyph: LetterGlyph): boolean {
  if (glyph.width < 2 || glyph.height < 4) return true;
  if (character === "P") return hasShapeOfP(glyph);
  return character !== "L" || hasShapeOfL(glyph);
}

/** The ink of each row from one share of the height to another; rows without any are left out. */
function runsBetween({ width, height, alpha }: LetterGlyph, first: number, last: number): InkRun[][] {
  const rows: InkRun[][] = [];
  for (let y = Math.floor(first * height); y < last * height; y++) rows.push(inkRuns(alpha, y * width, width));
  return rows.filter((runs) => runs.length > 0);
}

/** Below its bowl there is one thin stroke. */
function hasShapeOfP(glyph: LetterGlyph): boolean {
  const least = glyph.width >= 8 ? 2 : 1;
  const rows = runsBetween(glyph, 0.65, 0.95)
    .map((runs) => runs.filter(({ start, end }) => end - start >= least))
    .filter((runs) => runs.length > 0);
  if (rows.filter((runs) => runs.length > 1).length > 0.4 * rows.length) return false;
  return upperMedian(rows.map(([run]) => run!.end - run!.start)) <= Math.max(2, 0.26 * glyph.height);
}

/** Above its foot there is nothing right of the stem. */
function hasShapeOfL(glyph: LetterGlyph): boolean {
  const widths = runsBetween(glyph, 0.1, 0.6)
    .map(([run]) => run!.end - run!.start)
    .sort((a, b) => a - b);
  if (widths.length === 0) return true;
  const stem = Math.max(1, widths[Math.floor(0.2 * widths.length)]!);
  const rows = runsBetween(glyph, 0.05, 0.65);
  const isWide = (runs: readonly InkRun[]) => runs.at(-1)!.end - 1 - runs[0]!.start >= 1.8 * stem + 1;
  return rows.filter(isWide).length <= 0.2 * rows.length;
}
