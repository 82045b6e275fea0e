import type { Quad } from "@quorvel/core/geometry";
import { characterQuad, LINE_BREAK, type PageText, type TextRange } from "../building";
import { isFlat, widthOf } from "./boxes";
import { isOnPage, limitRange } from "./characters";
import { mergeQuads } from "./mergeQuads";

/** Gaps of up to so many widths of the next character are painted over. */
const MAX_GAP = 1.33;

/** The boxes to paint for a range: one for each line, and more where a line has wide gaps. */
export function rangeQuads(pageText: PageText, range: TextRange): Quad[] {
  const { start, end } = limitRange(pageText, range);
  const merged: Quad[] = [];
  let current: Quad | null = null;
  for (let index = start; index < end; index++) {
    if (pageText.glyphs[index] === LINE_BREAK) current = null;
    if (!isOnPage(pageText, index)) continue;
    const quad = characterQuad(pageText, index);
    if (isFlat(quad)) continue;
    const joined: Quad | null = current && mergeQuads(current, quad, MAX_GAP * widthOf(quad));
    if (joined) merged[merged.length - 1] = joined;
    else merged.push(quad);
    current = joined ?? quad;
  }
  return merged;
}
