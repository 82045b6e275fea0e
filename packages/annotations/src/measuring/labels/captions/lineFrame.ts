import {
  addPoints,
  midpoint,
  normaliseDegrees,
  type Point,
  perpendicular,
  radToDeg,
  scalePoint,
  subtractPoints,
  unitVector,
} from "@quorvel/core/geometry";
import { lineLeaderGeometry } from "../../../geometry/bounds/leaders";
import type { LineMarkup } from "../../../model/markupRecord";

/** Turns smaller than this, in degrees, are drawn level. */
const LEVEL_TOLERANCE = 0.5;

/** Where captions are counted from: the middle of the dimension line, its direction and the normal on its left. */
export interface LineFrame {
  readonly mid: Point;
  readonly along: Point;
  readonly normal: Point;
}

/** Null for a line without length. */
export function lineFrame(line: LineMarkup): LineFrame | null {
  const { from, to } = lineLeaderGeometry(line);
  const along = unitVector(subtractPoints(to, from));
  if (along.x === 0 && along.y === 0) return null;
  return { mid: midpoint(from, to), along, normal: perpendicular(along) };
}

/** The point so far along and across the dimension line. */
export function pointInFrame({ mid, along, normal }: LineFrame, offset: Point): Point {
  return addPoints(mid, addPoints(scalePoint(along, offset.x), scalePoint(normal, offset.y)));
}

/** The direction in radians of text along a line, in (-pi/2, pi/2] so that it never stands upside down. */
export function lineTextAngle(from: Point, to: Point): number {
  const angle = Math.atan2(to.y - from.y, to.x - from.x);
  if (angle > Math.PI / 2) return angle - Math.PI;
  return angle <= -Math.PI / 2 ? angle + Math.PI : angle;
}

/** The turn in degrees of a label in its line. */
export function lineTurn(from: Point, to: Point): number {
  return levelled(radToDeg(lineTextAngle(from, to)));
}

/** The turn of a region's label, in (-180, 180]. */
export function regionTurn(turn?: number): number {
  if (turn === undefined || !Number.isFinite(turn)) return 0;
  const folded = normaliseDegrees(turn);
  return levelled(folded > 180 ? folded - 360 : folded);
}

function levelled(degrees: number): number {
  return Math.abs(degrees) <= LEVEL_TOLERANCE ? 0 : degrees;
}
