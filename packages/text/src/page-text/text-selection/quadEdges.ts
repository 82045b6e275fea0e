import type { Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import { crossProduct, dotProduct, perpendicular, pointDistance, subtractPoints } from "@quorvel/core/geometry/point";
import { distanceToSegment } from "@quorvel/core/geometry/polygon";
import { pointInQuad, rectFromQuad } from "@quorvel/core/geometry/quad";
import { inflateRect, rectContainsPoint, rectCorners } from "@quorvel/core/geometry/rect";

/** From one corner of a box to the next: 0 is its bottom, 1 its end, 2 its top, 3 its start. */
export type EdgeNumber = 0 | 1 | 2 | 3;

const MIN_LENGTH = 1e-12;
const SLACK = 1e-9;

export function edgeOf(quad: Quad, edge: EdgeNumber): Point {
  return subtractPoints(quad[(edge + 1) % 4], quad[edge]);
}

export function widthOf(quad: Quad): number {
  return pointDistance(quad[0], quad[1]);
}

export function heightOf(quad: Quad): number {
  return pointDistance(quad[0], quad[3]);
}

/** A box without area, such as that of a character without width. */
export function isFlat(quad: Quad): boolean {
  const bottom = edgeOf(quad, 0);
  const end = edgeOf(quad, 1);
  const start = edgeOf(quad, 3);
  return [crossProduct(bottom, end), crossProduct(end, start), crossProduct(bottom, start)].every(
    (area) => Math.abs(area) < MIN_LENGTH,
  );
}

/** 0 inside the box. */
export function distanceToQuad(quad: Quad, point: Point): number {
  if (pointInQuad(quad, point)) return 0;
  return Math.min(...quad.map((corner, index) => distanceToSegment(point, corner, quad[(index + 1) % 4])));
}

/** Whether the point lies at most so far from the box. Most boxes of a busy sheet are ruled out without measuring. */
export function isWithinReach(quad: Quad, point: Point, reach: number): boolean {
  return rectContainsPoint(inflateRect(rectFromQuad(quad), reach), point) && distanceToQuad(quad, point) <= reach;
}

/** True also when they only touch. */
export function quadMeetsRect(quad: Quad, rect: Rect): boolean {
  const corners = rectCorners(rect);
  const normals = quad.map((_, edge) => perpendicular(edgeOf(quad, edge as EdgeNumber)));
  return [{ x: 1, y: 0 }, { x: 0, y: 1 }, ...normals].every((axis) => {
    const length = Math.hypot(axis.x, axis.y);
    if (length === 0) return true;
    const [low, high] = spanAlong(quad, axis);
    const [rectLow, rectHigh] = spanAlong(corners, axis);
    return low <= rectHigh + SLACK * length && rectLow <= high + SLACK * length;
  });
}

function spanAlong(points: readonly Point[], axis: Point): [low: number, high: number] {
  const places = points.map((point) => dotProduct(point, axis));
  return [Math.min(...places), Math.max(...places)];
}
