import type { Point } from "@quorvel/core/geometry/geometry";
import { radToDeg } from "@quorvel/core/geometry/numbers";
import { crossProduct, dotProduct, pointBetween, pointDistance, subtractPoints } from "@quorvel/core/geometry/point";
import {
  distanceToSegment,
  nearestOnSegment,
  pointInPolygon,
  polygonArea,
  segmentsIntersect,
} from "@quorvel/core/geometry/polygon";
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

/** In page units. What is nearer lies on the same line: a cut-out may stand against the outline or another cut-out. */
const TOUCHING = 1e-3;

/** The middles of the edges, cut wherever the other ring meets them: each piece is all inside of it or all outside. */
function middlesOfPieces(ring: Ring, other: Ring): Point[] {
  return ring.flatMap((start, i) => {
    const end = ring[(i + 1) % ring.length];
    const cuts = [0, ...other.flatMap((from, j) => meetings(start, end, from, other[(j + 1) % other.length])), 1];
    const length = pointDistance(start, end);
    cuts.sort((a, b) => a - b);
    return cuts.slice(1).flatMap((cut, at) => {
      const isPiece = (cut - cuts[at]) * length > 2 * TOUCHING;
      return isPiece ? [pointBetween(start, end, (cut + cuts[at]) / 2)] : [];
    });
  });
}

/** How far along ab the other edge crosses it or has its first corner on it, from 0 to 1. */
function meetings(a: Point, b: Point, from: Point, to: Point): number[] {
  const along = subtractPoints(b, a);
  const across = subtractPoints(to, from);
  const offset = subtractPoints(from, a);
  if (distanceToSegment(from, a, b) <= TOUCHING) return [dotProduct(offset, along) / dotProduct(along, along)];
  const turn = crossProduct(along, across);
  const onOther = crossProduct(offset, along) / turn;
  const onThis = crossProduct(offset, across) / turn;
  return onOther >= 0 && onOther <= 1 && onThis > 0 && onThis < 1 ? [onThis] : [];
}

function liesInside(ring: Ring, outline: Ring): boolean {
  if (outline.length < 3) return false;
  return [...ring, ...middlesOfPieces(ring, outline)].every((point) => pointInPolygon(point, outline, TOUCHING));
}

/** In page units: about as thick as walls are on paper. */
const OVERHANG = 6;

/**
 * The ring without the little that it reaches past the outline. What stands against a wall, as a chimney does, is seldom drawn
 * to the very line that the room was measured to.
 */
export function withoutOverhang(ring: Ring, outline: Ring): Ring {
  const fitted = ring.map((corner) => {
    if (pointInPolygon(corner, outline, TOUCHING)) return corner;
    const [nearest = corner] = outline
      .map((start, i) => nearestOnSegment(corner, start, outline[(i + 1) % outline.length]))
      .toSorted((a, b) => pointDistance(a, corner) - pointDistance(b, corner));
    return pointDistance(nearest, corner) <= OVERHANG ? nearest : corner;
  });
  return polygonArea(fitted) > 0 ? fitted : ring;
}

/** True when the rings have ground in common, and not only a part of their outlines. */
function overlaps(a: Ring, b: Ring): boolean {
  if (b.length === 0) return false;
  const isOnEdge = (point: Point, ring: Ring) =>
    ring.some((start, i) => distanceToSegment(point, start, ring[(i + 1) % ring.length]) <= TOUCHING);
  const reaches = (middles: readonly Point[], ring: Ring) =>
    middles.some((point) => pointInPolygon(point, ring) && !isOnEdge(point, ring));
  const [ofA, ofB] = [middlesOfPieces(a, b), middlesOfPieces(b, a)];
  const isSameRing = ofA.every((point) => isOnEdge(point, b)) && ofB.every((point) => isOnEdge(point, a));
  return isSameRing || reaches(ofA, b) || reaches(ofB, a);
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
