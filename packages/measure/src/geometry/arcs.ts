import type { Point } from "@quorvel/core/geometry/geometry";
import { clamp, normaliseRadians } from "@quorvel/core/geometry/numbers";
import { midpoint, perpendicular, pointDistance, subtractPoints } from "@quorvel/core/geometry/point";
import { circleThroughPoints, polygonSignedArea } from "@quorvel/core/geometry/polygon";

export interface Arc {
  readonly centre: Point;
  readonly radius: number;
  /** Radians, of the start point seen from the centre. */
  readonly startAngle: number;
  /** Radians, positive counter-clockwise. */
  readonly sweep: number;
  readonly length: number;
}

const MAX_BULGE = 100;
/** A flatter arc is straight in every figure, and its centre lies too far away to compute with. */
const MIN_BULGE = 1e-9;

/** A bulge is the tangent of a quarter of the sweep: 0 is a straight segment, 1 a half circle counter-clockwise. */
export function clampBulge(bulge: unknown): number {
  return typeof bulge === "number" && Number.isFinite(bulge) ? clamp(bulge, -MAX_BULGE, MAX_BULGE) : 0;
}

/** Null for a straight segment. */
export function arcFromBulge(a: Point, b: Point, bulge: unknown): Arc | null {
  const bend = clampBulge(bulge);
  const chord = pointDistance(a, b);
  if (Math.abs(bend) < MIN_BULGE || !(chord > 0)) return null;
  const sweep = 4 * Math.atan(bend);
  const middle = midpoint(a, b);
  const left = perpendicular(subtractPoints(b, a));
  // The centre's distance from the chord, in chords: negative when it lies to the right.
  const offset = 0.5 / Math.tan(sweep / 2);
  const centre = { x: middle.x + left.x * offset, y: middle.y + left.y * offset };
  return arcOf(centre, chord / (2 * Math.sin(Math.abs(sweep) / 2)), a, sweep);
}

/** Null when the points coincide or lie on one line. */
export function arcThroughPoints(start: Point, through: Point, end: Point): Arc | null {
  const circle = circleThroughPoints(start, through, end);
  if (!circle) return null;
  const startAngle = angleFrom(circle.centre, start);
  const toEnd = normaliseRadians(angleFrom(circle.centre, end) - startAngle);
  const toThrough = normaliseRadians(angleFrom(circle.centre, through) - startAngle);
  return arcOf(circle.centre, circle.radius, start, toThrough < toEnd ? toEnd : toEnd - 2 * Math.PI);
}

function arcOf(centre: Point, radius: number, start: Point, sweep: number): Arc {
  return { centre, radius, startAngle: angleFrom(centre, start), sweep, length: radius * Math.abs(sweep) };
}

function angleFrom(centre: Point, point: Point): number {
  return Math.atan2(point.y - centre.y, point.x - centre.x);
}

/** The length of each segment of an open run, along its arc where it has a bulge. */
export function segmentLengths(points: readonly Point[], bulges: readonly number[] = []): number[] {
  return points
    .slice(1)
    .map((end, i) => arcFromBulge(points[i], end, bulges[i])?.length ?? pointDistance(points[i], end));
}

export function bulgedRunLength(points: readonly Point[], bulges?: readonly number[]): number {
  return segmentLengths(points, bulges).reduce((sum, length) => sum + length, 0);
}

/** The area of a ring whose edges may be arcs; the bulge of the closing edge comes last. */
export function bulgedPolygonArea(points: readonly Point[], bulges: readonly number[] = []): number {
  const arcs = points.map((point, i) => arcFromBulge(point, points[(i + 1) % points.length], bulges[i]));
  const bulged = arcs.reduce((sum, arc) => sum + (arc ? signedSegmentArea(arc) : 0), 0);
  // Arcs may outweigh the straight ring between their ends, and run the other way.
  return Math.abs(polygonSignedArea(points) + bulged);
}

/** Between the arc and its chord; positive when the arc turns counter-clockwise. */
function signedSegmentArea({ radius, sweep }: Arc): number {
  return (radius ** 2 * (sweep - Math.sin(sweep))) / 2;
}
