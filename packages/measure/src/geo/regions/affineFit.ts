/*
 * Fits the affine map that brings points closest to their targets. Both lists are centred on their
 * means, which leaves a two by two system for the linear part. Entries beyond the shorter list are
 * ignored.
 */
import type { Matrix, Point } from "@quorvel/core/geometry/geometry";

/** The least-squares map from points to targets; null for fewer than three points or points on one line. */
export function fitAffine(points: readonly Point[], targets: readonly Point[]): Matrix | null {
  const count = Math.min(points.length, targets.length);
  if (count < 3) return null;
  const from = meanOf(points, count);
  const to = meanOf(targets, count);
  let [xx, xy, yy] = [0, 0, 0];
  let [xToX, yToX, xToY, yToY] = [0, 0, 0, 0];
  for (let i = 0; i < count; i++) {
    const x = points[i].x - from.x;
    const y = points[i].y - from.y;
    const targetX = targets[i].x - to.x;
    const targetY = targets[i].y - to.y;
    xx += x * x;
    xy += x * y;
    yy += y * y;
    xToX += x * targetX;
    yToX += y * targetX;
    xToY += x * targetY;
    yToY += y * targetY;
  }
  const determinant = xx * yy - xy * xy;
  // Both sides grow with the fourth power of the size, so the limit suits fractions and metres
  // alike. For (0,0), (1,1), (2,2) the determinant is 2 * 2 - 2 * 2 = 0.
  if (!(determinant > 1e-12 * (xx + yy) ** 2)) return null;
  const a = (xToX * yy - yToX * xy) / determinant;
  const b = (xToY * yy - yToY * xy) / determinant;
  const c = (yToX * xx - xToX * xy) / determinant;
  const d = (yToY * xx - xToY * xy) / determinant;
  // The offsets make the mean of the points land exactly on the mean of the targets.
  const fit: Matrix = [a, b, c, d, to.x - a * from.x - c * from.y, to.y - b * from.x - d * from.y];
  return fit.every(Number.isFinite) ? fit : null;
}

function meanOf(points: readonly Point[], count: number): Point {
  let [x, y] = [0, 0];
  for (let i = 0; i < count; i++) {
    x += points[i].x;
    y += points[i].y;
  }
  return { x: x / count, y: y / count };
}
