import type { Point } from "@quorvel/core/geometry/geometry";
import { midpoint, pointDistance } from "@quorvel/core/geometry/point";
import { polygonArea } from "@quorvel/core/geometry/polygon";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import { findClosedOutline } from "./closedOutline";
import { hatchesAmong } from "./hatches";
import type { Room, RoomSearch } from "./roomSearch";
import { isRoom } from "./roomSizes";
import { type Closing, WallCells } from "./wallCells";
import { measureFrom, STRAY, type Walls } from "./wallLines";

/** Metres. */
const WIDEST_DOORWAY = 2;
const WIDEST_WINDOW = 5;
const LARGEST_FURNITURE = 0.85;
/** Square metres: what stands free in a room and is smaller is furniture, or a pillar. */
const SMALLEST_CORE = 3;
const SPANNED = 0.9;
/** Among more lines a click would take seconds. */
const MAX_LINES = 6000;
const STEPS_BETWEEN_LOOKS = 256;

/** The room round a point by the shapes of its walls alone, for drawings whose pens don't tell them from all else. */
export function findRoomByShape(search: RoomSearch): Room | null {
  const { lines, within, point, metre, checkTime } = search;
  if (lines.length > MAX_LINES) return null;
  let steps = 0;
  const step = () => {
    if (++steps % STEPS_BETWEEN_LOOKS === 0) checkTime();
  };
  const hatches = hatchesAmong(lines, metre, step);
  const solid = lines.filter((line) => !hatches.has(line));
  const walls = new WallCells(solid, metre, step).withoutFurniture().wallLines();
  const closings = new WallCells(walls, metre, step)
    .closings(WIDEST_WINDOW)
    .filter((closing) => pointDistance(...ends(closing)) <= WIDEST_DOORWAY * metre || isSpanned(closing, within));
  const parting = new WallCells([...walls, ...closings.flat()], metre, step).partingOf(closings);
  const closed = new WallCells([...walls, ...parting.flat()], metre, step).networkLines(LARGEST_FURNITURE);
  const found = findClosedOutline(closed, point.x, point.y, { budgetMs: checkTime() });
  if (!found.ok || !isRoom(found.ring, search)) return null;
  return { ...found, islands: found.islands.filter((island) => polygonArea(island) >= SMALLEST_CORE * metre ** 2) };
}

/** The middles of both ends of an opening. */
const ends = ([one, other]: Closing): [Point, Point] => [midpoint(one[0], other[0]), midpoint(one[1], other[1])];

/** Whether the lines of a window or a screen lead from one end of an opening to the other. */
function isSpanned(closing: Closing, within: Walls["within"]): boolean {
  const [from, to] = ends(closing);
  const width = pointDistance(from, to);
  const thickness = pointDistance(closing[0][0], closing[1][0]);
  const measure = measureFrom(from, to);
  const reach = thickness / 2 + STRAY;
  const { x1, y1, x2, y2 } = rectFromPoints([from, to]);
  let [isWhole, spanned] = [false, 0];
  within(x1 - reach, y1 - reach, x2 + reach, y2 + reach, (line) => {
    const [a, b] = [measure(line[0]), measure(line[1])];
    if (Math.abs(a.off) > reach || Math.abs(a.off - b.off) > STRAY) return;
    const [low, high] = [Math.min(a.along, b.along), Math.max(a.along, b.along)];
    isWhole ||= Math.abs(low) <= 2 * STRAY && Math.abs(high - width) <= 2 * STRAY;
    // The face of a wall may run along an opening.
    if (Math.abs(a.off) <= 0.4 * thickness) spanned += Math.max(0, Math.min(high, width) - Math.max(low, 0));
  });
  return isWhole || spanned >= SPANNED * width;
}
