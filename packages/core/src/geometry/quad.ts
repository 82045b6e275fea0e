import type { Point, Quad, Rect } from "./geometry";
import { crossProduct, subtractPoints } from "./point";
import { segmentsIntersect } from "./polygon";
import { rectCorners, rectFromPoints } from "./rect";

export function quadFromRect(r: Rect): Quad {
  return rectCorners(r);
}

export function rectFromQuad(q: Quad): Rect {
  return rectFromPoints(q);
}

export function quadCentre(q: Quad): Point {
  return { x: (q[0].x + q[1].x + q[2].x + q[3].x) / 4, y: (q[0].y + q[1].y + q[2].y + q[3].y) / 4 };
}

/** For convex quads; one without area is never hit. */
export function pointInQuad(q: Quad, p: Point, tolerance = 1e-9): boolean {
  let side = 0;
  for (let i = 0; i < 4; i++) {
    const start = q[i];
    const cross = crossProduct(subtractPoints(q[(i + 1) % 4], start), subtractPoints(p, start));
    if (Math.abs(cross) <= tolerance) continue;
    if (side !== 0 && Math.sign(cross) !== side) return false;
    side = Math.sign(cross);
  }
  return side !== 0;
}

/** PDF's eight numbers in the order that viewers use: top left, top right, bottom left, bottom right. */
export function quadToQuadPoints(q: Quad): number[] {
  return [q[3], q[2], q[0], q[1]].flatMap(({ x, y }) => [x, y]);
}

/** Files hold quads in the viewers' order or in ring order; either gives a quad in ring order. */
function quadFromQuadPoints(numbers: ArrayLike<number>, offset = 0): Quad {
  if (numbers.length < offset + 8) throw new RangeError(`quadFromQuadPoints: need 8 numbers at offset ${offset}`);
  const pointAt = (index: number): Point => ({
    x: numbers[offset + index * 2],
    y: numbers[offset + index * 2 + 1],
  });
  const p0 = pointAt(0);
  const p1 = pointAt(1);
  const p2 = pointAt(2);
  const p3 = pointAt(3);
  return segmentsIntersect(p0, p3, p1, p2) ? [p2, p3, p1, p0] : [p0, p1, p2, p3];
}

export function quadsFromQuadPoints(numbers: ArrayLike<number>): Quad[] {
  if (numbers.length % 8 !== 0) {
    throw new RangeError(`quadsFromQuadPoints: length ${numbers.length} is not a multiple of 8`);
  }
  return Array.from({ length: numbers.length / 8 }, (_, index) => quadFromQuadPoints(numbers, index * 8));
}

export function quadsToQuadPoints(quads: readonly Quad[]): number[] {
  return quads.flatMap(quadToQuadPoints);
}
