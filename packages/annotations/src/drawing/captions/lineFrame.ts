import type { PageRotation, Point } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees, radToDeg } from "@quorvel/core/geometry/numbers";
import {
  addPoints,
  midpoint,
  perpendicular,
  scalePoint,
  subtractPoints,
  unitVector,
} from "@quorvel/core/geometry/point";
import { lineLeaderGeometry } from "../../geometry/bounds/leaders";
import type { LineMarkup } from "../../model/markupRecord";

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

/** Turned round where a text at this angle, in degrees, would stand upside down on a page shown so. */
export function readableTurn(degrees: number, viewRotation: PageRotation): number {
  const shown = normaliseDegrees(degrees - viewRotation);
  if (shown <= 90 || shown > 270) return degrees;
  return degrees > 0 ? degrees - 180 : degrees + 180;
}

/** The turn of a text that follows no line: upright for the reader, unless somebody turned it. */
export function shownTurn(turn: number, viewRotation: PageRotation): number {
  return turn === 0 ? viewRotation : readableTurn(turn, viewRotation);
}

/** The turn in degrees of a label in its line. */
export function lineTurn(from: Point, to: Point, viewRotation: PageRotation = 0): number {
  const turn = readableTurn(radToDeg(lineTextAngle(from, to)), viewRotation);
  const isLevel = Math.abs(folded(turn - viewRotation)) <= LEVEL_TOLERANCE;
  return isLevel ? viewRotation : turn;
}

/** The turn of a region's label, in (-180, 180]. */
export function regionTurn(turn?: number): number {
  if (turn === undefined || !Number.isFinite(turn)) return 0;
  const degrees = folded(turn);
  return Math.abs(degrees) <= LEVEL_TOLERANCE ? 0 : degrees;
}

/** Into (-180, 180]. */
function folded(degrees: number): number {
  const turn = normaliseDegrees(degrees);
  return turn > 180 ? turn - 360 : turn;
}
