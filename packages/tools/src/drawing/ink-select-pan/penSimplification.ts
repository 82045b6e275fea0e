import type { Point } from "@quorvel/core/geometry/geometry";
import { midpoint, pointDistance } from "@quorvel/core/geometry/point";
import { distanceToSegment } from "@quorvel/core/geometry/polygon";

/** The stroke with fewer points. Drawn as ink, it stays within about the tolerance of the one that was drawn. */
export function simplifyStroke(points: readonly Point[], tolerance: number): readonly Point[] {
  if (points.length <= 2) return points;
  const apart = withoutNearPoints(points, tolerance);
  const shaping = withoutStraightRuns(apart, tolerance);
  const kept = new Set([...shaping, ...besideSharpBends(apart, shaping, tolerance)]);
  return apart.filter((_, index) => kept.has(index));
}

function withoutNearPoints(points: readonly Point[], tolerance: number): Point[] {
  const last = points[points.length - 1];
  const kept = [points[0]];
  for (const point of points.slice(1, -1)) {
    if (pointDistance(point, kept[kept.length - 1]) > tolerance) kept.push(point);
  }
  return [...kept, last];
}

/** Places in the stroke, in order: by Douglas and Peucker's method, on a stack of its own, as strokes are long. */
function withoutStraightRuns(points: readonly Point[], tolerance: number): number[] {
  const kept = new Set([0, points.length - 1]);
  const ranges: [first: number, last: number][] = [[0, points.length - 1]];
  for (let range = ranges.pop(); range; range = ranges.pop()) {
    const [first, last] = range;
    const farthest = farthestBetween(points, first, last, tolerance);
    if (farthest === null) continue;
    kept.add(farthest);
    ranges.push([first, farthest], [farthest, last]);
  }
  return [...kept].sort((a, b) => a - b);
}

/**
 * Ink is drawn round each of its points, from the middle before it to the middle after it. Between long straight runs
 * that would make an arc of a corner, and a bracket of a 7, unless the points next to the corner stay as well.
 */
function besideSharpBends(points: readonly Point[], kept: readonly number[], tolerance: number): number[] {
  const last = kept.length - 1;
  return kept.slice(1, -1).flatMap((index, before) => {
    const [bend, previous, next] = [points[index], points[kept[before]], points[kept[before + 2]]];
    const from = before === 0 ? previous : midpoint(previous, bend);
    const to = before + 2 === last ? next : midpoint(bend, next);
    // The curve passes half-way between the bend and the line across it.
    return distanceToSegment(bend, from, to) / 2 > tolerance ? [index - 1, index + 1] : [];
  });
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
