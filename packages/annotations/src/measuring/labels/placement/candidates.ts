import type { PageRotation, Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { rotatedSize } from "@quorvel/core/geometry/page";
import {
  addPoints,
  dotProduct,
  perpendicular,
  pointDistance,
  scalePoint,
  subtractPoints,
  unitVector,
} from "@quorvel/core/geometry/point";
import { rectCentre } from "@quorvel/core/geometry/rect";
import type { InlineRoom, LabelGeometry } from "../../../drawing/captions/labelGeometry";
import { turnedSize } from "../../../drawing/captions/labelSizes";
import { asShown, onPage } from "../../../drawing/shownDirections";
import { regionLabelPoint } from "./regions";

/** A place that a label may take. */
export interface LabelCandidate {
  readonly centre: Point;
  /** The point of the geometry that the label then belongs to. */
  readonly anchor: Point;
  /** Lower is preferred. */
  readonly rank: number;
  readonly penalty?: number;
  /** The label stands in its line. */
  readonly onLine?: boolean;
  readonly pastEnd?: boolean;
  readonly tooLong?: boolean;
}

/** A label's text at one font size, before it is placed. */
export interface LabelShape {
  readonly fontSize: number;
  readonly text: Size;
  /** Degrees by which the text is turned. */
  readonly angle: number;
}

/** What the view adds: distances in page units. */
export interface LabelRoom {
  /** How the page is shown: labels stand upright for the reader. */
  readonly rotation: PageRotation;
  readonly unit: number;
  readonly gap: number;
  readonly bounds: Rect | null;
}

type SegmentGeometry = Extract<LabelGeometry, { kind: "segment" }>;
type PointGeometry = Extract<LabelGeometry, { kind: "point" }>;

/** The ranks of places beside a line that would rather hold the label itself. */
const BESIDE_RANK = 30;
const BESIDE_PENALTY = 3.5;
const PAST_END_RANK = 20;
const PAST_END_PENALTY = 3;
/** Screen pixels between a line's end and a label past it. */
const PAST_END_GAP = 20;
const STEPS_IN_LINE = 6;
/** Shares of a line at which labels stand beside it, the best first. */
const BESIDE_AT = [0.5, 0.3, 0.7, 0.15, 0.85];
/** The sides of a path that may carry its label, and how far their ranks are apart. */
const PATH_SIDES = 3;
const PATH_RANKS = 20;
const REGION_STEPS: readonly (readonly [number, number])[] = [
  [0, 0],
  [0, 1],
  [0, -1],
  [1, 0],
  [-1, 0],
  [0, 2],
  [0, -2],
  [1, 1],
  [-1, 1],
  [1, -1],
  [-1, -1],
  [0, 3],
  [0, -3],
];
const POINT_STEPS: readonly (readonly [number, number])[] = [
  [0, 1],
  [1, 0],
  [0, -1],
  [-1, 0],
  [1, 1],
  [-1, 1],
  [1, -1],
  [-1, -1],
];
const STEPS_BETWEEN_ARMS = 8;

/** The places for a label, the one where it stands by itself first. */
export function labelCandidates(geometry: LabelGeometry, shape: LabelShape, room: LabelRoom): LabelCandidate[] {
  const size = turnedSize(shape.text.width, shape.text.height, shape.angle);
  switch (geometry.kind) {
    case "segment": {
      if (!geometry.inline) return [...besideSegment(geometry, size, room, 0), ...beyondEnds(geometry, size, room)];
      const inLine = inlineCandidates(geometry, geometry.inline, shape, room);
      const tooLong = inLine[0]?.tooLong ?? true;
      return [...inLine, ...besideSegment(geometry, size, room, BESIDE_RANK, BESIDE_PENALTY, tooLong)];
    }
    case "path":
      return longestSides(geometry.points).flatMap((side, index) =>
        besideSegment(side, size, room, PATH_RANKS * index),
      );
    case "region":
      if (geometry.points.length === 0) return [];
      return regionCandidates(regionLabelPoint(geometry.points, geometry.holes), shape, room);
    case "point": {
      const { width, height } = rotatedSize(size, room.rotation);
      const step = { x: width / 2 + room.gap, y: height / 2 + room.gap };
      return [...around(geometry.at, POINT_STEPS, step, room), ...betweenArms(geometry, step.y)];
    }
  }
}

/** The places about the middle of a region: see `regionLabelPoint`. */
export function regionCandidates(middle: Point, { text, angle }: LabelShape, room: LabelRoom): LabelCandidate[] {
  const { width, height } = rotatedSize(turnedSize(text.width, text.height, angle), room.rotation);
  return around(middle, REGION_STEPS, { x: 0.6 * width + room.gap, y: height + room.gap }, room);
}

function around(
  anchor: Point,
  steps: readonly (readonly [number, number])[],
  step: Point,
  { rotation }: LabelRoom,
): LabelCandidate[] {
  return steps.map(([x, y], rank) => {
    const centre = addPoints(anchor, onPage({ x: x * step.x, y: y * step.y }, rotation));
    return { centre, anchor, rank };
  });
}

function longestSides(points: readonly Point[]): SegmentGeometry[] {
  // Files round coordinates: sides of one length must not change places by that.
  const length = ({ from, to }: SegmentGeometry) => roundTo(pointDistance(from, to), 2);
  return points
    .slice(1)
    .map((to, index) => ({ kind: "segment" as const, from: points[index], to }))
    .sort((a, b) => length(b) - length(a))
    .slice(0, PATH_SIDES);
}

/** Places on both sides of a line, beyond the feet of its leaders. */
function besideSegment(
  { from, to, base }: Pick<SegmentGeometry, "from" | "to" | "base">,
  { width, height }: Size,
  { gap, rotation }: LabelRoom,
  firstRank: number,
  penalty = 0,
  tooLong = false,
): LabelCandidate[] {
  const normal = upwards(perpendicular(unitVector(subtractPoints(to, from))), rotation);
  const distance = (width / 2) * Math.abs(normal.x) + (height / 2) * Math.abs(normal.y) + gap;
  const feet = base ? dotProduct(subtractPoints(base[0], from), normal) : 0;
  const above = scalePoint(normal, distance + Math.max(0, feet));
  const below = scalePoint(normal, -distance + Math.min(0, feet));
  return BESIDE_AT.flatMap((share, index) => {
    const anchor = addPoints(from, scalePoint(subtractPoints(to, from), share));
    const rank = firstRank + 2 * index;
    return [
      { centre: addPoints(anchor, above), anchor, rank, penalty, tooLong },
      { centre: addPoints(anchor, below), anchor, rank: rank + 1, penalty, tooLong },
    ];
  });
}

/** Places in line with a radius or a diameter: beside it, its circle may be too narrow. */
function beyondEnds({ from, to }: SegmentGeometry, { width, height }: Size, { gap }: LabelRoom): LabelCandidate[] {
  const out = unitVector(subtractPoints(to, from));
  const reach = (width / 2) * Math.abs(out.x) + (height / 2) * Math.abs(out.y) + gap;
  return [
    { centre: addPoints(from, scalePoint(out, -reach)), anchor: from, rank: PAST_END_RANK, pastEnd: true },
    { centre: addPoints(to, scalePoint(out, reach)), anchor: to, rank: PAST_END_RANK + 1, pastEnd: true },
  ];
}

/** Places further away from an angle's vertex, where its arms leave more room. */
function betweenArms({ at, vertex }: PointGeometry, step: number): LabelCandidate[] {
  if (!vertex) return [];
  const out = scalePoint(unitVector(subtractPoints(at, vertex)), step);
  return Array.from({ length: STEPS_BETWEEN_ARMS }, (_, index) => {
    const centre = addPoints(at, scalePoint(out, index + 1));
    return { centre, anchor: centre, rank: POINT_STEPS.length + index };
  });
}

/** The same normal for both directions of a line: the upper one, or the right one of an upright line. */
function upwards(normal: Point, rotation: PageRotation): Point {
  const { x, y } = asShown(normal, rotation);
  const isDown = y === 0 ? x < 0 : y < 0;
  return isDown ? scalePoint(normal, -1) : normal;
}

/** Half of what the label covers of its line. */
function halfAlongLine({ text, angle }: LabelShape, direction: Point): number {
  if (angle !== 0) return text.width / 2;
  return (text.width / 2) * Math.abs(direction.x) + (text.height / 2) * Math.abs(direction.y);
}

/** Between which distances from the start the label's centre may stand in its line; none when the first is larger. */
function inlineSpan(length: number, half: number, inline: InlineRoom, shape: LabelShape, unit: number) {
  const margin = Math.max(3 * unit, 0.25 * shape.fontSize) + half;
  return [Math.max(0, inline.startClear) + margin, length - Math.max(0, inline.endClear) - margin] as const;
}

/** Whether the label has room between the endings of its line. */
export function fitsBetweenEndings({ from, to, inline }: SegmentGeometry, shape: LabelShape, unit: number): boolean {
  if (!inline) return false;
  const half = halfAlongLine(shape, unitVector(subtractPoints(to, from)));
  const [low, high] = inlineSpan(pointDistance(from, to), half, inline, shape, unit);
  return low <= high;
}

function inlineCandidates(
  { from, to }: SegmentGeometry,
  inline: InlineRoom,
  shape: LabelShape,
  { unit, bounds }: LabelRoom,
): LabelCandidate[] {
  const length = pointDistance(from, to);
  if (length === 0) return [];
  const direction = unitVector(subtractPoints(to, from));
  const at = (distance: number) => addPoints(from, scalePoint(direction, distance));
  const half = halfAlongLine(shape, direction);
  const [low, high] = inlineSpan(length, half, inline, shape, unit);
  const fits = low <= high;
  if (inline.tooLong || !(fits || inline.centred)) {
    const reach = half + inline.tooLongGap;
    const start = { centre: at(-reach), anchor: from, pastEnd: true, tooLong: true };
    const end = { centre: at(length + reach), anchor: to, pastEnd: true, tooLong: true };
    const middle = bounds && rectCentre(bounds);
    const endFirst =
      middle !== null && pointDistance(at(length + 2 * half), middle) < pointDistance(at(-2 * half), middle);
    return (endFirst ? [end, start] : [start, end]).map((candidate, rank) => ({ ...candidate, rank }));
  }
  const inLine = (distance: number, rank: number) => {
    const centre = at(distance);
    return { centre, anchor: centre, rank, onLine: true };
  };
  const middle = fits ? (low + high) / 2 : length / 2;
  const step = fits ? (high - low) / (2 * STEPS_IN_LINE) : 0;
  const candidates: LabelCandidate[] = [inLine(middle, 0)];
  for (let k = 1; k <= STEPS_IN_LINE && step > 0; k++) {
    candidates.push(inLine(middle + k * step, 2 * k - 1), inLine(middle - k * step, 2 * k));
  }
  const reach = half + PAST_END_GAP * unit;
  const pastEnd = { penalty: PAST_END_PENALTY, pastEnd: true };
  candidates.push({ centre: at(length + reach), anchor: to, rank: PAST_END_RANK, ...pastEnd });
  candidates.push({ centre: at(-reach), anchor: from, rank: PAST_END_RANK + 1, ...pastEnd });
  return candidates;
}
