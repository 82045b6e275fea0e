import { DistinctPoints, IntList } from "./distinctItems";
import { type CollectedGeometry, roundHalfEven, SEGMENT_FLAGS } from "./geometryCollector";
import type { PackedBoxIndex } from "./packedBoxIndex";

/** Crosswise hatching can cross itself more often than memory holds; crossings past this number are left out. */
const MAX_CROSSINGS = 5_000_000;

/** Products below this are whole numbers that doubles hold exactly, and so are their differences. */
const EXACT = 2 ** 52;

/** Parallel columns, sorted by the first segment and then the second. */
export interface Crossings {
  readonly x: Int32Array<ArrayBuffer>;
  readonly y: Int32Array<ArrayBuffer>;
  readonly segA: Int32Array<ArrayBuffer>;
  readonly segB: Int32Array<ArrayBuffer>;
}

/** Where segments cross, each point once. Segments that only meet at a corner or end on another don't cross. */
export function findCrossings(g: CollectedGeometry, segments: PackedBoxIndex, limit = MAX_CROSSINGS): Crossings {
  const points = new DistinctPoints();
  const [segA, segB] = [new IntList(), new IntList()];
  for (let a = 0; a < segments.size && points.size < limit; a++) {
    for (const { b, share } of crossingsOf(g, segments, a)) {
      const x = roundHalfEven(g.segAx[a] + share * (g.segBx[a] - g.segAx[a]));
      const y = roundHalfEven(g.segAy[a] + share * (g.segBy[a] - g.segAy[a]));
      if (points.size === limit || !points.add(x, y)) continue;
      segA.push(a);
      segB.push(b);
    }
  }
  return { x: points.x.toArray(), y: points.y.toArray(), segA: segA.toArray(), segB: segB.toArray() };
}

interface Crossing {
  readonly b: number;
  /** How far along segment a, from 0 to 1. */
  readonly share: number;
}

/** The later segments that segment a crosses, in their order. */
function crossingsOf(g: CollectedGeometry, segments: PackedBoxIndex, a: number): Crossing[] {
  const { segAx, segAy, segBx, segBy } = g;
  const found: Crossing[] = [];
  segments.search(
    Math.min(segAx[a], segBx[a]),
    Math.min(segAy[a], segBy[a]),
    Math.max(segAx[a], segBx[a]),
    Math.max(segAy[a], segBy[a]),
    (b) => {
      const share = b > a ? crossingShare(g, a, b) : null;
      if (share !== null) found.push({ b, share });
    },
  );
  return found.sort((one, other) => one.b - other.b);
}

/** How far along segment a it crosses segment b; null when it doesn't. */
function crossingShare(g: CollectedGeometry, a: number, b: number): number | null {
  const { segAx, segAy, segBx, segBy, segFlags } = g;
  const ux = segBx[a] - segAx[a];
  const uy = segBy[a] - segAy[a];
  const vx = segBx[b] - segAx[b];
  const vy = segBy[b] - segAy[b];
  const whole = crossProduct(ux, uy, vx, vy);
  if (!whole) return null;
  const wx = segAx[b] - segAx[a];
  const wy = segAy[b] - segAy[a];
  const part = crossProduct(wx, wy, vx, vy);
  const placeOnA = placeOf(part, whole, segFlags[a]);
  if (placeOnA === "off") return null;
  const placeOnB = placeOf(crossProduct(wx, wy, ux, uy), whole, segFlags[b]);
  if (placeOnB === "off" || (placeOnA === "end" && placeOnB === "end")) return null;
  return Number(part) / Number(whole);
}

/** Whether `part / whole` lies inside a segment, or on an end where the curve that it belongs to goes on. */
function placeOf(part: number | bigint, whole: number | bigint, flags: number): "inside" | "end" | "off" {
  const [low, high] = whole > 0 ? [0, whole] : [whole, 0];
  if (part > low && part < high) return "inside";
  if (!part) return flags & SEGMENT_FLAGS.startsInsideCurve ? "end" : "off";
  const isAtEnd = part >= low && part <= high;
  return isAtEnd && flags & SEGMENT_FLAGS.endsInsideCurve ? "end" : "off";
}

/** Exact for any whole numbers: those of very large pages are worked out as big integers. */
function crossProduct(ux: number, uy: number, vx: number, vy: number): number | bigint {
  const one = ux * vy;
  const other = uy * vx;
  if (Math.abs(one) < EXACT && Math.abs(other) < EXACT) return one - other;
  return BigInt(ux) * BigInt(vy) - BigInt(uy) * BigInt(vx);
}
