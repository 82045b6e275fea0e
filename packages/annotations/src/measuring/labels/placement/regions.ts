import type { Point } from "@quorvel/core/geometry/geometry";
import { midpoint } from "@quorvel/core/geometry/point";
import { distanceToSegment, pointInPolygon, polygonCentroid } from "@quorvel/core/geometry/polygon";
import { rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { labelBoxSize } from "../../../drawing/captions/labelSizes";
import { thinned } from "./obstacles";

/** Closer to an edge than this share of the region's larger side, a label looks for a better place. */
const EDGE_SHARE = 0.04;
/** Cells per side of the grid that is searched for it. */
const SEARCH_CELLS = 32;
/** Of all rings together: the edges of more points would take seconds to search. */
const MAX_SEARCHED_POINTS = 4000;

type Ring = readonly Point[];
type Segment = readonly [Point, Point];

export function ringSegments(ring: Ring): Segment[] {
  return ring.map((point, index) => [point, ring[(index + 1) % ring.length]] as const);
}

/** True inside the outline and outside every hole. */
export function isInRegion(point: Point, outline: Ring, holes: readonly Ring[] = []): boolean {
  return pointInPolygon(point, outline) && !holes.some((hole) => pointInPolygon(point, hole));
}

/** The stretches of the level (x) or upright (y) line through the point that lie inside the ring. */
function insideSpans(ring: Ring, point: Point, axis: "x" | "y"): (readonly [number, number])[] {
  const across = axis === "x" ? "y" : "x";
  const crossings: number[] = [];
  for (const [a, b] of ringSegments(ring)) {
    if (a[across] > point[across] === b[across] > point[across]) continue;
    const share = (point[across] - a[across]) / (b[across] - a[across]);
    crossings.push(a[axis] + share * (b[axis] - a[axis]));
  }
  crossings.sort((a, b) => a - b);
  return Array.from({ length: crossings.length >> 1 }, (_, i) => [crossings[2 * i], crossings[2 * i + 1]] as const);
}

/** How wide (x) or high (y) the ring is at a point inside it; 0 outside. */
function spanThrough(ring: Ring, point: Point, axis: "x" | "y"): number {
  const span = insideSpans(ring, point, axis).find(([from, to]) => point[axis] >= from && point[axis] <= to);
  return span ? span[1] - span[0] : 0;
}

/** The centroid, or the middle of the widest stretch beside it when the ring bends round it. */
function widestSpanPoint(ring: Ring): Point {
  const centroid = polygonCentroid(ring);
  if (ring.length < 3 || pointInPolygon(centroid, ring)) return centroid;
  const spans = insideSpans(ring, centroid, "x");
  if (spans.length === 0) return centroid;
  const [from, to] = spans.reduce((widest, span) => (span[1] - span[0] > widest[1] - widest[0] ? span : widest));
  return midpoint({ x: from, y: centroid.y }, { x: to, y: centroid.y });
}

/** Where the label of a region stands: near its middle, but in none of its holes and not on their edges. */
export function regionLabelPoint(outline: Ring, holes: readonly Ring[] = []): Point {
  const middle = widestSpanPoint(outline);
  if (holes.length === 0) return middle;
  const maxPoints = Math.floor(MAX_SEARCHED_POINTS / (holes.length + 1));
  const edges = [outline, ...holes].flatMap((ring) => ringSegments(thinned(ring, maxPoints)));
  const box = rectFromPoints(outline);
  let best = middle;
  let room = isInRegion(middle, outline, holes) ? roomBeyond(middle, edges, 0) : 0;
  if (room >= EDGE_SHARE * Math.max(rectWidth(box), rectHeight(box))) return middle;
  for (let row = 0; row < SEARCH_CELLS; row++) {
    for (let column = 0; column < SEARCH_CELLS; column++) {
      const point = {
        x: box.x1 + ((column + 0.5) / SEARCH_CELLS) * rectWidth(box),
        y: box.y1 + ((row + 0.5) / SEARCH_CELLS) * rectHeight(box),
      };
      const roomThere = roomBeyond(point, edges, room);
      if (roomThere <= room || !isInRegion(point, outline, holes)) continue;
      best = point;
      room = roomThere;
    }
  }
  return best;
}

/** The distance to the nearest edge, or any that isn't above `least` as soon as one is found. */
function roomBeyond(point: Point, edges: readonly Segment[], least: number): number {
  let room = Number.POSITIVE_INFINITY;
  for (const [a, b] of edges) {
    room = Math.min(room, distanceToSegment(point, a, b));
    if (room <= least) break;
  }
  return room;
}

/** The font size at which a text fits into the region round a point; null when it would be too small to read. */
export function regionFontSize(
  text: string,
  outline: Ring,
  point: Point,
  maxSize: number,
  minSize: number,
  minShare: number,
): number | null {
  const width = spanThrough(outline, point, "x");
  const height = spanThrough(outline, point, "y");
  const unit = labelBoxSize(text, 1);
  const comfortable = 0.94 * Math.min(width / unit.width, height / unit.height);
  if (Math.min(maxSize, comfortable) >= minSize) return Math.min(maxSize, comfortable);
  if (!(minShare < 1 && maxSize >= minSize && comfortable >= minSize * minShare)) return null;
  // A small label does without its margins before it gets smaller.
  const tight = 0.97 * Math.min(width / Math.max(unit.width - 0.6, 1e-6), height / Math.max(unit.height - 0.2, 1e-6));
  return Math.min(minSize, Math.max(0.7 * minSize, tight));
}
