import { crossProduct, dotProduct, pointDistance, subtractPoints } from "@quorvel/core/geometry/point";
import { polygonSignedArea } from "@quorvel/core/geometry/polygon";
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
  return direction * Math.atan2(crossProduct(before, after), dotProduct(before, after));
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
