import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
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
      const { x, y } = pointOn(g, a, share);
      if (points.size === limit || !points.add(x, y)) continue;
      segA.push(a);
      segB.push(b);
    }
  }
  return { x: points.x.toArray(), y: points.y.toArray(), segA: segA.toArray(), segB: segB.toArray() };
}

/** Nearer segments are looked at first; where so many lie nearer than any crossing, nobody aims at one. */
const MAX_NEAR = 1500;
/** Crossings are rounded to whole hundredths. */
const ROUNDING = 1;

export interface NearestCrossing extends Point {
  readonly dist2: number;
  readonly segA: number;
  readonly segB: number;
}

/**
 * The crossing nearest to a point among those closer than the limit (a squared distance, and no infinite one), worked out
 * from the segments near the point. Of equally near ones that of the first segments wins.
 */
export function nearestCrossing(
  g: CollectedGeometry,
  segments: PackedBoxIndex,
  query: Point,
  limit: number,
): NearestCrossing | null {
  const near = segmentsNear(g, segments, query, Math.sqrt(limit) + ROUNDING);
  let best: NearestCrossing | null = null;
  let reach = Math.sqrt(limit) + ROUNDING;
  for (let i = 1; i < near.length && near[i].distance <= reach; i++) {
    for (let j = 0; j < i; j++) {
      const [a, b] = near[i].id < near[j].id ? [near[i].id, near[j].id] : [near[j].id, near[i].id];
      const share = boxesMeet(g, a, b) ? crossingShare(g, a, b) : null;
      if (share === null) continue;
      const { x, y } = pointOn(g, a, share);
      const dist2 = (x - query.x) ** 2 + (y - query.y) ** 2;
      if (dist2 >= limit || (best && !isBefore({ dist2, a, b }, best))) continue;
      best = { x, y, dist2, segA: a, segB: b };
      reach = Math.sqrt(dist2) + ROUNDING;
    }
  }
  return best;
}

function isBefore(one: { readonly dist2: number; readonly a: number; readonly b: number }, best: NearestCrossing) {
  return (one.dist2 - best.dist2 || one.a - best.segA || one.b - best.segB) < 0;
}

/** How far a corner can lie off its lines: all are rounded to whole hundredths. */
const TOUCHING = 1.5;
/** The sine of the least angle between lines that count as meeting. */
const LEAST_SINE = 0.05;

/**
 * Where other lines meet the line that a point lies on, nearest to the point and no farther away than `reach`; null when
 * lines meet at the point itself.
 */
export function meetingBeside(
  g: CollectedGeometry,
  segments: PackedBoxIndex,
  point: Point,
  reach: number,
): Point | null {
  const near = segmentsNear(g, segments, point, reach);
  const own = near.filter(({ distance }) => distance <= TOUCHING);
  let nearest: Point | null = null;
  let least = Number.POSITIVE_INFINITY;
  for (const { id } of own) {
    for (const other of near) {
      const met = meetingOf(g, id, other.id);
      if (!met) continue;
      const distance = pointDistance(met, point);
      if (distance <= TOUCHING) return null;
      if (distance < least) [nearest, least] = [met, distance];
    }
  }
  return least <= reach ? nearest : null;
}

/** Where two segments cross, share a corner, or one ends on the other. */
function meetingOf(g: CollectedGeometry, a: number, b: number): Point | null {
  const { segAx, segAy, segBx, segBy, segShape, segFlags } = g;
  // The pieces of a curve only stand for it.
  if (segShape[a] === segShape[b] && segFlags[a] & segFlags[b] & SEGMENT_FLAGS.chord) return null;
  const [ux, uy] = [segBx[a] - segAx[a], segBy[a] - segAy[a]];
  const [vx, vy] = [segBx[b] - segAx[b], segBy[b] - segAy[b]];
  const whole = ux * vy - uy * vx;
  if (Math.abs(whole) <= LEAST_SINE * Math.hypot(ux, uy) * Math.hypot(vx, vy)) return null;
  const share = ((segAx[b] - segAx[a]) * vy - (segAy[b] - segAy[a]) * vx) / whole;
  const at = pointOn(g, a, share);
  return [a, b].every((id) => distanceTo(g, id, at.x, at.y) <= TOUCHING) ? at : null;
}

/** Those within a distance, the nearest first. */
function segmentsNear(g: CollectedGeometry, segments: PackedBoxIndex, { x, y }: Point, reach: number) {
  const near: { readonly id: number; readonly distance: number }[] = [];
  segments.search(x - reach, y - reach, x + reach, y + reach, (id) => {
    const distance = distanceTo(g, id, x, y);
    if (distance <= reach) near.push({ id, distance });
  });
  return near.sort((a, b) => a.distance - b.distance || a.id - b.id).slice(0, MAX_NEAR);
}

function distanceTo({ segAx, segAy, segBx, segBy }: CollectedGeometry, id: number, x: number, y: number): number {
  const [dx, dy] = [segBx[id] - segAx[id], segBy[id] - segAy[id]];
  const [px, py] = [x - segAx[id], y - segAy[id]];
  const share = Math.min(1, Math.max(0, (px * dx + py * dy) / (dx * dx + dy * dy)));
  return Math.hypot(px - share * dx, py - share * dy);
}

function boxesMeet({ segAx, segAy, segBx, segBy }: CollectedGeometry, a: number, b: number): boolean {
  return (
    Math.max(segAx[a], segBx[a]) >= Math.min(segAx[b], segBx[b]) &&
    Math.max(segAx[b], segBx[b]) >= Math.min(segAx[a], segBx[a]) &&
    Math.max(segAy[a], segBy[a]) >= Math.min(segAy[b], segBy[b]) &&
    Math.max(segAy[b], segBy[b]) >= Math.min(segAy[a], segBy[a])
  );
}

function pointOn({ segAx, segAy, segBx, segBy }: CollectedGeometry, id: number, share: number): Point {
  return {
    x: roundHalfEven(segAx[id] + share * (segBx[id] - segAx[id])),
    y: roundHalfEven(segAy[id] + share * (segBy[id] - segAy[id])),
  };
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
