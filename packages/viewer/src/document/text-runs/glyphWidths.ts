/*
 * Gathers character widths from drawing lists and divides a run's width by them.
 * collectGlyphWidths fills a map by font name that its caller owns, so further lists can add to
 * the same tables. widthTableFor then picks the table for a run's direction, and spreadWidth turns
 * it into advances, for which only the proportions of the widths count, not their unit.
 */
import { OPERATION } from "../renderer/operations";
import type { GlyphRecord, OperatorList } from "../renderer/rendererLibrary";
import type { TextRun } from "../textRun";

/** Widths by character, in the font's own units. */
export type GlyphWidthTable = Map<string, number>;

/** What the drawing lists told of one font's characters. */
export interface FontWidths {
  readonly horizontal: GlyphWidthTable;
  /**
   * Stays null until a glyph with a usable vertical width turns up; until then a vertical run gets
   * no table from widthTableFor.
   */
  vertical: GlyphWidthTable | null;
}

const MAX_TABLE_SIZE = 65_536;
const MAX_VERTICAL_WIDTH = 1e6;

export function widthTableFor(fonts: ReadonlyMap<string, FontWidths>, run: TextRun): GlyphWidthTable | null {
  const widths = fonts.get(run.fontName);
  return (run.direction === "ttb" ? widths?.vertical : widths?.horizontal) ?? null;
}

/** Notes the width of each character that a drawing list shows, font by font. */
export function collectGlyphWidths({ fnArray, argsArray }: OperatorList, fonts: Map<string, FontWidths>): void {
  // Glyphs shown before the first font, or after a font whose name isn't a string, have no table
  // to go to and are skipped.
  let current: FontWidths | null = null;
  for (let index = 0; index < fnArray.length; index++) {
    const operation = fnArray[index];
    const argument = argsArray[index]?.[0];
    if (operation === OPERATION.setFont) {
      current = typeof argument === "string" ? widthsOfFont(fonts, argument) : null;
    } else if (operation === OPERATION.showText && current && Array.isArray(argument)) {
      for (const glyph of argument) if (isGlyph(glyph)) noteWidths(current, glyph);
    }
  }
}

function widthsOfFont(fonts: Map<string, FontWidths>, fontName: string): FontWidths {
  const widths = fonts.get(fontName) ?? { horizontal: new Map(), vertical: null };
  fonts.set(fontName, widths);
  return widths;
}

function isGlyph(entry: unknown): entry is GlyphRecord {
  return typeof entry === "object" && entry !== null && "unicode" in entry && Boolean(entry.unicode);
}

function noteWidths(widths: FontWidths, { unicode, width, vmetric }: GlyphRecord): void {
  if (Number.isFinite(width) && width >= 0) noteWidth(widths.horizontal, unicode, width);
  // The sign is dropped, so -1000 is noted as 1000. A missing vmetric becomes NaN and is turned
  // away on the next line.
  const verticalWidth = Math.abs(vmetric?.[0] ?? Number.NaN);
  if (verticalWidth > MAX_VERTICAL_WIDTH || Number.isNaN(verticalWidth)) return;
  widths.vertical ??= new Map();
  noteWidth(widths.vertical, unicode, verticalWidth);
}

function noteWidth(table: GlyphWidthTable, character: string, width: number): void {
  // The first width noted for a character stands, and a full table takes no new characters.
  if (table.size < MAX_TABLE_SIZE && !table.has(character)) table.set(character, width);
}

/** Shares a run's width out over its characters; null when nothing is known of them. */
export function spreadWidth(text: string, width: number, table: GlyphWidthTable): number[] | null {
  const characters = [...text];
  const known = characters.flatMap((character) => table.get(character) ?? []);
  if (!(width > 0 && Number.isFinite(width)) || known.length === 0) return null;
  const mean = known.reduce((sum, value) => sum + value, 0) / known.length;
  // An unknown blank counts as half the mean, another unknown character as the whole. With A and B
  // at 600, "A B" weighs 600, 300 and 600, so a width of 30 becomes 12, 6 and 12.
  const widths = characters.map((character) => table.get(character) ?? (/\s/.test(character) ? mean / 2 : mean));
  const total = widths.reduce((sum, value) => sum + value, 0);
  // The total is 0 when the known widths are all 0; dividing by it would give NaN.
  return total > 0 ? widths.map((value) => (value / total) * width) : null;
}
