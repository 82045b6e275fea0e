import { BLACK } from "@quorvel/core/geometry/colour";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { addPoints, pointDistance } from "@quorvel/core/geometry/point";
import { nearestOnSegment } from "@quorvel/core/geometry/polygon";
import {
  clampPointToRect,
  inflateRect,
  rectCentre,
  rectContainsRect,
  rectsIntersect,
} from "@quorvel/core/geometry/rect";
import type { CaptionAnchoring } from "../../../drawing/captions/captionAnchoring";
import type { LabelGeometry } from "../../../drawing/captions/labelGeometry";
import { labelBoxSize } from "../../../drawing/captions/labelSizes";
import { rectAbout } from "../../../geometry/bounds/boxKinds";
import type { PlacedBox } from "./cache";
import { candidateCost, leastCost } from "./candidateCost";
import { type LabelCandidate, labelCandidates } from "./candidates";
import { anchoredLabelBox, clipToLabelBox, type LabelBox, labelBoxAt, labelBoxesOverlap } from "./labelBoxes";
import type { LabelRequest, PlacedLabel } from "./labelRequest";
import type { PlacementView, PreparedLabel } from "./prepare";
import { isInRegion, ringSegments } from "./regions";
import type { Neighbourhood } from "./surroundings";

/** Half the side of a dot's box, in screen pixels. */
const DOT_REACH = 3;
/** In page units: a label moved to the sheet's very edge would count as cut off by it now and then. */
const ROUNDING = 1e-6;

/** A label whose region is too small, or taken by another label. */
export function collapsedLabel(request: LabelRequest, at: Point, { unit }: PlacementView): PlacedBox {
  const { id, text, colour, opacity } = request;
  const box = rectAbout(at, 2 * DOT_REACH * unit, 2 * DOT_REACH * unit);
  const dot = { box, home: at, anchor: at, leader: null, fontSize: 0, collapsed: true };
  return { label: { id, text, colour, opacity, ...dot }, box: null };
}

/** A label that a person moved stands where it was put, whatever is there. */
export function placeMovedLabel(request: LabelRequest, prepared: PreparedLabel, view: PlacementView): PlacedBox {
  const { text, angle } = prepared.shape;
  const box = labelBoxAt(movedCentre(request, prepared, view), text, angle);
  const { geometry } = request;
  const anchor = nearestOnGeometry(geometry, box.centre) ?? prepared.candidates[0].anchor;
  const inLine = geometry.kind === "segment" && geometry.inline !== undefined;
  const backed = inLine && clipToLabelBox(box, geometry.from, geometry.to) !== null;
  const needsLeader = !(prepared.caption && request.at?.pastEnd);
  return finished(request, prepared, view, { box, anchor, backed, needsLeader });
}

function movedCentre(request: LabelRequest, { shape, home }: PreparedLabel, view: PlacementView): Point {
  const { at, offset, offsetFrom, text } = request;
  if (at) return anchoredCentre(at, shape, view);
  const size = { fontSize: view.fontSize, text: labelBoxSize(text, view.fontSize), angle: 0 };
  const base = offsetFrom && labelCandidates(offsetFrom, size, { ...view, rotation: 0 })[0]?.centre;
  return addPoints(base ?? home, offset ?? { x: 0, y: 0 });
}

function anchoredCentre(at: CaptionAnchoring, { text, angle }: PreparedLabel["shape"], view: PlacementView): Point {
  const { centre, bounds } = anchoredLabelBox(at, text, angle, view.gap, view.unit);
  return view.bounds && !rectsIntersect(bounds, view.bounds) ? rectCentre(broughtInside(bounds, view.bounds)) : centre;
}

/** Moved into the bounds; in a direction in which it doesn't fit, to their middle. */
export function broughtInside(box: Rect, bounds: Rect): Rect {
  const [x1, x2] = spanInside(box.x1, box.x2, bounds.x1, bounds.x2);
  const [y1, y2] = spanInside(box.y1, box.y2, bounds.y1, bounds.y2);
  return { x1, y1, x2, y2 };
}

function spanInside(low: number, high: number, min: number, max: number): readonly [number, number] {
  const size = high - low;
  const start = size > max - min ? (min + max - size) / 2 : Math.min(Math.max(low, min), max - size);
  return [start, start + size];
}

/** Takes the cheapest place; a text that fills its region gives way to a label that is already there. */
export function placeFreeLabel(
  request: LabelRequest,
  prepared: PreparedLabel,
  near: Neighbourhood,
  view: PlacementView,
): PlacedBox {
  const { candidate, box } = cheapestPlace(request, prepared, near, view);
  if (prepared.fitted && near.placed.some((placed) => labelBoxesOverlap(box, placed))) {
    return collapsedLabel(request, prepared.home, view);
  }
  const { anchor, rank, onLine = false, pastEnd = false } = candidate;
  return finished(request, prepared, view, { box, anchor, rank, backed: onLine, needsLeader: !onLine && !pastEnd });
}

const NOBODY: Neighbourhood = { obstacles: [], markups: [], lineWork: [], placed: [] };

/** Where labels lie over each other anyway, one takes its best place without looking round. */
export function placeInCrowd(request: LabelRequest, prepared: PreparedLabel, view: PlacementView): PlacedBox {
  if (prepared.fitted) return collapsedLabel(request, prepared.home, view);
  return placeFreeLabel(request, prepared, NOBODY, view);
}

function cheapestPlace(
  { id, geometry }: LabelRequest,
  { candidates, shape, fitted }: PreparedLabel,
  near: Neighbourhood,
  { bounds }: PlacementView,
): { readonly candidate: LabelCandidate; readonly box: LabelBox } {
  const context = { id, geometry, ownSegments: geometrySegments(geometry), fitted, bounds, near };
  const room = bounds && inflateRect(bounds, -ROUNDING);
  /** A figure that the sheet's edge cuts off reads as another one: beside its line, a label moves along. */
  const boxOf = ({ centre, onLine, pastEnd }: LabelCandidate) => {
    const box = labelBoxAt(centre, shape.text, shape.angle);
    if (onLine || pastEnd || !room || rectContainsRect(room, box.bounds)) return box;
    return labelBoxAt(rectCentre(broughtInside(box.bounds, room)), shape.text, shape.angle);
  };
  let [candidate] = candidates;
  let box = boxOf(candidate);
  let least = candidateCost(candidate, box, context, Number.POSITIVE_INFINITY);
  for (const other of candidates) {
    if (leastCost(other) >= least) continue;
    const otherBox = boxOf(other);
    const cost = candidateCost(other, otherBox, context, least);
    if (cost >= least) continue;
    least = cost;
    candidate = other;
    box = otherBox;
  }
  return { candidate, box };
}

interface Outcome {
  readonly box: LabelBox;
  readonly anchor: Point;
  readonly rank?: number;
  readonly backed: boolean;
  /** Unless the label stands so near to its anchor that a leader would only be in the way. */
  readonly needsLeader: boolean;
}

function finished(request: LabelRequest, prepared: PreparedLabel, view: PlacementView, outcome: Outcome): PlacedBox {
  const { id, text, colour, opacity, geometry } = request;
  const { shape, home, caption, candidates } = prepared;
  const { box, anchor, rank, backed, needsLeader } = outcome;
  const near = clampPointToRect(anchor, box.bounds);
  const isFar = pointDistance(near, anchor) > 2.5 * view.gap + 0.5 * view.fontSize;
  const isInside = geometry.kind === "region" && isInRegion(box.centre, geometry.points, geometry.holes);
  const label: PlacedLabel = {
    id,
    text,
    box: box.bounds,
    home,
    anchor,
    leader: needsLeader && isFar && !isInside ? [near, anchor] : null,
    colour: caption ? BLACK : colour,
    opacity,
    fontSize: shape.fontSize,
    ...(backed && { backed }),
    ...(shape.angle !== 0 && { angle: shape.angle }),
    ...(candidates[0].tooLong && { tooLong: true }),
    ...(caption && { caption }),
    ...(rank !== undefined && { rank }),
  };
  return { label, box };
}

type Segment = readonly [Point, Point];

/** The lines that a label is placed against; a region's holes have edges too. */
function geometrySegments(geometry: LabelGeometry): Segment[] {
  switch (geometry.kind) {
    case "segment":
      return [[geometry.from, geometry.to]];
    case "path":
      return geometry.points.slice(1).map((point, index) => [geometry.points[index], point] as const);
    case "region":
      return [geometry.points, ...(geometry.holes ?? [])].flatMap(ringSegments);
    case "point":
      return [];
  }
}

/** Null for a geometry without any lines. */
function nearestOnGeometry(geometry: LabelGeometry, point: Point): Point | null {
  if (geometry.kind === "point") return geometry.at;
  let nearest: Point | null = null;
  for (const [from, to] of geometrySegments(geometry)) {
    const candidate = nearestOnSegment(point, from, to);
    if (!nearest || pointDistance(candidate, point) < pointDistance(nearest, point)) nearest = candidate;
  }
  return nearest;
}
