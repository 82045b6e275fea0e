import { pointDistance } from "@quorvel/core/geometry/point";
import { distanceToSegment } from "@quorvel/core/geometry/polygon";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import { Swing } from "./openings";
import type { Ring, WallSegment } from "./rings";
import { finderOf, inkOfLine, isBeside, type Measured, measureFrom, type Walls } from "./wallLines";

/** Metres. */
const NARROWEST = 0.5;
const WIDEST = 1.3;
const THICKEST_LEAF = 0.06;
/** The arc may begin at either corner of a leaf, so its radius differs by this part of the leaf's width. */
const UNEVEN = 0.1;
/** An arc is at the tip of a leaf if it is there after this turn, in radians. The wall beside a doorway may be as long. */
const FROM_TIP = 0.25;
/** What a closed door shuts against is drawn at least with this part of its weight; the lines of a floor aren't. */
const LIGHTEST_FRAME = 0.5;
/** Of the thickest leaf: what stands into a room is a leaf if it is longer, and no wider where it meets the frame. */
const LEAST_SLENDER = 3;
const WIDEST_FOOT = 2;
/** Four of a leaf, and three that are left for the room. */
const LEAST_CORNERS = 7;

/**
 * The long sides of open doors that are drawn as bars: two lines closer than the faces of a wall, with the arc that they
 * swing along. The leaf of a closed door has something at both ends, and closes a room like a wall.
 */
export function leavesAmong(
  lines: readonly WallSegment[],
  within: Walls["within"],
  metre: number,
): ReadonlySet<WallSegment> {
  const lengthOf = ([from, to]: WallSegment) => pointDistance(from, to);
  const long = lines.filter((line) => lengthOf(line) >= NARROWEST * metre);
  const near = finderOf(long);
  const reach = THICKEST_LEAF * metre;
  const leaves = new Set<WallSegment>();
  for (const side of long) {
    if (lengthOf(side) > WIDEST * metre) continue;
    const [from, to] = side;
    const { x1, y1, x2, y2 } = rectFromPoints([from, to]);
    const otherSides: WallSegment[] = [];
    let [startMeets, endMeets] = [false, false];
    near(x1 - reach, y1 - reach, x2 + reach, y2 + reach, (other) => {
      if (other === side) return;
      if (isBeside(side, other, reach)) {
        if (inkOfLine(other) === inkOfLine(side)) otherSides.push(other);
      } else if (inkOfLine(other) >= LIGHTEST_FRAME * inkOfLine(side)) {
        startMeets ||= distanceToSegment(from, other[0], other[1]) <= reach;
        endMeets ||= distanceToSegment(to, other[0], other[1]) <= reach;
      }
    });
    const isOpen = otherSides.length > 0 && !(startMeets && endMeets);
    if (isOpen && isSwung(side, within)) for (const line of [side, ...otherSides]) leaves.add(line);
  }
  return leaves;
}

/** Whether a quarter of a circle is drawn round one end of a line, from the other end on. */
function isSwung([from, to]: WallSegment, within: Walls["within"]): boolean {
  const width = pointDistance(from, to);
  const swings = [measureFrom(from, to), measureFrom(to, from)].map((measure) => ({
    measure,
    arc: new Swing(0, width),
    isAtTip: false,
  }));
  const isOnArc = ({ along, off }: Measured) => Math.abs(Math.hypot(along, off) / width - 1) <= UNEVEN;
  const turnOf = ({ along, off }: Measured) => Math.abs(Math.atan2(off, along));
  const reach = (1 + UNEVEN) * width;
  const { x1, y1, x2, y2 } = rectFromPoints([from, to]);
  within(x1 - reach, y1 - reach, x2 + reach, y2 + reach, ([start, end]) => {
    for (const swing of swings) {
      const [a, b] = [swing.measure(start), swing.measure(end)];
      swing.arc.add(a, b);
      const [first, last] = [turnOf(a), turnOf(b)];
      swing.isAtTip ||=
        isOnArc(a) && isOnArc(b) && Math.min(first, last) <= FROM_TIP && Math.max(first, last) > FROM_TIP;
    }
  });
  return swings.some(({ arc, isAtTip }) => isAtTip && arc.isDrawn(1 - UNEVEN, 1 + UNEVEN));
}

/** A room without the leaves of its open doors, where these are drawn as heavily as the walls. */
export function withoutLeaves(ring: Ring, metre: number): Ring {
  if (ring.length < LEAST_CORNERS) return ring;
  const thickest = THICKEST_LEAF * metre;
  for (const [index, foot] of ring.entries()) {
    const [tip, otherTip, otherFoot] = [1, 2, 3].map((step) => ring[(index + step) % ring.length]);
    const isBar = pointDistance(tip, otherTip) <= thickest && pointDistance(foot, tip) > LEAST_SLENDER * thickest;
    if (!isBar || pointDistance(foot, otherFoot) > WIDEST_FOOT * thickest) continue;
    return withoutLeaves(
      ring.filter((corner) => corner !== tip && corner !== otherTip),
      metre,
    );
  }
  return ring;
}
