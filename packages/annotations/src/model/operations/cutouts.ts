import type { Point } from "@quorvel/core/geometry/geometry";
import { radToDeg } from "@quorvel/core/geometry/numbers";
import { crossProduct, dotProduct, pointBetween, pointDistance, subtractPoints } from "@quorvel/core/geometry/point";
import { distanceToSegment, pointInPolygon, polygonArea, segmentsIntersect } from "@quorvel/core/geometry/polygon";
import { commonArea } from "./commonArea";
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

type Piece = readonly [start: Point, end: Point];

/** The edges, cut wherever the other ring meets them: each piece is all inside of it or all outside. */
function piecesOf(ring: Ring, other: Ring): Piece[] {
  return ring.flatMap((start, i) => {
    const end = ring[(i + 1) % ring.length];
    const cuts = [0, ...other.flatMap((from, j) => meetings(start, end, from, other[(j + 1) % other.length])), 1];
    const length = pointDistance(start, end);
    cuts.sort((a, b) => a - b);
    return cuts.slice(1).flatMap((cut, at): Piece[] => {
      const isPiece = (cut - cuts[at]) * length > 2 * TOUCHING;
      return isPiece ? [[pointBetween(start, end, cuts[at]), pointBetween(start, end, cut)]] : [];
    });
  });
}

function middleOf([start, end]: Piece): Point {
  return pointBetween(start, end, 0.5);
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
  return [...ring, ...piecesOf(ring, outline).map(middleOf)].every((point) => pointInPolygon(point, outline, TOUCHING));
}

/** In page units: about as thick as walls are on paper. */
const OVERHANG = 6;

/**
 * The ring without the little that it reaches past the outline. What stands against a wall, as a chimney does, is seldom drawn
 * to the very line that the room was measured to. A ring that reaches further, or lies mostly outside, stays as it is.
 */
export function withoutOverhang(ring: Ring, outline: Ring): Ring {
  const isInside = (point: Point) => pointInPolygon(point, outline, TOUCHING);
  const outside = ring.filter((corner) => !isInside(corner));
  if (outside.length === 0 || !outside.every((corner) => edgeAt(corner, outline, OVERHANG) >= 0)) return ring;
  const covered = commonArea(ring, outline);
  if (covered < polygonArea(ring) / 2) return ring; // it is cut out of the room beside
  const pieces = piecesOf(ring, outline).filter((piece) => isInside(middleOf(piece)));
  const corners = pieces.flatMap(([start, end], i) => {
    const [, left] = pieces.at(i - 1)!;
    return [...cornersBetween(left, start, outline, ring), start, end];
  });
  const fitted = corners.filter((corner, i) => pointDistance(corner, corners.at(i - 1)!) > TOUCHING);
  return Math.abs(polygonArea(fitted) - covered) <= ROUNDING * covered ? fitted : ring;
}

/** The share of an area by which ways to work it out may differ. */
const ROUNDING = 1e-3;

/** The first edge that a point is as near to; -1 without one. */
function edgeAt(point: Point, ring: Ring, distance: number): number {
  return ring.findIndex((start, i) => distanceToSegment(point, start, ring[(i + 1) % ring.length]) <= distance);
}

/** The outline's corners within the ring, on the way along the outline between two points of both. */
function cornersBetween(from: Point, to: Point, outline: Ring, ring: Ring): readonly Point[] {
  const [first, last] = [edgeAt(from, outline, TOUCHING), edgeAt(to, outline, TOUCHING)];
  if (first < 0 || last < 0 || pointDistance(from, to) <= TOUCHING) return [];
  const wayFrom = (start: number, end: number) => {
    const count = (end - start + outline.length) % outline.length;
    return Array.from({ length: count }, (_, i) => outline[(start + 1 + i) % outline.length]);
  };
  const ways = [wayFrom(first, last), wayFrom(last, first).reverse()];
  return ways.find((corners) => corners.every((corner) => pointInPolygon(corner, ring, TOUCHING))) ?? [];
}

/** True when the rings have ground in common, and not only a part of their outlines. */
function overlaps(a: Ring, b: Ring): boolean {
  if (b.length === 0) return false;
  const isOnEdge = (point: Point, ring: Ring) => edgeAt(point, ring, TOUCHING) >= 0;
  const reaches = (middles: readonly Point[], ring: Ring) =>
    middles.some((point) => pointInPolygon(point, ring) && !isOnEdge(point, ring));
  const [ofA, ofB] = [piecesOf(a, b).map(middleOf), piecesOf(b, a).map(middleOf)];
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
