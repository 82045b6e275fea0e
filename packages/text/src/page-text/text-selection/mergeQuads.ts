/*
 * Joins two boxes into one if they have nearly the same slant and stand on the same line with
 * little space between them. The corners of both are measured along two shared directions, which
 * need not be at right angles, so rotated and skewed boxes work too. The extents are then
 * compared, united and turned back into corners.
 */
import type { Point, Quad } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import {
  addPoints,
  crossProduct,
  dotProduct,
  scalePoint,
  subtractPoints,
  unitVector,
} from "@quorvel/core/geometry/point";
import { type EdgeNumber, edgeOf } from "./quadEdges";

const MIN_EDGE = 1e-12;
const MIN_COSINE = Math.cos(degToRad(2));

/** One box around two that stand side by side on a line, at most `tolerance` apart; null for others. */
export function mergeQuads(a: Quad, b: Quad, tolerance: number): Quad | null {
  if (!([0, 1, 2, 3] as const).every((edge) => areParallel(edgeOf(a, edge), edgeOf(b, edge)))) return null;
  const along = sharedDirection(a, b, 0);
  const up = sharedDirection(a, b, 1);
  // The sine of the angle between the two directions; near 0 they can't serve as axes, and the
  // divisions below would blow up.
  const area = crossProduct(along, up);
  if (Math.abs(area) <= MIN_EDGE) return null;

  const extentOf = (quad: Quad) => {
    const offsets = quad.map((corner) => subtractPoints(corner, a[0]));
    // An offset is place * along + height * up. The cross product with one direction cancels that
    // part and leaves the other times the area.
    const places = offsets.map((offset) => crossProduct(offset, up) / area);
    const heights = offsets.map((offset) => crossProduct(along, offset) / area);
    return {
      lo: Math.min(...places),
      hi: Math.max(...places),
      bottom: Math.min(...heights),
      top: Math.max(...heights),
    };
  };
  const first = extentOf(a);
  const second = extentOf(b);
  // Negative when the boxes overlap, which passes as well.
  const gap = Math.max(first.lo - second.hi, second.lo - first.hi);
  const shift = Math.max(Math.abs(first.bottom - second.bottom), Math.abs(first.top - second.top));
  // Sideways the boxes may be a full tolerance apart, but their bottoms and tops just a tenth of
  // it: 6 and 0.6, for example.
  if (gap > tolerance || shift > tolerance / 10) return null;

  const cornerAt = (place: number, height: number): Point =>
    addPoints(a[0], addPoints(scalePoint(along, place), scalePoint(up, height)));
  const lo = Math.min(first.lo, second.lo);
  const hi = Math.max(first.hi, second.hi);
  const bottom = Math.min(first.bottom, second.bottom);
  const top = Math.max(first.top, second.top);
  // The corners keep the order that edgeOf counts by, so the result can be merged again.
  return [cornerAt(lo, bottom), cornerAt(hi, bottom), cornerAt(hi, top), cornerAt(lo, top)];
}

function areParallel(a: Point, b: Point): boolean {
  const lengthA = Math.hypot(a.x, a.y);
  const lengthB = Math.hypot(b.x, b.y);
  // At most 2 degrees apart and pointing the same way; opposite edges give a negative product and
  // fail.
  return lengthA > MIN_EDGE && lengthB > MIN_EDGE && dotProduct(a, b) >= MIN_COSINE * lengthA * lengthB;
}

/** The mean direction of an edge and, turned around, of the one across from it. */
function sharedDirection(a: Quad, b: Quad, edge: 0 | 1): Point {
  const opposite = (edge + 2) as EdgeNumber;
  const there = addPoints(edgeOf(a, edge), edgeOf(b, edge));
  const back = addPoints(edgeOf(a, opposite), edgeOf(b, opposite));
  return unitVector(subtractPoints(there, back));
}
