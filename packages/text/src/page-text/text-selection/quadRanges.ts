/*
 * Translates between boxes on the page and ranges of text, and moves one end of a selection that
 * is known by its boxes alone. Boxes are first turned into the range from the first to the last
 * character they cover. Moving an end places a caret for the point, limits it so that the
 * selection can't turn over, and builds new boxes from the new range. The direction of the text at
 * either end is read from the same range.
 */
import { bidiClassOf } from "@quorvel/core/bidi/text-order/bidiClass";
import type { Point, Quad } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { quadCentre, rectFromQuad } from "@quorvel/core/geometry/quad";
import { inflateRect, rectContainsPoint, rectsIntersect } from "@quorvel/core/geometry/rect";
import type { PageText, PageTextLine, TextRange } from "../building/pageText";
import { caretAt } from "./caret";
import { characterEnd, characterStart, charactersOf, indexOfSpan, isOnPage } from "./charactersOnPage";
import { distanceToQuad, isFlat } from "./quadEdges";
import { rangeQuads } from "./rangeQuads";

/** Which end of a text markup. */
export type RangeEnd = "start" | "end";

export type TextDirection = "ltr" | "rtl";

const MAX_QUADS = 2048;
const TOLERANCE = 0.5;

/** The text that boxes on the page cover, such as those of a highlight; null when they cover none. */
export function rangeFromQuads(pageText: PageText, quads: readonly Quad[]): TextRange | null {
  // Too many boxes give the same answer as boxes that cover nothing.
  if (quads.length > MAX_QUADS) return null;
  // The grown bounds are a cheap first test, for lines and then for characters, before a distance
  // is measured.
  const boxes = quads.filter(isUsable).map((quad) => ({ quad, bounds: inflateRect(rectFromQuad(quad), TOLERANCE) }));
  let start = Number.POSITIVE_INFINITY;
  let end = -1;
  for (const line of pageText.lines) {
    const lineBounds = rectFromQuad(line.quad);
    const near = boxes.filter(({ bounds }) => rectsIntersect(bounds, lineBounds));
    if (near.length === 0) continue;
    for (const { index, quad: box } of charactersOf(pageText, line)) {
      const centre = quadCentre(box);
      // A character counts by its centre, so a box that merely grazes its edge doesn't take it in.
      const isCovered = near.some(
        ({ quad, bounds }) => rectContainsPoint(bounds, centre) && distanceToQuad(quad, centre) <= TOLERANCE,
      );
      if (!isCovered) continue;
      // One range has to hold everything, so text between covered characters is included: indexes
      // 4 and 9 alone give 4 to 10.
      start = Math.min(start, index);
      end = Math.max(end, index + 1);
    }
  }
  return end < 0 ? null : { page: pageText.page, start, end };
}

/**
 * A flat box encloses no text, and corners that aren't finite would spoil the bounds.
 */
function isUsable(quad: Quad): boolean {
  return quad.every(({ x, y }) => Number.isFinite(x) && Number.isFinite(y)) && !isFlat(quad);
}

export interface AdjustedSelection {
  readonly range: TextRange;
  readonly quads: Quad[];
}

/** The text under the boxes with one end moved to the point; at least one character stays. */
export function adjustSelection(
  pageText: PageText,
  quads: readonly Quad[],
  which: RangeEnd,
  point: Point,
): AdjustedSelection | null {
  const covered = rangeFromQuads(pageText, quads);
  if (!covered) return null;
  const caret = caretAt(pageText, point);
  const range = which === "end" ? withEndAt(pageText, covered, caret) : withStartAt(pageText, covered, caret);
  const moved = rangeQuads(pageText, range);
  // Empty when the range has nothing but flat boxes to paint.
  return moved.length > 0 ? { range, quads: moved } : null;
}

/**
 * The end can't come before the end of the first character on the page, whichever side the caret
 * falls on. Spacing before the new end is then dropped: with spaces at 5 and 6, a caret at 7 gives
 * an end of 5.
 */
function withEndAt(pageText: PageText, range: TextRange, caret: number): TextRange {
  const { text } = pageText;
  let first = range.start;
  while (!isOnPage(pageText, first)) first++;
  let end = clamp(caret, characterEnd(text, first), text.length);
  while (end > range.start + 1 && isSpacing(pageText, end - 1)) end--;
  return { ...range, end };
}

/**
 * Mirrors withEndAt: a caret past the last character is held at that character's first unit, and
 * spacing after the new start is skipped.
 */
function withStartAt(pageText: PageText, range: TextRange, caret: number): TextRange {
  let last = range.end - 1;
  while (!isOnPage(pageText, last)) last--;
  let start = clamp(caret, 0, characterStart(pageText.text, last));
  while (start < range.end - 1 && isSpacing(pageText, start)) start++;
  return { ...range, start };
}

function isSpacing(pageText: PageText, index: number): boolean {
  return !isOnPage(pageText, index) || /\s/.test(pageText.text[index]);
}

/** How the text runs at one end of the boxes. */
export function textDirectionAt(pageText: PageText, quads: readonly Quad[], which: RangeEnd = "start"): TextDirection {
  const range = rangeFromQuads(pageText, quads);
  if (!range) return "ltr";
  // The end of a range is exclusive, and the unit before it may be the second half of a surrogate
  // pair.
  const index = which === "end" ? characterStart(pageText.text, range.end - 1) : range.start;
  const line = pageText.lines[indexOfSpan(pageText.lines, index)];
  const lineDirection = line.rtl ? "rtl" : "ltr";
  if (!line.mixed || !pageText.rtlChars) return lineDirection;
  const own = strongDirectionAt(pageText.text, index);
  if (own) return own;
  // A character without a direction of its own, such as a comma, follows its neighbours when both
  // sides agree, otherwise the line. A side without any strong character counts as the line's
  // direction.
  const before = nearestDirection(pageText.text, line, index, -1) ?? lineDirection;
  const after = nearestDirection(pageText.text, line, index, 1) ?? lineDirection;
  return before === after ? before : lineDirection;
}

function nearestDirection(text: string, line: PageTextLine, from: number, step: 1 | -1): TextDirection | null {
  for (let index = from + step; index >= line.start && index < line.end; index += step) {
    // Steps go by single units, so a step may land on the second half of a pair, which has no
    // class of its own.
    const direction = strongDirectionAt(text, characterStart(text, index));
    if (direction) return direction;
  }
  return null;
}

function strongDirectionAt(text: string, index: number): TextDirection | null {
  const name = bidiClassOf(text.codePointAt(index)!);
  if (name === "L") return "ltr";
  // Digits, spaces and punctuation end up as null and leave the choice to the caller.
  return name === "R" || name === "AL" ? "rtl" : null;
}

/** Whether any text of the page runs from right to left. */
export function pageHasRtl({ rtlChars, lines }: PageText): boolean {
  return rtlChars !== undefined || lines.some(({ rtl }) => rtl);
}
