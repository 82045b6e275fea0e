/*
 * Does the geometry of room outlines: takes them from markups, cleans them, places points in them,
 * finds crossing edges and picks a spot for the label. An outline is a ring whose last point joins
 * the first, so the loops wrap round by index. `cleanOutline` removes the repeated closing point;
 * `outlineOf` by itself may hand over the points of the markup as they are. The tests share one
 * tolerance, so a point that is barely off an edge is on it, and edges that only touch don't
 * cross.
 */
import { bulgedPolygonPath, bulgesOf } from "@quorvel/annotations/geometry/paths/bulges";
import { boxCorners } from "@quorvel/annotations/geometry/paths/clouds";
import { flattenPath } from "@quorvel/annotations/geometry/paths/path";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { crossProduct, midpoint, pointDistance, pointsEqual, subtractPoints } from "@quorvel/core/geometry/point";
import { polygonCentroid, polygonSignedArea } from "@quorvel/core/geometry/polygon";
import { rectFromPoints } from "@quorvel/core/geometry/rect";

/** A ring without a repeated closing point. */
export type Outline = readonly Point[];

export const MAX_OUTLINE_POINTS = 2000;
export const EDGE_TOLERANCE = 1e-6;
const MIN_AREA = 1e-9;
/** How many lines across a room are tried for its label. */
const LABEL_LINES = 41;

/** The outline that a markup draws round a room, its arcs followed; null for markups that enclose nothing. */
export function outlineOf(markup: Annotation): Outline | null {
  if (markup.type === "square") return boxCorners(markup.box, markup.rotation);
  if (markup.type !== "polygon" || markup.points.length < 3) return null;
  const bulges = bulgesOf(markup);
  return bulges ? flattenPath(bulgedPolygonPath(markup.points, bulges))[0] : markup.points;
}

/** Without points that are no places or repeat the one before. */
export function cleanOutline(points: readonly Point[]): Outline {
  const kept: Point[] = [];
  for (const point of points.slice(0, MAX_OUTLINE_POINTS)) {
    // Compared with the last point kept, not the last one read, so repeats are also found across a
    // dropped point.
    const last = kept.at(-1);
    if (Number.isFinite(point.x) && Number.isFinite(point.y) && !(last && pointsEqual(last, point))) kept.push(point);
  }
  if (kept.length > 1 && pointsEqual(kept[0], kept[kept.length - 1])) kept.pop();
  return kept;
}

export function enclosesArea(outline: Outline, area: number): boolean {
  return outline.length >= 3 && area > MIN_AREA;
}

export type PlaceInOutline = "in" | "on" | "out";

/** By the even-odd rule. */
export function placeInOutline({ x, y }: Point, outline: Outline): PlaceInOutline {
  if (outline.length < 3) return "out";
  let isInside = false;
  let a = outline[outline.length - 1];
  for (const b of outline) {
    // Comes before the counting, since for a point on an edge the even-odd result would hang on
    // rounding.
    if (isOnEdge(x, y, a, b)) return "on";
    // Counts the edges to the right of the point. With `>` on both ends, a corner at just this
    // height isn't counted twice, and a level edge is skipped before it could divide by zero. In a
    // square from 0 to 10, the point (5, 5) passes the edge at x = 10 but not the one at 0: one
    // flip, so inside.
    if (a.y > y !== b.y > y && x < a.x + ((y - a.y) / (b.y - a.y)) * (b.x - a.x)) isInside = !isInside;
    a = b;
  }
  return isInside ? "in" : "out";
}

function isOnEdge(x: number, y: number, a: Point, b: Point): boolean {
  if (x < Math.min(a.x, b.x) - EDGE_TOLERANCE || x > Math.max(a.x, b.x) + EDGE_TOLERANCE) return false;
  if (y < Math.min(a.y, b.y) - EDGE_TOLERANCE || y > Math.max(a.y, b.y) + EDGE_TOLERANCE) return false;
  // Two equal ends would give a length of 0 and a division by it.
  const length = pointDistance(a, b) || 1;
  const offset = Math.abs((b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x)) / length;
  // The allowance grows with the edge: 0.001 for a slanted one 1000 long. The box checks above
  // keep to the plain tolerance.
  return offset <= EDGE_TOLERANCE * Math.max(1, length);
}

/** True when the segments pass each other; touching is no crossing. */
function segmentsCross(a: Point, b: Point, c: Point, d: Point): boolean {
  // Each segment must have the ends of the other strictly on both its sides. An end on the line
  // gives 0, and the product is then not below 0.
  return sideOf(a, b, c) * sideOf(a, b, d) < 0 && sideOf(c, d, a) * sideOf(c, d, b) < 0;
}

function sideOf(a: Point, b: Point, point: Point): number {
  const cross = crossProduct(subtractPoints(b, a), subtractPoints(point, a));
  const reach = pointDistance(a, b) * pointDistance(a, point);
  // The cross product grows with both lengths, so the tolerance is scaled by them.
  return Math.abs(cross) <= EDGE_TOLERANCE * Math.max(1, reach) ? 0 : cross;
}

export function outlinesCross(one: Outline, other: Outline): boolean {
  return one.some((a, i) => {
    const b = one[(i + 1) % one.length];
    return other.some((c, j) => segmentsCross(a, b, c, other[(j + 1) % other.length]));
  });
}

/** Neighbouring edges can't pass each other: they share an end. */
export function crossesItself(outline: Outline): boolean {
  const count = outline.length;
  return outline.some((a, i) => {
    const b = outline[(i + 1) % count];
    for (let j = i + 2; j < count; j++) {
      // The last edge ends where the first begins. Of the edges 0 to 3 of a square, only 0 with 2
      // and 1 with 3 are compared.
      const isNeighbour = i === 0 && j === count - 1;
      if (!isNeighbour && segmentsCross(a, b, outline[j], outline[(j + 1) % count])) return true;
    }
    return false;
  });
}

/** A point well inside: the centre where that lies in the room, else the middle of a wide place near it. */
export function spaceLabelPoint(points: readonly Point[]): Point | null {
  const outline = cleanOutline(points);
  // The centroid divides by the area, so a ring with next to none has to end here.
  if (Math.abs(2 * polygonSignedArea(outline)) <= MIN_AREA) return null;
  const centre = polygonCentroid(outline);
  if (placeInOutline(centre, outline) === "in") return centre;
  const { x1, y1, x2, y2 } = rectFromPoints(outline);
  const diagonal = Math.hypot(x2 - x1, y2 - y1) || 1;
  let best: Point | null = null;
  let bestScore = Number.NEGATIVE_INFINITY;
  for (let line = 0; line < LABEL_LINES; line++) {
    // Runs through the middle of each of 41 equal bands, never along the top or bottom of the box.
    // A room 41 high is cut at 0.5, 1.5 and so on up to 40.5.
    const y = y1 + ((line + 0.5) / LABEL_LINES) * (y2 - y1);
    const crossings = crossingsAt(outline, y);
    // The sorted crossings pair up: the first to the second is inside, the second to the third
    // outside.
    for (let i = 1; i < crossings.length; i += 2) {
      const [from, to] = [crossings[i - 1], crossings[i]];
      if (to - from <= 1e-9) continue;
      const middle = midpoint({ x: from, y }, { x: to, y });
      // Width counts in full, distance from the centre by a quarter. A stretch 10 wide and 8 away
      // scores about 8 and beats one 7 wide right beside the centre.
      const score = to - from - 0.25 * pointDistance(middle, centre) - 1e-9 * diagonal;
      if (score <= bestScore) continue;
      best = middle;
      bestScore = score;
    }
  }
  return best;
}

function crossingsAt(outline: Outline, y: number): number[] {
  const crossings = outline.flatMap((a, index) => {
    const b = outline[(index + 1) % outline.length];
    // The same one-sided comparison as in `placeInOutline`, which keeps the number of crossings
    // even.
    return a.y > y === b.y > y ? [] : a.x + ((y - a.y) / (b.y - a.y)) * (b.x - a.x);
  });
  return crossings.sort((a, b) => a - b);
}
