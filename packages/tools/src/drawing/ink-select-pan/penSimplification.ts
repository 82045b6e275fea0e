import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { distanceToSegment } from "@quorvel/core/geometry/polygon";

/** The stroke with fewer points, none of which lies farther than about the tolerance from the drawn line. */
export function simplifyStroke(points: readonly Point[], tolerance: number): readonly Point[] {
  return points.length > 2 ? withoutStraightRuns(withoutNearPoints(points, tolerance), tolerance) : points;
}

function withoutNearPoints(points: readonly Point[], tolerance: number): Point[] {
  const last = points[points.length - 1];
  const kept = [points[0]];
  for (const point of points.slice(1, -1)) {
    if (pointDistance(point, kept[kept.length - 1]) > tolerance) kept.push(point);
  }
  return [...kept, last];
}

/** Douglas and Peucker's method, on a stack of its own: strokes are long. */
function withoutStraightRuns(points: readonly Point[], tolerance: number): Point[] {
  const kept = new Set([0, points.length - 1]);
  const ranges: [first: number, last: number][] = [[0, points.length - 1]];
  for (let range = ranges.pop(); range; range = ranges.pop()) {
    const [first, last] = range;
    const farthest = farthestBetween(points, first, last, tolerance);
    if (farthest === null) continue;
    kept.add(farthest);
    ranges.push([first, farthest], [farthest, last]);
  }
  return points.filter((_, index) => kept.has(index));
}

/** The point farthest from the line between two others; null when all lie within the tolerance. */
function farthestBetween(points: readonly Point[], first: number, last: number, tolerance: number): number | null {
  let farthest: number | null = null;
  let greatest = tolerance;
  for (let index = first + 1; index < last; index++) {
    const distance = distanceToSegment(points[index], points[first], points[last]);
    if (distance <= greatest) continue;
    greatest = distance;
    farthest = index;
  }
  return farthest;
}
