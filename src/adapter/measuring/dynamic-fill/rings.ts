import { annotationOutline } from "@quorvel/annotations/geometry/bounds/outline";
import { bulgesOf } from "@quorvel/annotations/geometry/paths/bulges";
import { boxCorners } from "@quorvel/annotations/geometry/paths/clouds";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { midpoint, pointDistance, rotatePoint } from "@quorvel/core/geometry/point";
import { distanceToSegment, polygonArea, polygonSignedArea } from "@quorvel/core/geometry/polygon";
import { rectCentre, rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";

/** At least three points; the last joins the first. */
export type Ring = readonly Point[];
/**
 * `ink` tells how heavily a line of the drawing is drawn: its width in points times its darkness, from 0 for white to
 * 1 for black.
 */
export type WallSegment = readonly [from: Point, to: Point, ink?: number, isDashed?: boolean];

export type FillProblem = "none" | "too-many" | "too-complex";
export type FoundRing =
  { readonly ok: true; readonly ring: Ring } | { readonly ok: false; readonly problem: FillProblem };

const MAX_RINGS = 2000;
const MAX_RING_POINTS = 200_000;
const CIRCLE_POINTS = 48;
const MAX_LOOKS = 500;

/** The smallest ring that holds the point; the first of several equal ones. */
export function smallestRingAround(rings: readonly Ring[], x: number, y: number): FoundRing {
  if (!Number.isFinite(x) || !Number.isFinite(y)) return { ok: false, problem: "none" };
  const points = rings.reduce((sum, ring) => sum + ring.length, 0);
  if (rings.length > MAX_RINGS || points > MAX_RING_POINTS) return { ok: false, problem: "too-many" };
  let smallest: Ring | null = null;
  let least = Number.POSITIVE_INFINITY;
  for (const ring of rings) {
    const area = ring.length < 3 ? 0 : polygonArea(ring);
    if (!(area > 0 && area < least) || !ringHolds(ring, x, y)) continue;
    smallest = ring;
    least = area;
  }
  return smallest ? { ok: true, ring: smallest } : { ok: false, problem: "none" };
}

/** Even-odd rule. Thousands of points are tested at one click, so nothing is made on the way, unlike in `pointInPolygon`. */
export function ringHolds(ring: Ring, x: number, y: number): boolean {
  let isInside = false;
  let previous = ring[ring.length - 1];
  for (const point of ring) {
    if (
      point.y > y !== previous.y > y &&
      x < ((previous.x - point.x) * (y - point.y)) / (previous.y - point.y) + point.x
    ) {
      isInside = !isInside;
    }
    previous = point;
  }
  return isInside;
}

/** How far apart an outline is looked at, and how far within another one it counts, in page units. */
const LOOK_EVERY = 10;
const CLEARLY_WITHIN = 2;

/** Whether an outline runs through the inside of another one, and not only along it. */
export function runsThrough(outline: Ring, other: Ring): boolean {
  const { x1, y1, x2, y2 } = rectFromPoints(other);
  const isClearlyWithin = ({ x, y }: Point) =>
    x > x1 &&
    x < x2 &&
    y > y1 &&
    y < y2 &&
    ringHolds(other, x, y) &&
    segmentsOfRing(other).every(([from, to]) => distanceToSegment({ x, y }, from, to) > CLEARLY_WITHIN);
  return segmentsOfRing(outline).some(([from, to]) => {
    const parts = Math.min(MAX_LOOKS, Math.ceil(pointDistance(from, to) / LOOK_EVERY));
    return Array.from({ length: parts }, (_, part) => part / parts).some((along) =>
      isClearlyWithin({ x: from.x + along * (to.x - from.x), y: from.y + along * (to.y - from.y) }),
    );
  });
}

/** Whether two outlines that both hold a point run along each other all the way. */
export const isSameOutline = (one: Ring, other: Ring): boolean => !runsThrough(one, other) && !runsThrough(other, one);

/** In page units. */
const JUST_BEYOND = 1;

/** Whether a room goes on behind a long edge of its part, and further than what stands at a wall is deep. */
export function goesOnBehind(room: Ring, part: Ring, deepest: number): boolean {
  const turn = Math.sign(polygonSignedArea(part));
  return segmentsOfRing(part).some(([from, to]) => {
    const length = pointDistance(from, to);
    if (length <= deepest) return false;
    const middle = midpoint(from, to);
    const isBeyond = (distance: number) => {
      const x = middle.x + ((turn * distance) / length) * (to.y - from.y);
      const y = middle.y - ((turn * distance) / length) * (to.x - from.x);
      return ringHolds(room, x, y) && !ringHolds(part, x, y);
    };
    return isBeyond(JUST_BEYOND) && isBeyond(deepest);
  });
}

/** The outline of a closed markup; null for any other. */
export function ringOfMarkup(markup: Annotation): Ring | null {
  switch (markup.type) {
    case "polygon":
      return bulgesOf(markup) ? (annotationOutline(markup)[0] ?? null) : markup.points;
    case "square":
      return boxCorners(markup.box, markup.rotation);
    case "circle": {
      const { box, rotation } = markup;
      const centre = rectCentre(box);
      return Array.from({ length: CIRCLE_POINTS }, (_, index) => {
        const angle = (index / CIRCLE_POINTS) * 2 * Math.PI;
        const x = centre.x + (Math.cos(angle) * rectWidth(box)) / 2;
        const y = centre.y + (Math.sin(angle) * rectHeight(box)) / 2;
        return rotatePoint({ x, y }, degToRad(rotation), centre);
      });
    }
    default:
      return null;
  }
}

export function segmentsOfRing(ring: Ring): WallSegment[] {
  return ring.map((point, index): WallSegment => [point, ring[(index + 1) % ring.length]]);
}
