import { isCloudy } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { bulgedPolylinePath, bulgesOf } from "@quorvel/annotations/geometry/paths/bulges";
import { flattenPath } from "@quorvel/annotations/geometry/paths/path";
import type { Annotation, PolygonMarkup, PolylineMarkup } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { distanceToSegment } from "@quorvel/core/geometry/polygon";
import type { EditHandle } from "./handleKinds";

const MAX_SEGMENTS = 500;
/** A polygon with more points than this has handles only on its longest straight sides. */
const MANY_POINTS = 40;
const LONGEST_SIDES = 12;

interface Segment {
  readonly index: number;
  readonly start: Point;
  readonly end: Point;
  readonly bulge: number;
}

/** The handles that pull segments into curves. */
export function bulgeHandles(markup: Annotation): EditHandle[] {
  if (!canBulge(markup)) return [];
  const segments = segmentsOf(markup);
  const bendable = bendableSides(markup, segments);
  return segments.flatMap((segment) => {
    if (segment.bulge === 0 && !bendable.has(segment)) return [];
    const share = segment.bulge === 0 && markup.type === "polygon" && markup.shape === "rectangle" ? 0.25 : 0.5;
    return [bulgeHandle(markup, segment, pointOfSegment(segment, share))];
  });
}

/** A bulge handle at the point itself, by which any point of a segment can be pulled into a curve. */
export function nearestBulgeHandle(markup: Annotation, point: Point, tolerance: number): EditHandle | null {
  if (!canBulge(markup)) return null;
  let nearest: Segment | null = null;
  let least = tolerance;
  for (const segment of segmentsOf(markup)) {
    const distance = distanceTo(segment, point);
    if (distance > least) continue;
    least = distance;
    nearest = segment;
  }
  return nearest && bulgeHandle(markup, nearest, point);
}

function canBulge(markup: Annotation): markup is PolylineMarkup | PolygonMarkup {
  if (markup.type === "polyline") return true;
  return markup.type === "polygon" && markup.measure !== null && markup.points.length >= 3 && !isCloudy(markup);
}

/** Without those that have no length: their handles would cover the vertices. */
function segmentsOf(markup: PolylineMarkup | PolygonMarkup): Segment[] {
  const { points, type } = markup;
  const bulges = bulgesOf(markup);
  const ends = type === "polygon" ? [...points.slice(1), points[0]] : points.slice(1);
  return ends
    .slice(0, MAX_SEGMENTS)
    .map((end, index) => ({ index, start: points[index], end, bulge: bulges?.[index] ?? 0 }))
    .filter(({ start, end }) => pointDistance(start, end) > 0);
}

/** The segments that have a handle while they are straight. */
function bendableSides(markup: PolylineMarkup | PolygonMarkup, segments: readonly Segment[]): ReadonlySet<Segment> {
  if (markup.type === "polyline") return new Set(markup.measure?.kind === "perimeter" ? segments : []);
  if (markup.points.length <= MANY_POINTS) return new Set(segments);
  const length = ({ start, end }: Segment) => pointDistance(start, end);
  return new Set(segments.toSorted((a, b) => length(b) - length(a)).slice(0, LONGEST_SIDES));
}

/** The point at that share of the chord, lifted by the height of the arc. */
function pointOfSegment({ start, end, bulge }: Segment, share: number): Point {
  const [dx, dy] = [end.x - start.x, end.y - start.y];
  return { x: start.x + dx * share + (dy * bulge) / 2, y: start.y + dy * share - (dx * bulge) / 2 };
}

function distanceTo({ start, end, bulge }: Segment, point: Point): number {
  const [drawn] = flattenPath(bulgedPolylinePath([start, end], [bulge]));
  return Math.min(...drawn.slice(1).map((to, index) => distanceToSegment(point, drawn[index], to)));
}

function bulgeHandle({ id }: Annotation, { index }: Segment, position: Point): EditHandle {
  return { annotationId: id, kind: "bulge", index, position, cursor: "move" };
}
