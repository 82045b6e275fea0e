import type { Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import {
  addPoints,
  dotProduct,
  perpendicular,
  pointDistance,
  scalePoint,
  subtractPoints,
  unitVector,
} from "@quorvel/core/geometry/point";
import { inflateRect, rectCorners, rectFromTwoPoints, rectsIntersect } from "@quorvel/core/geometry/rect";

const MIDDLE = 0.5;
const MAX_OBSTACLES = 5000;
const MAX_STEPS = 200;

/** Where a label stands clear along a line, from 0 to 1 and as near to the middle as it can; the middle where it can't. */
export function labelSpotOnLine(
  start: Point,
  end: Point,
  label: Size,
  obstacles: readonly Rect[],
  endMargin: number,
): number {
  const { width, height } = label;
  const length = pointDistance(start, end);
  if (!(length > 0 && width > 0 && height > 0) || ![length, width, height, endMargin].every(Number.isFinite))
    return MIDDLE;
  const nearest = width / 2 + endMargin;
  const middle = length / 2;
  if (nearest > middle) return MIDDLE;

  const along = unitVector(subtractPoints(end, start));
  const reach = inflateRect(rectFromTwoPoints(start, end), width + height);
  const considered = obstacles.slice(0, MAX_OBSTACLES).filter((obstacle) => rectsIntersect(obstacle, reach));
  const isClear = (distance: number) => {
    const box = turnedBox(addPoints(start, scalePoint(along, distance)), along, label);
    return !considered.some((obstacle) => boxOverlapsRect(box, obstacle));
  };
  if (isClear(middle)) return MIDDLE;
  const step = Math.max(length / 400, height / 4);
  for (let steps = 1; steps <= MAX_STEPS && middle - steps * step >= nearest; steps++) {
    for (const distance of [middle - steps * step, middle + steps * step])
      if (isClear(distance)) return distance / length;
  }
  return MIDDLE;
}

/** The corners of a box that lies along a direction. */
function turnedBox(centre: Point, along: Point, { width, height }: Size): readonly Point[] {
  const side = scalePoint(along, width / 2);
  const up = scalePoint(perpendicular(along), height / 2);
  const far = addPoints(side, up);
  const near = subtractPoints(side, up);
  return [addPoints(centre, far), addPoints(centre, near), subtractPoints(centre, far), subtractPoints(centre, near)];
}

/** Whether a turned box, given by its corners in turn, covers a part of a rectangle. Touching is no overlap. */
function boxOverlapsRect(box: readonly Point[], rect: Rect): boolean {
  const corners = rectCorners(rect);
  const [first, second, third] = box;
  const axes = [{ x: 1, y: 0 }, { x: 0, y: 1 }, subtractPoints(second, first), subtractPoints(third, second)];
  return axes.every((axis) => {
    const places = (points: readonly Point[]) => points.map((point) => dotProduct(point, axis));
    const [ofBox, ofRect] = [places(box), places(corners)];
    return Math.max(...ofBox) > Math.min(...ofRect) && Math.max(...ofRect) > Math.min(...ofBox);
  });
}
