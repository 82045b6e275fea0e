/*
 * Holds the basic operations on paths: building them from points, mapping them, bounding them and
 * flattening their curves. A path is a flat list in which each step starts where the one before
 * ended, so code that needs a curve's start has to carry the current point along. Results are new
 * lists and the given path stays unchanged.
 */
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import type { PathOp } from "./pathOp";

/**
 * One shared object serves as the closing step of many paths, so it must not be altered.
 */
export const CLOSE_OP: PathOp = Object.freeze({ op: "Z" });

const FLATTEN_STEPS = 8;

export function moveTo({ x, y }: Point): PathOp {
  return { op: "M", x, y };
}

export function lineTo({ x, y }: Point): PathOp {
  return { op: "L", x, y };
}

export function pathFromPoints(points: readonly Point[], closed: boolean): PathOp[] {
  // Without points there is nothing to move to, and a lone closing step would have no start.
  if (points.length === 0) return [];
  const path = points.map((point, index) => (index === 0 ? moveTo(point) : lineTo(point)));
  return closed ? [...path, CLOSE_OP] : path;
}

/**
 * Maps control points like end points. The result is the exact image of a curve for affine maps
 * such as moves, turns and scalings; for other maps it is an approximation.
 */
export function mapPath(path: readonly PathOp[], map: (point: Point) => Point): PathOp[] {
  return path.map((step) => {
    if (step.op === "Z") return step;
    const end = map(step);
    if (step.op !== "C") return { ...step, ...end };
    const first = map({ x: step.x1, y: step.y1 });
    const second = map({ x: step.x2, y: step.y2 });
    return { ...step, x1: first.x, y1: first.y, x2: second.x, y2: second.y, ...end };
  });
}

/** The bounds of all end points and control points; null for a path without any. */
export function pathBounds(path: readonly PathOp[]): Rect | null {
  const points: Point[] = [];
  for (const step of path) {
    if (step.op === "Z") continue;
    points.push(step);
    // A curve stays within the hull of its control points, so the bounds are never too small but
    // can be too large: heights 0, 1, 1, 0 give 1, while the curve rises to 0.75.
    if (step.op === "C") points.push({ x: step.x1, y: step.y1 }, { x: step.x2, y: step.y2 });
  }
  return points.length === 0 ? null : rectFromPoints(points);
}

/** The control points of a cubic Bezier curve, its ends included. */
export type Cubic = readonly [Point, Point, Point, Point];

export function cubicAt([a, b, c, d]: Cubic, t: number): Point {
  // The four weights are the Bernstein polynomials and add up to 1; halfway they are 1/8, 3/8, 3/8
  // and 1/8.
  const s = 1 - t;
  const wa = s * s * s;
  const wb = 3 * s * s * t;
  const wc = 3 * s * t * t;
  const wd = t * t * t;
  return { x: wa * a.x + wb * b.x + wc * c.x + wd * d.x, y: wa * a.y + wb * b.y + wc * c.y + wd * d.y };
}

/** One list of points for each subpath, curves cut into `steps` straight pieces. */
export function flattenPath(path: readonly PathOp[], steps = FLATTEN_STEPS): Point[][] {
  const lists: Point[][] = [];
  let list: Point[] = [];
  let current: Point = { x: 0, y: 0 };
  const endList = () => {
    if (list.length > 0) lists.push(list);
    list = [];
  };
  for (const step of path) {
    if (step.op === "Z") {
      const first = list[0];
      // A close with no open list, such as a second one in a row, adds nothing.
      if (!first) continue;
      // Repeats the first point to close the ring, unless the path has already come back to it.
      if (pointDistance(first, list[list.length - 1]) > 0) list.push(first);
      endList();
      // After a close, drawing goes on from the start of the subpath.
      current = first;
      continue;
    }
    const end = { x: step.x, y: step.y };
    if (step.op === "M") {
      endList();
      list.push(end);
    } else {
      // A step that follows a close, or opens the path without a move, needs its starting point
      // added first.
      if (list.length === 0) list.push(current);
      if (step.op === "L") list.push(end);
      else {
        const curve: Cubic = [current, { x: step.x1, y: step.y1 }, { x: step.x2, y: step.y2 }, end];
        // Starts at 1 because the curve's start is already in the list.
        for (let i = 1; i <= steps; i++) list.push(cubicAt(curve, i / steps));
      }
    }
    current = end;
  }
  endList();
  return lists;
}
