/** Paths as straight lines, and what of them lies inside or outside a rectangle. */

import { type Cubic, cubicAt } from "@quorvel/annotations/geometry/paths/path";
import type { Matrix, Point, Rect } from "@quorvel/core/geometry/geometry";
import { invertMatrix } from "@quorvel/core/geometry/matrix";
import { ORIGIN, pointBetween, pointsEqual } from "@quorvel/core/geometry/point";
import { polygonSignedArea } from "@quorvel/core/geometry/polygon";
import type { PathSegment } from "../stream/interpreter";

export interface FlatSubpath {
  readonly points: readonly Point[];
  readonly closed: boolean;
}

/** Positive on the side that is kept, 0 on the border. */
type HalfPlane = (point: Point) => number;

const CURVE_STEPS = 16;
/** Smaller pieces come from rounding alone. */
const MIN_PIECE_AREA = 1e-9;
const MIN_SEGMENT_SHARE = 1e-12;
const MIN_DETERMINANT = 1e-12;

/** Each curve becomes `steps` lines. */
export function flattenSegments(segments: readonly PathSegment[], steps = CURVE_STEPS): FlatSubpath[] {
  const subpaths: FlatSubpath[] = [];
  let points: Point[] = [];
  let current = ORIGIN;
  const finish = (closed: boolean) => {
    if (points.length > 0) subpaths.push({ points, closed });
    points = [];
  };
  for (const segment of segments) {
    if (segment.op === "Z") {
      current = points[0] ?? current;
      finish(true);
      continue;
    }
    if (segment.op === "M") finish(false);
    else if (points.length === 0) points.push(current);
    if (segment.op !== "C") points.push(segment.p);
    else {
      const curve: Cubic = [current, segment.c1, segment.c2, segment.p];
      for (let step = 1; step <= steps; step++) points.push(cubicAt(curve, step / steps));
    }
    current = segment.p;
  }
  finish(false);
  return subpaths;
}

/** The part of a polygon on one side of a line. */
function clipPolygonHalfPlane(polygon: readonly Point[], side: HalfPlane): Point[] {
  const kept: Point[] = [];
  polygon.forEach((to, index) => {
    const from = polygon.at(index - 1)!;
    const [before, after] = [side(from), side(to)];
    if (before >= 0 !== after >= 0) kept.push(pointBetween(from, to, before / (before - after)));
    if (after >= 0) kept.push(to);
  });
  return kept;
}

/** Empty as soon as less than a triangle is left. */
function clipPolygon(polygon: readonly Point[], sides: readonly HalfPlane[]): Point[] {
  let left = [...polygon];
  for (const side of sides) {
    left = clipPolygonHalfPlane(left, side);
    if (left.length < 3) return [];
  }
  return left;
}

export function clipPolygonToRect(polygon: readonly Point[], { x1, y1, x2, y2 }: Rect): Point[] {
  return clipPolygon(polygon, [({ x }) => x - x1, ({ x }) => x2 - x, ({ y }) => y - y1, ({ y }) => y2 - y]);
}

export function polygonRectOverlapArea(polygon: readonly Point[], rect: Rect): number {
  return Math.abs(polygonSignedArea(clipPolygonToRect(polygon, rect)));
}

/** The parts of a polygon outside a rectangle: left of it, right of it, below and above. */
export function polygonMinusRect(polygon: readonly Point[], { x1, y1, x2, y2 }: Rect): Point[][] {
  const columns: HalfPlane[] = [({ x }) => x - x1, ({ x }) => x2 - x];
  const regions: HalfPlane[][] = [
    [({ x }) => x1 - x],
    [({ x }) => x - x2],
    [...columns, ({ y }) => y1 - y],
    [...columns, ({ y }) => y - y2],
  ];
  return regions
    .map((region) => clipPolygon(polygon, region))
    .filter((piece) => Math.abs(polygonSignedArea(piece)) > MIN_PIECE_AREA);
}

/** Between which shares of its length a segment lies inside a rectangle; null when it doesn't. */
export function segmentRangeInRect(from: Point, to: Point, { x1, y1, x2, y2 }: Rect): [number, number] | null {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const sides = [
    [-dx, from.x - x1],
    [dx, x2 - from.x],
    [-dy, from.y - y1],
    [dy, y2 - from.y],
  ];
  let [start, end] = [0, 1];
  for (const [slope, distance] of sides) {
    if (slope === 0 && distance < 0) return null;
    if (slope < 0) start = Math.max(start, distance / slope);
    if (slope > 0) end = Math.min(end, distance / slope);
  }
  return end - start > MIN_SEGMENT_SHARE ? [start, end] : null;
}

/** The parts of an open line outside a rectangle. A ring is given with its first point again at its end. */
export function polylineOutsideRect(line: readonly Point[], rect: Rect): Point[][] {
  const pieces: Point[][] = [];
  let piece: Point[] = [];
  const add = (point: Point) => {
    const last = piece.at(-1);
    if (!last || !pointsEqual(last, point, 0)) piece.push(point);
  };
  const finish = () => {
    if (piece.length >= 2) pieces.push(piece);
    piece = [];
  };
  for (let index = 1; index < line.length; index++) {
    const [from, to] = [line[index - 1], line[index]];
    const inside = segmentRangeInRect(from, to, rect);
    if (!inside) {
      add(from);
      add(to);
      continue;
    }
    const [start, end] = inside;
    if (start > 0) {
      add(from);
      add(pointBetween(from, to, start));
    }
    finish();
    if (end < 1) {
      add(pointBetween(from, to, end));
      add(to);
    }
  }
  finish();
  return pieces;
}

/** Null for a matrix that flattens everything to a line, or nearly so. */
export function invertIfRegular(matrix: Matrix): Matrix | null {
  const determinant = Math.abs(matrix[0] * matrix[3] - matrix[1] * matrix[2]);
  return Number.isFinite(determinant) && determinant >= MIN_DETERMINANT ? invertMatrix(matrix) : null;
}
