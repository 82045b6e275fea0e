import type { Point } from "./geometry";
import { clamp } from "./numbers";
import { addPoints, crossProduct, dotProduct, pointDistance, subtractPoints } from "./point";

/** The ring without a last point that repeats the first. */
export function openRing(ring: readonly Point[]): readonly Point[] {
  const first = ring[0];
  const last = ring.at(-1);
  const repeats = ring.length >= 2 && first !== undefined && first.x === last?.x && first.y === last.y;
  return repeats ? ring.slice(0, -1) : ring;
}

/** Positive when the ring runs counter-clockwise. */
export function polygonSignedArea(ring: readonly Point[]): number {
  const points = openRing(ring);
  if (points.length < 3) return 0;
  let sum = 0;
  let previous = points[points.length - 1];
  for (const point of points) {
    sum += crossProduct(previous, point);
    previous = point;
  }
  return sum / 2;
}

export function polygonArea(ring: readonly Point[]): number {
  return Math.abs(polygonSignedArea(ring));
}

/** The length of an open path. */
export function polylineLength(points: readonly Point[]): number {
  let length = 0;
  for (let i = 1; i < points.length; i++) length += pointDistance(points[i - 1], points[i]);
  return length;
}

export function polygonPerimeter(ring: readonly Point[]): number {
  const points = openRing(ring);
  if (points.length < 2) return 0;
  return polylineLength(points) + pointDistance(points[points.length - 1], points[0]);
}

/** The centroid of the area; a ring without area has the mean of its points. */
export function polygonCentroid(ring: readonly Point[]): Point {
  const points = openRing(ring);
  if (points.length === 0) throw new RangeError("polygonCentroid: empty point list");
  const area = polygonSignedArea(points);
  let x = 0;
  let y = 0;
  if (area === 0) {
    for (const point of points) {
      x += point.x;
      y += point.y;
    }
    return { x: x / points.length, y: y / points.length };
  }
  let previous = points[points.length - 1];
  for (const point of points) {
    const cross = crossProduct(previous, point);
    x += (previous.x + point.x) * cross;
    y += (previous.y + point.y) * cross;
    previous = point;
  }
  return { x: x / (6 * area), y: y / (6 * area) };
}

/** Even-odd rule; a point on the boundary counts as inside. */
export function pointInPolygon(p: Point, ring: readonly Point[], tolerance = 1e-9): boolean {
  const points = openRing(ring);
  if (points.length < 3) return false;
  const [below, above] = [p.y - tolerance, p.y + tolerance];
  let inside = false;
  let previous = points[points.length - 1];
  for (const point of points) {
    const from = previous;
    previous = point;
    // Most edges of a long ring lie wholly above or below the point.
    if ((from.y > above && point.y > above) || (from.y < below && point.y < below)) continue;
    if (distanceToSegment(p, from, point) <= tolerance) return true;
    if (point.y > p.y !== from.y > p.y) {
      const crossing = ((from.x - point.x) * (p.y - point.y)) / (from.y - point.y) + point.x;
      if (p.x < crossing) inside = !inside;
    }
  }
  return inside;
}

export function nearestOnSegment(p: Point, a: Point, b: Point): Point {
  const along = subtractPoints(b, a);
  const squaredLength = dotProduct(along, along);
  if (squaredLength === 0) return a;
  const t = clamp(dotProduct(subtractPoints(p, a), along) / squaredLength, 0, 1);
  return { x: a.x + t * along.x, y: a.y + t * along.y };
}

export function distanceToSegment(p: Point, a: Point, b: Point): number {
  return pointDistance(p, nearestOnSegment(p, a, b));
}

/** True when the segments ab and cd cross, touch or overlap. */
export function segmentsIntersect(a: Point, b: Point, c: Point, d: Point): boolean {
  const cSide = turn(a, b, c);
  const dSide = turn(a, b, d);
  const aSide = turn(c, d, a);
  const bSide = turn(c, d, b);
  if (cSide !== dSide && aSide !== bSide) return true;
  return (
    (cSide === 0 && withinBox(c, a, b)) ||
    (dSide === 0 && withinBox(d, a, b)) ||
    (aSide === 0 && withinBox(a, c, d)) ||
    (bSide === 0 && withinBox(b, c, d))
  );
}

function turn(p: Point, q: Point, r: Point): number {
  return Math.sign(crossProduct(subtractPoints(q, p), subtractPoints(r, p)));
}

function withinBox(p: Point, a: Point, b: Point): boolean {
  return (
    p.x >= Math.min(a.x, b.x) && p.x <= Math.max(a.x, b.x) && p.y >= Math.min(a.y, b.y) && p.y <= Math.max(a.y, b.y)
  );
}

export interface Circle {
  readonly centre: Point;
  readonly radius: number;
}

/** Null when the three points lie on one line, or so near to one that only rounding keeps them off it. */
export function circleThroughPoints(a: Point, b: Point, c: Point): Circle | null {
  // Measured from `a`, so that a small circle far from the origin keeps its figures.
  const toB = subtractPoints(b, a);
  const toC = subtractPoints(c, a);
  const d = 2 * crossProduct(toB, toC);
  const longest = Math.max(pointDistance(a, b), pointDistance(b, c), pointDistance(a, c));
  if (!(Math.abs(d) > Math.max(1e-12, 2e-10 * longest ** 2))) return null;
  const bb = dotProduct(toB, toB);
  const cc = dotProduct(toC, toC);
  const toCentre = { x: (bb * toC.y - cc * toB.y) / d, y: (cc * toB.x - bb * toC.x) / d };
  return { centre: addPoints(a, toCentre), radius: Math.hypot(toCentre.x, toCentre.y) };
}
