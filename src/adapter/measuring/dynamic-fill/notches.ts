import { crossProduct, dotProduct, pointDistance, subtractPoints } from "@quorvel/core/geometry/point";
import { polygonArea, polygonSignedArea } from "@quorvel/core/geometry/polygon";
import { goesOnFrom } from "./alongOutline";
import type { Ring } from "./rings";
import { measureFrom, STRAY, type Walls } from "./wallLines";

/** Metres along a wall: toilets, basins and the swings of doors. */
const WIDEST_FIXTURE = 1.2;
/** Metres off a wall: bathtubs, too. */
export const DEEPEST_FIXTURE = 1;
/** So many corners in a row that turn by less than this, in radians, are an arc. */
const ARC_CORNERS = 4;
const ARC_TURN = 0.6;
/** Corners of furniture turn at least so far. */
const SQUARE = 1.4;

/** How far the outline turns at a corner, in radians: below 0 where it goes inwards. */
function turnAt(ring: Ring, index: number, direction: number): number {
  const corner = ring[index];
  const before = subtractPoints(corner, ring.at(index - 1)!);
  const after = subtractPoints(ring[(index + 1) % ring.length], corner);
  return direction * Math.atan2(crossProduct(before, after), dotProduct(before, after));
}

/** How many corners of an outline go inwards. */
export function countNotches(ring: Ring): number {
  const direction = Math.sign(polygonSignedArea(ring));
  return ring.filter((_, index) => turnAt(ring, index, direction) < 0).length;
}

/** Metres: a bed, the longest piece of furniture that stands in a corner, and what is narrower is a wall. */
const LONGEST_FURNITURE = 2.3;
const NARROWEST_FURNITURE = 0.4;
/** Metres along a wall, with what stands on both sides of a bed, and square metres: what is smaller is a pillar. */
const WIDEST_FURNITURE = 3;
const SMALLEST_FURNITURE = 0.3;
/** Square metres: it may stand under a window, where no wall goes on. */
const SMALLEST_BED = 1.4;
/** The outline of what stands at a wall has no more corners. */
const MOST_CORNERS = 12;

/**
 * Whether an outline goes round something as large as furniture behind which the walls go on: a bed in a corner, or a
 * cupboard at a wall, drawn as heavily as these.
 */
export function leavesOutFurniture(ring: Ring, within: Walls["within"], metre: number): boolean {
  return ring.some((_, index) => isInCorner(ring, index, within, metre) || isAtWall(ring, index, within, metre));
}

const cornerOf = (ring: Ring, index: number) => ring.at(index % ring.length)!;

/** Whether both sides of an inner corner lead to walls, of which one goes on. */
function isInCorner(ring: Ring, index: number, within: Walls["within"], metre: number): boolean {
  if (turnAt(ring, index, Math.sign(polygonSignedArea(ring))) > -SQUARE) return false;
  const isSize = (length: number) => length >= NARROWEST_FURNITURE * metre && length <= LONGEST_FURNITURE * metre;
  return [1, -1].some((step) => {
    const [other, inner, foot, wall] = [1, 0, -1, -2].map((steps) => cornerOf(ring, index + step * steps));
    const sides = [pointDistance(inner, foot), pointDistance(inner, other)];
    return sides.every(isSize) && goesOnFrom(wall, foot, NARROWEST_FURNITURE * metre, within);
  });
}

/** Whether an outline leaves a wall at a corner and comes back to it further on, while the wall goes on between. */
function isAtWall(ring: Ring, index: number, within: Walls["within"], metre: number): boolean {
  const direction = Math.sign(polygonSignedArea(ring));
  const [start, foot] = [cornerOf(ring, index - 1), cornerOf(ring, index)];
  const measure = measureFrom(start, foot);
  const { along } = measure(foot);
  const round = [foot];
  for (let step = 1; step <= Math.min(MOST_CORNERS, ring.length - 3); step++) {
    const corner = cornerOf(ring, index + step);
    const place = measure(corner);
    const depth = direction * place.off;
    const width = place.along - along;
    round.push(corner);
    if (depth < -STRAY || depth > LONGEST_FURNITURE * metre) return false;
    if (depth > STRAY || width < NARROWEST_FURNITURE * metre) continue;
    const area = polygonArea(round) / metre ** 2;
    if (width > WIDEST_FURNITURE * metre || area < SMALLEST_FURNITURE) return false;
    return area >= SMALLEST_BED || goesOnFrom(start, foot, width / 2, within);
  }
  return false;
}

/** A room without what stands out round from a straight wall: that is no wall, but furniture or a door. */
export function withoutRoundFixtures(ring: Ring, metre: number): Ring {
  const direction = Math.sign(polygonSignedArea(ring));
  const isArc = ring.map((_, index) => {
    const turn = turnAt(ring, index, direction);
    return turn < 0 && turn > -ARC_TURN;
  });
  if (isArc.filter(Boolean).length < ARC_CORNERS) return ring;
  for (const foot of ring.keys()) {
    const last = lastOfFixture({ ring, direction, isArc }, foot, metre);
    if (last === 0) continue;
    const rest = ring.filter((_, index) => (index - foot + ring.length) % ring.length > last);
    return withoutRoundFixtures(rest, metre);
  }
  return ring;
}

interface Corners {
  readonly ring: Ring;
  readonly direction: number;
  /** Of each corner, whether it may belong to an arc that stands into the room. */
  readonly isArc: readonly boolean[];
}

/** How many corners further the wall before a corner goes on, behind a round fixture; 0 where there is none. */
function lastOfFixture({ ring, direction, isArc }: Corners, foot: number, metre: number): number {
  const measure = measureFrom(ring.at(foot - 1)!, ring[foot]);
  const start = measure(ring[foot]).along;
  let arc = 0;
  let longestArc = 0;
  for (let step = 1; step < ring.length - 2; step++) {
    const index = (foot + step) % ring.length;
    const { along, off } = measure(ring[index]);
    if (Math.abs(off) <= STRAY) {
      const next = measure(ring[(index + 1) % ring.length]);
      const goesOn = along > start && next.along >= along && Math.abs(next.off) <= STRAY;
      return goesOn && along - start <= WIDEST_FIXTURE * metre && longestArc >= ARC_CORNERS ? step : 0;
    }
    // It stands on the inner side, no further off than it is deep.
    if (direction * off < 0 || Math.abs(off) > DEEPEST_FIXTURE * metre) return 0;
    if (pointDistance(ring[foot], ring[index]) > (WIDEST_FIXTURE + DEEPEST_FIXTURE) * metre) return 0;
    arc = isArc[index] ? arc + 1 : 0;
    longestArc = Math.max(longestArc, arc);
  }
  return 0;
}
