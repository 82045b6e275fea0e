import type { Point } from "./geometry";
import { degToRad, normaliseDegrees, radToDeg } from "./numbers";

export const ORIGIN: Point = Object.freeze({ x: 0, y: 0 });

export function addPoints(a: Point, b: Point): Point {
  return { x: a.x + b.x, y: a.y + b.y };
}

export function subtractPoints(a: Point, b: Point): Point {
  return { x: a.x - b.x, y: a.y - b.y };
}

export function scalePoint(p: Point, factor: number): Point {
  return { x: p.x * factor, y: p.y * factor };
}

export function midpoint(a: Point, b: Point): Point {
  return { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 };
}

/** The point at a share of the way, which is 0 at `from` and 1 at `to`. */
export function pointBetween(from: Point, to: Point, share: number): Point {
  return { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share };
}

export function dotProduct(a: Point, b: Point): number {
  return a.x * b.x + a.y * b.y;
}

export function crossProduct(a: Point, b: Point): number {
  return a.x * b.y - a.y * b.x;
}

export function pointDistance(a: Point, b: Point): number {
  return Math.hypot(a.x - b.x, a.y - b.y);
}

/** The zero vector has no direction and stays as it is. */
export function unitVector(v: Point): Point {
  const length = Math.hypot(v.x, v.y);
  return length === 0 ? { x: 0, y: 0 } : { x: v.x / length, y: v.y / length };
}

/** A quarter turn counter-clockwise. */
export function perpendicular(v: Point): Point {
  return { x: -v.y, y: v.x };
}

export function rotatePoint(p: Point, radians: number, centre: Point = ORIGIN): Point {
  const cos = Math.cos(radians);
  const sin = Math.sin(radians);
  const dx = p.x - centre.x;
  const dy = p.y - centre.y;
  return { x: centre.x + dx * cos - dy * sin, y: centre.y + dx * sin + dy * cos };
}

export function pointsEqual(a: Point, b: Point, tolerance = 1e-9): boolean {
  return Math.abs(a.x - b.x) <= tolerance && Math.abs(a.y - b.y) <= tolerance;
}

/** Turns the line from `start` to `end` onto the nearest multiple of 45 degrees; its length stays. */
export function snapPointToAngle(start: Point, end: Point): Point {
  const length = pointDistance(start, end);
  if (length === 0) return { x: start.x, y: start.y };
  const degrees = normaliseDegrees(radToDeg(Math.atan2(end.y - start.y, end.x - start.x)));
  // An exact half goes to the lower multiple, also when rounding left it a hair above.
  const direction = degToRad(Math.ceil(degrees / 45 - 0.5 - 1e-9) * 45);
  return { x: start.x + length * Math.cos(direction), y: start.y + length * Math.sin(direction) };
}
