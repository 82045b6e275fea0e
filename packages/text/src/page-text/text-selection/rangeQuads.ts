import type { Quad } from "@quorvel/core/geometry/geometry";
import { characterQuad } from "../building/characterBoxes";
import type { PageText, PageTextLine, TextRange } from "../building/pageText";
import { indexOfSpan, isOnPage, limitRange } from "./charactersOnPage";
import { mergeQuads } from "./mergeQuads";
import { isFlat, widthOf } from "./quadEdges";

/** Gaps of up to so many widths of the next character are painted over. */
const MAX_GAP = 1.33;

/** The boxes of whole lines: a drag over a busy sheet asks for thousands of them at every move. */
const wholeLines = new WeakMap<PageTextLine, readonly Quad[]>();

/** The boxes to paint for a range: one for each line, and more where a line has wide gaps. */
export function rangeQuads(pageText: PageText, range: TextRange): Quad[] {
  const { start, end } = limitRange(pageText, range);
  const quads: (readonly Quad[])[] = [];
  for (let index = start; index < end; index++) {
    const line = pageText.lines[indexOfSpan(pageText.lines, index)];
    if (!line) continue; // a line break
    const to = Math.min(end, line.end);
    const isWhole = index === line.start && to === line.end;
    quads.push(isWhole ? quadsOfLine(pageText, line) : mergedQuads(pageText, index, to));
    index = to;
  }
  return quads.flat();
}

function quadsOfLine(pageText: PageText, line: PageTextLine): readonly Quad[] {
  const quads = wholeLines.get(line) ?? mergedQuads(pageText, line.start, line.end);
  wholeLines.set(line, quads);
  return quads;
}

function mergedQuads(pageText: PageText, start: number, end: number): Quad[] {
  const merged: Quad[] = [];
  let current: Quad | null = null;
  for (let index = start; index < end; index++) {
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
