import { crossProduct, type Point, pointDistance, polygonSignedArea, subtractPoints } from "@quorvel/core/geometry";
import type { Ring } from "./rings";
import { measureFrom, STRAY } from "./wallLines";

/** Metres along a wall: toilets, basins and the swings of doors. */
const WIDEST_FIXTURE = 1.2;
/** Metres off a wall: bathtubs, too. */
export const DEEPEST_FIXTURE = 1;
/** So many corners in a row that turn by less than this, in radians, are an arc. */
const ARC_CORNERS = 4;
const ARC_TURN = 0.6;

/** How far the outline turns at a corner, in radians: below 0 where it goes inwards. */
function turnAt(ring: Ring, index: number, direction: number): number {
  const corner = ring[index];
  const before = subtractPoints(corner, ring.at(index - 1)!);
  const after = subtractPoints(ring[(index + 1) % ring.length], corner);
  return direction * Math.atan2(crossProduct(before, after), before.x * after.x + before.y * after.y);
}

/** How many corners of an outline go inwards. */
export function countNotches(ring: Ring): number {
  const direction = Math.sign(polygonSignedArea(ring));
  return ring.filter((_, index) => turnAt(ring, index, direction) < 0).length;
}

/** A room without what stands out round from a straight wall: that is no wall, but furniture or a door. */
export function withoutRoundFixtures(ring: Ring, metre: number): Ring {
  const direction = Math.sign(polygonSignedArea(ring));
  const isArc = ring.map((_, index) => {
    const turn = turnAt(ring, index, direction);
    return turn < 0 && turn > -ARC_TURN;
  });
  if (isArc.filter(Boolean).length < ARC_CORNERS) return ring;
  for (const [index, foot] of ring.entries()) {
    const measure = measureFrom(ring.at(index - 1)!, foot);
    const start = measure(foot).along;
    const isOnWall = (point: Point) => Math.abs(measure(point).off) <= STRAY;
    let arc = 0;
    let longestArc = 0;
    for (let step = 1; step < ring.length - 2; step++) {
      const at = (index + step) % ring.length;
      const { along, off } = measure(ring[at]);
      if (isOnWall(ring[at])) {
        const isFurther = along > start && along - start <= WIDEST_FIXTURE * metre;
        const next = ring[(at + 1) % ring.length];
        if (longestArc < ARC_CORNERS || !isFurther || !isOnWall(next) || measure(next).along < along) break;
        const between = new Set(Array.from({ length: step + 1 }, (_, passed) => ring[(index + passed) % ring.length]));
        return withoutRoundFixtures(
          ring.filter((corner) => !between.has(corner)),
          metre,
        );
      }
      // It stands on the inner side, no further off than it is deep.
      if (direction * off < 0 || pointDistance(foot, ring[at]) > (WIDEST_FIXTURE + DEEPEST_FIXTURE) * metre) break;
      if (Math.abs(off) > DEEPEST_FIXTURE * metre) break;
      arc = isArc[at] ? arc + 1 : 0;
      longestArc = Math.max(longestArc, arc);
    }
  }
  return ring;
}
