/*
 * Reads the bulges and rises of a markup's segments, and draws or recomputes curved segments. A
 * bulge is twice the height of an arc over its chord, divided by the chord's length: 0 is
 * straight, 1 a half circle, and a positive one lies on the right of the segment's direction.
 * Entry i belongs to the segment that starts at point i. A list with nothing but zeros counts as
 * none, so callers can take the plain path.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { dotProduct, midpoint, pointDistance, subtractPoints } from "@quorvel/core/geometry/point";
import { circleThroughPoints } from "@quorvel/core/geometry/polygon";
import { arcFromBulge, clampBulge } from "@quorvel/measure/geometry/arcs";
import { convertLength } from "@quorvel/measure/units/units";
import { BULGE_KEY, RISE_KEY } from "../../model/dataKeys";
import type { Annotation } from "../../model/markupRecord";
import { appendArc } from "./arcPaths";
import { CLOSE_OP, lineTo, moveTo, pathFromPoints } from "./path";
import type { PathOp } from "./pathOp";

const MAX_SEGMENT_VALUES = 4096;

/** Null when every segment is straight. */
export function bulgesOf({ data }: Annotation): number[] | null {
  return usefulList(data[BULGE_KEY], clampBulge);
}

/** The rises in the world unit of the markup's scale; null when there are none. */
export function risesOf({ data, measure }: Annotation): number[] | null {
  const unit = measure?.settings.scale?.world.unit;
  // The data holds metres, and without a world unit in the scale there is nothing to convert them
  // to.
  if (!unit) return null;
  return usefulList(data[RISE_KEY], (rise) => (Number.isFinite(rise) ? convertLength(rise as number, "m", unit) : 0));
}

function usefulList(value: unknown, read: (entry: unknown) => number): number[] | null {
  if (!Array.isArray(value)) return null;
  // Entries are mapped and not filtered, so that each keeps the index of its segment.
  const list = value.slice(0, MAX_SEGMENT_VALUES).map(read);
  return list.some((entry) => entry !== 0) ? list : null;
}

export function bulgedPolylinePath(points: readonly Point[], bulges: readonly number[] | null): PathOp[] {
  if (!bulges || points.length === 0) return pathFromPoints(points, false);
  const path = [moveTo(points[0])];
  for (let i = 1; i < points.length; i++) appendSegment(path, points[i - 1], points[i], bulges[i - 1], true);
  return path;
}

export function bulgedPolygonPath(points: readonly Point[], bulges: readonly number[] | null): PathOp[] {
  if (!bulges || points.length === 0) return pathFromPoints(points, true);
  const path = bulgedPolylinePath(points, bulges);
  // The closing segment is drawn here only when it curves; a straight one is left to the close
  // operation, which would otherwise repeat it.
  appendSegment(path, points[points.length - 1], points[0], bulges[points.length - 1], false);
  path.push(CLOSE_OP);
  return path;
}

function appendSegment(path: PathOp[], from: Point, to: Point, bulge: number | undefined, drawStraight: boolean): void {
  const arc = arcFromBulge(from, to, bulge ?? 0);
  if (arc) appendArc(path, arc.centre, arc.radius, arc.startAngle, arc.sweep);
  else if (drawStraight) path.push(lineTo(to));
}

/** The unit normal on the right of the direction from `start` to `end`. */
function rightNormal(start: Point, end: Point): Point {
  // The points must differ, as this length is a divisor. From (0, 0) to (2, 0) the normal is (0,
  // -1).
  const length = pointDistance(start, end);
  return { x: (end.y - start.y) / length, y: (start.x - end.x) / length };
}

/** The bulge of the arc from `start` through the middle point to `end`. */
export function bulgeThroughPoints(start: Point, through: Point, end: Point): number {
  const circle = circleThroughPoints(start, through, end);
  if (!circle) return 0;
  const normal = rightNormal(start, end);
  const middle = midpoint(start, end);
  const beyondChord = (point: Point) => dotProduct(subtractPoints(point, middle), normal);
  // The arc's top lies one radius from the centre, on the side of `through`, which needn't be in
  // the middle. From (0, 0) through (1, -1) to (2, 0), the centre's height 0 plus the radius 1
  // gives height 1 and bulge 2 * 1 / 2 = 1.
  const height = beyondChord(circle.centre) + circle.radius * (beyondChord(through) >= 0 ? 1 : -1);
  return clampBulge((2 * height) / pointDistance(start, end));
}

/** The bulges of the segments after their points went through `map`. */
export function bulgesAfterTransform(
  points: readonly Point[],
  bulges: readonly number[],
  closed: boolean,
  map: (point: Point) => Point,
): number[] {
  const count = Math.min(closed ? points.length : Math.max(0, points.length - 1), MAX_SEGMENT_VALUES);
  return Array.from({ length: count }, (_, i) => {
    const start = points[i];
    const end = points[(i + 1) % points.length];
    const bulge = bulges[i] ?? 0;
    const chord = pointDistance(start, end);
    if (bulge === 0 || chord === 0) return 0;
    const normal = rightNormal(start, end);
    const middle = midpoint(start, end);
    const sagitta = (bulge * chord) / 2;
    const apex = { x: middle.x + normal.x * sagitta, y: middle.y + normal.y * sagitta };
    // An uneven scale would make the arc part of an ellipse; the new bulge is that of the circle
    // through the mapped ends and top.
    return bulgeThroughPoints(map(start), map(apex), map(end));
  });
}
