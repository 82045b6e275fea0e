import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { clampPointToRect, rectCentre, rectContainsPoint } from "@quorvel/core/geometry/rect";

/** Smaller parts of a direction come from rounding. */
const TINY = 1e-12;

/** What came from another sheet may lie outside by a rounding error. */
const ON_EDGE = 1e-6;

/** The end of a line of this length and direction, shortened where it would leave the rectangle. */
export function rayPointInRect(from: Point, length: number, degrees: number, rect: Rect): Point {
  if (!rectContainsPoint(rect, from, ON_EDGE)) return from;
  const start = clampPointToRect(from, rect);
  const radians = degToRad(degrees);
  const [dx, dy] = [Math.cos(radians), Math.sin(radians)].map((part) => (Math.abs(part) < TINY ? 0 : part));
  const reach = (from: number, part: number, min: number, max: number) =>
    part === 0 ? Number.POSITIVE_INFINITY : ((part > 0 ? max : min) - from) / part;
  const inside = Math.min(length, reach(start.x, dx, rect.x1, rect.x2), reach(start.y, dy, rect.y1, rect.y2));
  return { x: start.x + dx * inside, y: start.y + dy * inside };
}

/** A square about the rectangle's centre, as large as asked for or as the bounds allow. */
export function squareInBounds(rect: Rect, halfSide: number, bounds: Rect): Rect {
  const { x, y } = rectCentre(rect);
  const half = Math.max(0, Math.min(halfSide, x - bounds.x1, bounds.x2 - x, y - bounds.y1, bounds.y2 - y));
  return { x1: x - half, y1: y - half, x2: x + half, y2: y + half };
}
