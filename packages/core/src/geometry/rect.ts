import type { Matrix, Point, Rect, Size } from "./geometry";
import { transformPoint } from "./matrix";
import { clamp } from "./numbers";

export function rectFromCoords(x1: number, y1: number, x2: number, y2: number): Rect {
  return { x1: Math.min(x1, x2), y1: Math.min(y1, y2), x2: Math.max(x1, x2), y2: Math.max(y1, y2) };
}

export function rectFromTwoPoints(a: Point, b: Point): Rect {
  return rectFromCoords(a.x, a.y, b.x, b.y);
}

export function rectFromPoints(points: Iterable<Point>): Rect {
  let x1 = Number.POSITIVE_INFINITY;
  let y1 = Number.POSITIVE_INFINITY;
  let x2 = Number.NEGATIVE_INFINITY;
  let y2 = Number.NEGATIVE_INFINITY;
  let empty = true;
  for (const { x, y } of points) {
    empty = false;
    x1 = Math.min(x1, x);
    y1 = Math.min(y1, y);
    x2 = Math.max(x2, x);
    y2 = Math.max(y2, y);
  }
  if (empty) throw new RangeError("rectFromPoints: empty point list");
  return { x1, y1, x2, y2 };
}

/** Reads a PDF rectangle array; numbers after the fourth are ignored. */
export function rectFromArray(numbers: ArrayLike<number>): Rect {
  if (numbers.length < 4) throw new RangeError(`rectFromArray: need 4 numbers, got ${numbers.length}`);
  return rectFromCoords(numbers[0], numbers[1], numbers[2], numbers[3]);
}

export function rectWidth(r: Rect): number {
  return r.x2 - r.x1;
}

export function rectHeight(r: Rect): number {
  return r.y2 - r.y1;
}

export function rectArea(r: Rect): number {
  return rectWidth(r) * rectHeight(r);
}

export function rectCentre(r: Rect): Point {
  return { x: (r.x1 + r.x2) / 2, y: (r.y1 + r.y2) / 2 };
}

/** Bottom left, bottom right, top right, top left. */
export function rectCorners(r: Rect): readonly [Point, Point, Point, Point] {
  return [
    { x: r.x1, y: r.y1 },
    { x: r.x2, y: r.y1 },
    { x: r.x2, y: r.y2 },
    { x: r.x1, y: r.y2 },
  ];
}

export function rectUnion(a: Rect, b: Rect): Rect {
  return {
    x1: Math.min(a.x1, b.x1),
    y1: Math.min(a.y1, b.y1),
    x2: Math.max(a.x2, b.x2),
    y2: Math.max(a.y2, b.y2),
  };
}

export function rectUnionAll(rects: readonly Rect[]): Rect {
  if (rects.length === 0) throw new RangeError("rectUnionAll: empty list");
  return rects.reduce(rectUnion);
}

/** The overlap, or null when the rectangles are apart; rectangles that only touch share one without width or height. */
export function rectIntersection(a: Rect, b: Rect): Rect | null {
  const x1 = Math.max(a.x1, b.x1);
  const y1 = Math.max(a.y1, b.y1);
  const x2 = Math.min(a.x2, b.x2);
  const y2 = Math.min(a.y2, b.y2);
  return x1 > x2 || y1 > y2 ? null : { x1, y1, x2, y2 };
}

/** As `rectIntersection`, but null also for rectangles that only touch. */
export function rectOverlap(a: Rect, b: Rect): Rect | null {
  const shared = rectIntersection(a, b);
  return shared && rectWidth(shared) > 0 && rectHeight(shared) > 0 ? shared : null;
}

/** 0 for rectangles that are apart. */
export function rectOverlapArea(a: Rect, b: Rect): number {
  const shared = rectIntersection(a, b);
  return shared ? rectArea(shared) : 0;
}

/** False for rectangles that only touch. */
export function rectsOverlap(a: Rect, b: Rect): boolean {
  return a.x1 < b.x2 && b.x1 < a.x2 && a.y1 < b.y2 && b.y1 < a.y2;
}

/** True also when the rectangles only touch. */
export function rectsIntersect(a: Rect, b: Rect): boolean {
  return a.x1 <= b.x2 && b.x1 <= a.x2 && a.y1 <= b.y2 && b.y1 <= a.y2;
}

export function rectContainsPoint(r: Rect, p: Point, margin = 0): boolean {
  return p.x >= r.x1 - margin && p.x <= r.x2 + margin && p.y >= r.y1 - margin && p.y <= r.y2 + margin;
}

export function rectContainsRect(outer: Rect, inner: Rect): boolean {
  return inner.x1 >= outer.x1 && inner.x2 <= outer.x2 && inner.y1 >= outer.y1 && inner.y2 <= outer.y2;
}

export function rectsEqual(a: Rect, b: Rect, tolerance = 1e-9): boolean {
  return (["x1", "y1", "x2", "y2"] as const).every((edge) => Math.abs(a[edge] - b[edge]) <= tolerance);
}

export function moveRect(r: Rect, dx: number, dy: number): Rect {
  return { x1: r.x1 + dx, y1: r.y1 + dy, x2: r.x2 + dx, y2: r.y2 + dy };
}

/** Moves each side outwards; an axis that a negative amount would invert collapses to its centre. */
export function inflateRect(r: Rect, dx: number, dy = dx): Rect {
  const [x1, x2] = inflateSpan(r.x1, r.x2, dx);
  const [y1, y2] = inflateSpan(r.y1, r.y2, dy);
  return { x1, y1, x2, y2 };
}

function inflateSpan(low: number, high: number, amount: number): [number, number] {
  if (low - amount <= high + amount) return [low - amount, high + amount];
  const centre = (low + high) / 2;
  return [centre, centre];
}

export function transformRect(m: Matrix, r: Rect): Rect {
  return rectFromPoints(rectCorners(r).map((corner) => transformPoint(m, corner)));
}

/** The largest rectangle with the proportions of `size` in the middle of a box, whose sides count as 1 at the least. */
export function fitIntoRect(box: Rect, { width, height }: Size): Rect {
  const scale = Math.min(Math.max(rectWidth(box), 1) / width, Math.max(rectHeight(box), 1) / height);
  const { x, y } = rectCentre(box);
  const [halfWidth, halfHeight] = [(width * scale) / 2, (height * scale) / 2];
  return { x1: x - halfWidth, y1: y - halfHeight, x2: x + halfWidth, y2: y + halfHeight };
}

/** Moves `r` into `bounds` without resizing it; one that is too large ends aligned on one edge. */
export function keepRectInside(r: Rect, bounds: Rect): Rect {
  const dx = shiftInside(r.x1, r.x2, bounds.x1, bounds.x2);
  const dy = shiftInside(r.y1, r.y2, bounds.y1, bounds.y2);
  return moveRect(r, dx, dy);
}

function shiftInside(low: number, high: number, min: number, max: number): number {
  if (low < min) return min - low;
  return high > max ? max - high : 0;
}

export function clampPointToRect(p: Point, r: Rect): Point {
  return { x: clamp(p.x, r.x1, r.x2), y: clamp(p.y, r.y1, r.y2) };
}
