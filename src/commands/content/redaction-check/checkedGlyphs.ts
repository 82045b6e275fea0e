import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { dotProduct, subtractPoints } from "@quorvel/core/geometry/point";
import { clipPolygonToRect } from "@quorvel/editing/content/geometry/pathCutting";
import { type DrawnFonts, type DrawnGlyph, drawnGlyphs } from "@quorvel/viewer/document/drawnGlyphs";
import type { OperatorList } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { plainLetters } from "./searchTerms";

/** The letters of a page, in the order in which they are drawn, as the search terms are written. */
export function glyphsOf(list: OperatorList, fonts: DrawnFonts): ReturnType<typeof drawnGlyphs> {
  return drawnGlyphs(list, fonts, plainLetters);
}

const FLAT = 1e-12;
const HALF = 0.499999;

/** At least half of its advance and of the lower half of its em. */
export function isGlyphInside({ text, origin, along, up }: DrawnGlyph, area: Rect): boolean {
  const [width, height] = [dotProduct(along, along), dotProduct(up, up)];
  if (text.trim() === "" || width < FLAT || height < FLAT) return false;
  const corner = (a: number, u: number) => ({
    x: origin.x + a * along.x + u * up.x,
    y: origin.y + a * along.y + u * up.y,
  });
  const inside = clipPolygonToRect([corner(0, 0), corner(1, 0), corner(1, 0.5), corner(0, 0.5)], area);
  if (inside.length < 3) return false;
  const from = inside.map((point) => subtractPoints(point, origin));
  return (
    spanOf(from.map((point) => dotProduct(point, along) / width)) >= HALF &&
    spanOf(from.map((point) => dotProduct(point, up) / height / 0.5)) >= HALF
  );
}

function spanOf(values: readonly number[]): number {
  return Math.max(...values) - Math.min(...values);
}

/** The letters inside an area, with the blanks between them: these are in it only as far as their letters are. */
export function lettersInside(glyphs: readonly DrawnGlyph[], area: Rect): DrawnGlyph[] {
  const inside: DrawnGlyph[] = [];
  let last = -1;
  for (const [index, glyph] of glyphs.entries()) {
    const isBetween = glyph.text.trim() === "" && inside.length > 0 && last === index - 1;
    if (!isBetween && !isGlyphInside(glyph, area)) continue;
    inside.push(glyph);
    last = index;
  }
  return inside;
}

type TextGlyph = Pick<DrawnGlyph, "text" | "origin" | "along" | "up">;

export interface JoinedText {
  readonly text: string;
  /** For each character the glyph that shows it; -1 for a space between glyphs that lie apart. */
  readonly sources: readonly number[];
}

/** The text of glyphs in their order, with single spaces. */
export function joinGlyphs(glyphs: readonly TextGlyph[], wordGap = WORD_GAP): JoinedText {
  const parts: string[] = [];
  const sources: number[] = [];
  let before: TextGlyph | null = null;
  let endsBlank = true;
  const add = (text: string, source: number) => {
    parts.push(text);
    for (let at = 0; at < text.length; at++) sources.push(source);
    endsBlank = text === " ";
  };
  for (const [index, glyph] of glyphs.entries()) {
    if (glyph.text === "") continue;
    const text = glyph.text.replace(/\s+/g, " ");
    if (before && !endsBlank && text !== " " && isApart(before, glyph.origin, wordGap)) add(" ", -1);
    if (text !== " " || !endsBlank) add(text, index);
    before = glyph;
  }
  return { text: parts.join(""), sources };
}

export function textOfGlyphs(glyphs: readonly TextGlyph[], wordGap?: number): string {
  return joinGlyphs(glyphs, wordGap).text.trim();
}

/** How far words lie apart at least, in em; with the second, letters that are set wide apart count as words. */
const WORD_GAP = 0.25;
export const NARROW_WORD_GAP = 0.12;

function isApart(before: TextGlyph, next: Point, wordGap: number): boolean {
  const { height, forward, across } = stepTo(before, next);
  return across > 0.5 * height || forward > wordGap * height || forward < -0.5 * height;
}

/** Where a point lies from the end of a glyph, along its line and beside it. */
function stepTo({ origin, along, up }: TextGlyph, next: Point) {
  const length = Math.hypot(along.x, along.y);
  const direction = length > 0 ? { x: along.x / length, y: along.y / length } : { x: 1, y: 0 };
  const gap = { x: next.x - origin.x - along.x, y: next.y - origin.y - along.y };
  return {
    height: Math.hypot(up.x, up.y) || 1,
    forward: dotProduct(gap, direction),
    across: Math.abs(gap.x * direction.y - gap.y * direction.x),
  };
}

export function linesOfGlyphs<Glyph extends TextGlyph>(glyphs: readonly Glyph[]): Glyph[][] {
  const lines: Glyph[][] = [];
  for (const glyph of glyphs) {
    const before = lines.at(-1)?.at(-1);
    const step = before && stepTo(before, glyph.origin);
    if (step && step.across <= 0.5 * step.height && step.forward >= -0.5 * step.height) lines.at(-1)!.push(glyph);
    else lines.push([glyph]);
  }
  return lines;
}
