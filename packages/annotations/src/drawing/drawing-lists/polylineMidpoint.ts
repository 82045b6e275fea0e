/*
 * Finds the point halfway along a polyline by walking its segments until half the total length is
 * used up.
 */
import { ORIGIN, type Point, pointBetween, pointDistance, polylineLength } from "@quorvel/core/geometry";

export interface PolylineMidpoint {
  readonly point: Point;
  /** The segment that holds it. */
  readonly from: Point;
  readonly to: Point;
}

/** The point halfway along a polyline. */
export function polylineMidpoint(points: readonly Point[]): PolylineMidpoint {
  let rest = polylineLength(points) / 2;
  for (let i = 1; i < points.length; i++) {
    const [from, to] = [points[i - 1], points[i]];
    const length = pointDistance(from, to);
    // The segment is returned too, so that a caller can take a direction from it.
    if (length > 0 && length >= rest) return { point: pointBetween(from, to, rest / length), from, to };
    rest -= length;
  }
  const point = points[0] ?? ORIGIN;
  return { point, from: point, to: { x: point.x + 1, y: point.y } };
}
