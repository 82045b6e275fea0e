import { dotProduct, subtractPoints } from "@quorvel/core/geometry/point";
import type { DrawnGlyph } from "../drawnGlyphs";
import type { TextRun } from "../textRun";
import { type GlyphPlaces, lettersOf } from "./glyphPlaces";
import type { GlyphWidthTable } from "./glyphWidths";

/** In font sizes: nobody sees a word marked by so much beside its place. */
const SLIGHT = 0.1;
const FONT_UNITS = 1000;

/**
 * Whether the gaps between the words of a run are other than those of its font, as in spread lines and before the dots of a
 * table of contents. Shared out over all letters, their width would shift each word.
 */
export function hasOwnGaps({ text, matrix: [a, b], width, direction }: TextRun, table: GlyphWidthTable): boolean {
  if (direction === "ttb" || !/\S\s+\S/.test(text)) return false;
  const units = [...text].reduce((sum, character) => sum + (table.get(character) ?? Number.NaN), 0);
  const size = Math.hypot(a, b);
  return !(Math.abs((units / FONT_UNITS) * size - width) <= SLIGHT * size);
}

/**
 * Whether the words of a page were recognised in a scan: each is stretched in its own way, to the width that it has there.
 * Their shares of that are good enough: the drawing list would come with the scan, whose decoding takes far longer than the
 * text.
 */
export function areRecognised(runs: readonly TextRun[]): boolean {
  const stretches = runs.map(({ matrix: [a, b, c, d] }) => (Math.hypot(a, b) / Math.hypot(c, d)).toFixed(4));
  return new Set(stretches).size > runs.length / 2 && stretches.some((stretch) => Number(stretch) !== 1);
}

/** Read off where the letters of a run are drawn. Null when they aren't found. */
export function drawnAdvances(places: GlyphPlaces, run: TextRun): number[] | null {
  const [, , , , x, y] = run.matrix;
  const isReversed = run.direction === "rtl";
  const characters = isReversed ? [...run.text].reverse() : [...run.text];
  for (const index of places.at({ x, y })) {
    const starts = startsFrom(places.glyphs, index, run, characters);
    const advances = starts?.map((start, at) => (starts[at + 1] ?? run.width) - start);
    if (advances?.every((advance) => advance >= 0)) return isReversed ? advances.reverse() : advances;
  }
  return null;
}

/** Where each character begins, from the left end of its run on. A blank begins where the letter before it ends. */
function startsFrom(
  glyphs: readonly DrawnGlyph[],
  first: number,
  run: TextRun,
  characters: readonly string[],
): number[] | null {
  const [a, b, , , x, y] = run.matrix;
  const size = Math.hypot(a, b);
  const along = { x: a / size, y: b / size };
  const starts: number[] = [];
  let [index, end] = [first, 0];
  while (starts.length < characters.length) {
    if (lettersOf(characters[starts.length]) === "") {
      starts.push(end);
      continue;
    }
    const glyph = glyphs[index++];
    if (!glyph) return null;
    const { text } = glyph;
    if (text === "") continue;
    let [read, count] = ["", 0];
    while (read.length < text.length && starts.length + count < characters.length) {
      read += lettersOf(characters[starts.length + count++]);
    }
    if (read !== text) return null;
    const start = dotProduct(subtractPoints(glyph.origin, { x, y }), along);
    const width = dotProduct(glyph.along, along);
    for (let part = 0; part < count; part++) starts.push(start + (part * width) / count);
    end = start + width;
  }
  return starts;
}
