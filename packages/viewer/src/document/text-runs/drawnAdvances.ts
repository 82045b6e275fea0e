import { dotProduct, subtractPoints } from "@quorvel/core/geometry/point";
import { type DrawnGlyph, drawnGlyphs, fontsOf } from "../drawnGlyphs";
import { ANNOTATION_MODE, type RendererPage } from "../renderer/rendererLibrary";
import type { TextRun } from "../textRun";
import { GlyphPlaces, lettersOf } from "./glyphPlaces";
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

/** Reads off a page's drawing list where the letters of its runs stand. */
export class DrawnAdvances {
  readonly #places: GlyphPlaces;

  constructor(private readonly glyphs: readonly DrawnGlyph[]) {
    this.#places = new GlyphPlaces(glyphs);
  }

  /** Null where the page can't be read. */
  static async of(page: RendererPage): Promise<DrawnAdvances | null> {
    try {
      const list = await page.getOperatorList({ annotationMode: ANNOTATION_MODE.none });
      return new DrawnAdvances(drawnGlyphs(list, await fontsOf(page, list)).glyphs);
    } catch {
      return null;
    }
  }

  /** Null for a run whose letters aren't found. */
  advances(run: TextRun): number[] | null {
    const [, , , , x, y] = run.matrix;
    const isReversed = run.direction === "rtl";
    const characters = isReversed ? [...run.text].reverse() : [...run.text];
    for (const index of this.#places.at({ x, y })) {
      const starts = this.#startsFrom(index, run, characters);
      const advances = starts?.map((start, at) => (starts[at + 1] ?? run.width) - start);
      if (advances?.every((advance) => advance >= 0)) return isReversed ? advances.reverse() : advances;
    }
    return null;
  }

  /** Where each character begins, from the left end of its run on. A blank begins where the letter before it ends. */
  #startsFrom(first: number, run: TextRun, characters: readonly string[]): number[] | null {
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
      const glyph = this.glyphs[index++];
      if (!glyph) return null;
      const letters = lettersOf(glyph.text);
      if (letters === "") continue;
      let [read, count] = ["", 0];
      while (read.length < letters.length && starts.length + count < characters.length) {
        read += lettersOf(characters[starts.length + count++]);
      }
      if (read !== letters) return null;
      const start = dotProduct(subtractPoints(glyph.origin, { x, y }), along);
      const width = dotProduct(glyph.along, along);
      for (let part = 0; part < count; part++) starts.push(start + (part * width) / count);
      end = start + width;
    }
    return starts;
  }
}
