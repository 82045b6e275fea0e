import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import {
  rectArea,
  rectContainsRect,
  rectHeight,
  rectIntersection,
  rectOverlapArea,
  rectWidth,
} from "@quorvel/core/geometry/rect";
import type { LabelGeometry } from "../../../drawing/captions/labelGeometry";
import type { LabelCandidate } from "./candidates";
import { clipToLabelBox, type LabelBox, labelBoxesOverlap, labelBoxMeetsRect } from "./labelBoxes";
import type { LineWorkItem } from "./labelRequest";
import { isInRegion } from "./regions";
import type { Neighbourhood } from "./surroundings";

/** What the costs of a label's candidates have in common. */
export interface CostContext {
  readonly id: string;
  readonly geometry: LabelGeometry;
  readonly ownSegments: readonly (readonly [Point, Point])[];
  /** See `PreparedLabel`. */
  readonly fitted: boolean;
  readonly bounds: Rect | null;
  readonly near: Neighbourhood;
}

/** A label in its line may cover this share of its width with obstacles before that counts in full. */
const COVERED_SHARE = 1 / 3;

/** What a place costs when nothing is in its way. */
export function leastCost({ rank, penalty = 0 }: LabelCandidate): number {
  return 0.01 * rank + penalty;
}

/** What speaks against a place. From `limit` on the exact sum doesn't matter, so the rest is left out. */
export function candidateCost(candidate: LabelCandidate, box: LabelBox, context: CostContext, limit: number): number {
  let cost = leastCost(candidate);
  for (const part of COST_PARTS) {
    if (cost >= limit) return cost;
    cost += part(candidate, box, context);
  }
  return cost;
}

type CostPart = (candidate: LabelCandidate, box: LabelBox, context: CostContext) => number;

const COST_PARTS: readonly CostPart[] = [
  (_, { bounds }, context) => (context.bounds && !rectContainsRect(context.bounds, bounds) ? 10 : 0),
  labelCost,
  markupCost,
  obstacleCost,
  regionCost,
  lineWorkCost,
  ownSegmentCost,
];

/** The share of the label that a rectangle covers. */
function coveredShare({ bounds }: LabelBox, rect: Rect): number {
  return rectOverlapArea(bounds, rect) / (rectArea(bounds) || 1);
}

function labelCost(_: LabelCandidate, box: LabelBox, { near }: CostContext): number {
  let cost = 0;
  for (const placed of near.placed) {
    if (labelBoxesOverlap(box, placed)) cost += 20 * coveredShare(box, placed.bounds) + 5;
  }
  return cost;
}

function markupCost(_: LabelCandidate, box: LabelBox, { near }: CostContext): number {
  let cost = 0;
  for (const rect of near.markups) {
    if (labelBoxMeetsRect(box, rect)) cost += 6 * coveredShare(box, rect) + 2;
  }
  return cost;
}

/** A label in its line rather covers a little of a text than to leave the line. */
function obstacleCost({ onLine }: LabelCandidate, box: LabelBox, { near }: CostContext): number {
  let cost = 0;
  let covered = 0;
  for (const rect of near.obstacles) {
    if (!labelBoxMeetsRect(box, rect)) continue;
    cost += 4 * coveredShare(box, rect) + 0.5;
    const overlap = rectIntersection(box.bounds, rect);
    if (!overlap || rectHeight(overlap) < rectHeight(box.bounds) / 4) continue;
    covered += rectWidth(overlap) / rectWidth(box.bounds);
  }
  if (!onLine) return cost;
  return covered > COVERED_SHARE ? cost + 3 : Math.min(cost, 2.5);
}

function regionCost(_: LabelCandidate, { centre }: LabelBox, { geometry }: CostContext): number {
  return geometry.kind === "region" && !isInRegion(centre, geometry.points, geometry.holes) ? 1000 : 0;
}

function lineWorkCost(_: LabelCandidate, box: LabelBox, { id, geometry, near }: CostContext): number {
  let cost = 0;
  for (const item of near.lineWork) {
    if ((item.id !== id || isBesideOwnLines(geometry)) && crossesLabel(item, box)) cost += 3;
  }
  return cost;
}

/** A radius, a diameter or an angle is measured beside the lines that its markup draws. */
function isBesideOwnLines(geometry: LabelGeometry): boolean {
  return geometry.kind === "point" || (geometry.kind === "segment" && !geometry.inline);
}

function crossesLabel({ box, pad, segments }: LineWorkItem, label: LabelBox): boolean {
  const { x1, y1, x2, y2 } = label.bounds;
  if (box.x1 - pad > x2 || box.x2 + pad < x1 || box.y1 - pad > y2 || box.y2 + pad < y1) return false;
  return segments.some(([from, to]) => clipToLabelBox(label, from, to, pad) !== null);
}

function ownSegmentCost({ onLine }: LabelCandidate, box: LabelBox, context: CostContext): number {
  if (onLine) return 0;
  const crossings = context.ownSegments.filter(([from, to]) => clipToLabelBox(box, from, to) !== null).length;
  if (context.geometry.kind !== "region") return 8 * crossings;
  return (context.fitted ? 50 : 1) * crossings;
}
