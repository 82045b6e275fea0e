/*
 * Searches outwards from the middle of a line for the first spot where a label, turned to the
 * line's angle, meets no obstacle. All lengths must share one unit, while the result is a share of
 * the line. A result of 0.5 can mean a clear middle or that nothing was found.
 */
import { labelBoxAt, labelBoxMeetsRect } from "@quorvel/annotations/measuring/labels/placement/labelBoxes";
import type { Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { radToDeg } from "@quorvel/core/geometry/numbers";
import { pointBetween, pointDistance } from "@quorvel/core/geometry/point";
import { inflateRect, rectFromTwoPoints, rectsIntersect } from "@quorvel/core/geometry/rect";

const MIDDLE = 0.5;
const MAX_OBSTACLES = 5000;
const MAX_STEPS = 200;
/** In page units: a label may touch an obstacle. */
const TOUCHING = 1e-6;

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
  // Written as a negation so that NaN is turned away too.
  if (!(length > 0 && width > 0 && height > 0) || ![length, width, height, endMargin].every(Number.isFinite))
    return MIDDLE;
  const nearest = width / 2 + endMargin;
  const middle = length / 2;
  if (nearest > middle) return MIDDLE;

  const angle = radToDeg(Math.atan2(end.y - start.y, end.x - start.x));
  // A turned label reaches less than its width plus height from its centre, so obstacles beyond
  // that can't matter.
  const reach = inflateRect(rectFromTwoPoints(start, end), width + height);
  const considered = obstacles
    .slice(0, MAX_OBSTACLES)
    .filter((obstacle) => rectsIntersect(obstacle, reach))
    .map((obstacle) => inflateRect(obstacle, -TOUCHING));
  const isClear = (distance: number) => {
    const box = labelBoxAt(pointBetween(start, end, distance / length), label, angle);
    return !considered.some((obstacle) => labelBoxMeetsRect(box, obstacle));
  };
  if (isClear(middle)) return MIDDLE;
  // At least a 400th of the length, so MAX_STEPS always suffices to get from the middle to an end.
  const step = Math.max(length / 400, height / 4);
  for (let steps = 1; steps <= MAX_STEPS && middle - steps * step >= nearest; steps++) {
    // The side towards the start is tried first and wins a tie.
    for (const distance of [middle - steps * step, middle + steps * step])
      if (isClear(distance)) return distance / length;
  }
  return MIDDLE;
}
