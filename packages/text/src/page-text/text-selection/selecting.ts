import type { Point } from "@quorvel/core/geometry/geometry";
import { rectFromTwoPoints } from "@quorvel/core/geometry/rect";
import type { PageText, TextRange } from "../building/pageText";
import { caretIndexAt } from "./caret";
import { characterEnd, indexOfSpan } from "./charactersOnPage";
import { glyphAt, wordAt } from "./hitTesting";

/** How far beside the text a click still counts. */
const CLICK_SLOP = 2;

/** What a drag between two points selects; null when both stay off the text. */
export function textRangeBetween(pageText: PageText, a: Point, b: Point): TextRange | null {
  const rect = rectFromTwoPoints(a, b);
  const from = caretIndexAt(pageText, a, rect);
  const to = caretIndexAt(pageText, b, rect);
  if (!from || !to || !(from.near || to.near) || from.index === to.index) return null;
  return { page: pageText.page, start: Math.min(from.index, to.index), end: Math.max(from.index, to.index) };
}

/** What a press at the anchor that was dragged to the point selects: characters, words or the paragraph. */
export function selectByClicks(pageText: PageText, anchor: Point, point: Point, clicks: number): TextRange | null {
  if (clicks >= 3) return paragraphAt(pageText, anchor);
  if (clicks < 2) return textRangeBetween(pageText, anchor, point);
  const from = wordAt(pageText, anchor);
  const to = wordAt(pageText, point);
  if (!from || !to) return from ?? to;
  return { page: pageText.page, start: Math.min(from.start, to.start), end: Math.max(from.end, to.end) };
}

function paragraphAt(pageText: PageText, point: Point): TextRange | null {
  const { page, lines } = pageText;
  const clicked = indexOfSpan(lines, glyphAt(pageText, point, CLICK_SLOP));
  if (clicked < 0) return null;
  let first = clicked;
  let last = clicked;
  while (lines[first - 1]?.paragraph === lines[clicked].paragraph) first--;
  while (lines[last + 1]?.paragraph === lines[clicked].paragraph) last++;
  return { page, start: lines[first].start, end: lines[last].end };
}

/** The range grown to the character under the point. */
export function extendSelection(pageText: PageText, range: TextRange, point: Point): TextRange {
  const index = glyphAt(pageText, point, CLICK_SLOP);
  if (index < 0) return range;
  if (index < range.start) return { ...range, start: index };
  return { ...range, end: Math.max(range.end, characterEnd(pageText.text, index)) };
}
