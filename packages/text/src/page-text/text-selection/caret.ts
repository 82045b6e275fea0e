import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { crossProduct, dotProduct, scalePoint, subtractPoints, unitVector } from "@quorvel/core/geometry/point";
import { quadCentre } from "@quorvel/core/geometry/quad";
import { inflateRect, rectFromTwoPoints } from "@quorvel/core/geometry/rect";
import type { PageText, PageTextLine } from "../building/pageText";
import { characterEnd, charactersOf } from "./charactersOnPage";
import { distanceToQuad, edgeOf, heightOf, isWithinReach, quadMeetsRect, widthOf } from "./quadEdges";

export interface CaretPlace {
  /** The caret stands before the character at this index. */
  readonly index: number;
  /** Whether the point lies within a line's height of the line. */
  readonly near: boolean;
}

const MIN_EDGE = 1e-12;
const RECT_MARGIN = 0.1;

/** Where the caret falls for a point; off the text, lines that meet `rect` are preferred. */
export function caretIndexAt(pageText: PageText, point: Point, rect: Rect): CaretPlace | null {
  const nearLine = nearestLine(
    pageText.lines.filter(({ quad }) => isWithinReach(quad, point, heightOf(quad))),
    point,
    distanceFromMiddle,
  );
  const line = nearLine ?? lineAround(pageText, point, rect);
  return line && { index: caretInLine(pageText, line, point), near: nearLine !== null };
}

/** The caret's index for the point alone; -1 on a page without text. */
export function caretAt(pageText: PageText, point: Point): number {
  return caretIndexAt(pageText, point, rectFromTwoPoints(point, point))?.index ?? -1;
}

function lineAround({ lines }: PageText, point: Point, rect: Rect): PageTextLine | null {
  const grown = inflateRect(rect, RECT_MARGIN);
  const met = lines.filter(({ quad }) => quadMeetsRect(quad, grown));
  return nearestLine(met.length > 0 ? met : lines, point, () => 0);
}

/** The first of the nearest lines, told apart by a second measure. */
function nearestLine(
  lines: readonly PageTextLine[],
  point: Point,
  tieBreak: (line: PageTextLine, point: Point) => number,
): PageTextLine | null {
  let best: { line: PageTextLine; distance: number; tie: number } | null = null;
  for (const line of lines) {
    const distance = distanceToQuad(line.quad, point);
    const tie = tieBreak(line, point);
    if (!best || distance < best.distance || (distance === best.distance && tie < best.tie)) {
      best = { line, distance, tie };
    }
  }
  return best?.line ?? null;
}

function distanceFromMiddle(line: PageTextLine, point: Point): number {
  return Math.abs(crossProduct(directionOf(line), subtractPoints(point, quadCentre(line.quad))));
}

/** From the line's left to its right as it stands, also when it is read the other way. */
function directionOf({ quad, angle }: PageTextLine): Point {
  if (widthOf(quad) >= MIN_EDGE) return unitVector(edgeOf(quad, 0));
  return { x: Math.cos(degToRad(angle)), y: Math.sin(degToRad(angle)) };
}

function caretInLine(pageText: PageText, line: PageTextLine, point: Point): number {
  if (line.mixed && pageText.rtlChars) return caretInMixedLine(pageText, line, point, pageText.rtlChars);
  const reading = scalePoint(directionOf(line), line.rtl ? -1 : 1);
  const place = dotProduct(point, reading);
  for (const { index, quad } of charactersOf(pageText, line)) {
    if (dotProduct(quadCentre(quad), reading) > place) return index;
  }
  return line.end;
}

/** Neighbours on the page may be far apart in the text, so the caret goes to the character under the point. */
function caretInMixedLine(pageText: PageText, line: PageTextLine, point: Point, rtlChars: Uint8Array): number {
  const dir = directionOf(line);
  const place = dotProduct(point, dir);
  const spans = Array.from(charactersOf(pageText, line), ({ index, quad }) => {
    const [from, to] = [dotProduct(quad[0], dir), dotProduct(quad[1], dir)];
    return { index, lo: Math.min(from, to), hi: Math.max(from, to) };
  });
  if (spans.length === 0) return line.end;
  if (spans.every(({ lo }) => place < lo)) return line.rtl ? line.end : line.start;
  if (spans.every(({ hi }) => place > hi)) return line.rtl ? line.start : line.end;

  const distanceTo = ({ lo, hi }: { lo: number; hi: number }) => Math.max(0, lo - place, place - hi);
  const nearest = spans.reduce((best, span) => (distanceTo(span) < distanceTo(best) ? span : best));
  const isBeforeMiddle = place < (nearest.lo + nearest.hi) / 2;
  const isPastCharacter = isBeforeMiddle === (rtlChars[nearest.index] === 1);
  return isPastCharacter ? characterEnd(pageText.text, nearest.index) : nearest.index;
}
