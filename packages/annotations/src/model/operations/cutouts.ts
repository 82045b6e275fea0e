import {
  crossProduct,
  dotProduct,
  type Point,
  pointInPolygon,
  polygonArea,
  radToDeg,
  segmentsIntersect,
  subtractPoints,
} from "@quorvel/core/geometry";
import { MAX_CUTOUTS } from "./takeoff";

type Ring = readonly Point[];

export type CutoutFault = "too-few-points" | "self-crossing" | "outside" | "overlaps" | "too-many";

/** Why a ring can't be cut out of an area; null when it can. */
export function checkCutout(ring: Ring, outline: Ring, others: readonly Ring[]): CutoutFault | null {
  if (ring.length < 3) return "too-few-points";
  if (crossesItself(ring)) return "self-crossing";
  if (polygonArea(ring) === 0) return "too-few-points";
  if (!liesInside(ring, outline)) return "outside";
  if (others.some((other) => overlaps(ring, other))) return "overlaps";
  return others.length < MAX_CUTOUTS ? null : "too-many";
}

function crossesItself(ring: Ring): boolean {
  const count = ring.length;
  for (let i = 0; i < count; i++) {
    for (let j = i + 2; j < count; j++) {
      const adjacent = i === 0 && j === count - 1;
      if (!adjacent && segmentsIntersect(ring[i], ring[i + 1], ring[j], ring[(j + 1) % count])) return true;
    }
  }
  return false;
}

function edgesCross(a: Ring, b: Ring): boolean {
  return a.some((start, i) =>
    b.some((other, j) => segmentsIntersect(start, a[(i + 1) % a.length], other, b[(j + 1) % b.length])),
  );
}

function liesInside(ring: Ring, outline: Ring): boolean {
  if (outline.length < 3) return false;
  return ring.every((point) => pointInPolygon(point, outline)) && !edgesCross(ring, outline);
}

function overlaps(a: Ring, b: Ring): boolean {
  if (b.length === 0) return false;
  return edgesCross(a, b) || pointInPolygon(a[0], b) || pointInPolygon(b[0], a);
}

/** Degrees from 0 to 180 between the two arms; null when an arm has no length. */
export function vertexAngle(a: Point, vertex: Point, b: Point): number | null {
  const first = subtractPoints(a, vertex);
  const second = subtractPoints(b, vertex);
  if (Math.hypot(first.x, first.y) === 0 || Math.hypot(second.x, second.y) === 0) return null;
  return radToDeg(Math.atan2(Math.abs(crossProduct(first, second)), dotProduct(first, second)));
}

/** Ramanujan's second approximation. */
export function ellipsePerimeter(width: number, height: number): number {
  const a = Math.abs(width) / 2;
  const b = Math.abs(height) / 2;
  if (a === 0 || b === 0) return 4 * Math.max(a, b);
  const h = ((a - b) / (a + b)) ** 2;
  return Math.PI * (a + b) * (1 + (3 * h) / (10 + Math.sqrt(4 - 3 * h)));
}
