import { rectFromPoints, rectsIntersect } from "@quorvel/core/geometry/rect";
import { findClosedOutline } from "./closedOutline";
import { isOpening, type Opening, possibleOpenings } from "./openings";
import type { WallSegment } from "./rings";
import type { Room, RoomSearch } from "./roomSearch";
import { isTooLarge, isTooSmallForRoom } from "./roomSizes";
import type { Walls } from "./wallLines";

/** Metres: a window front, a door, and an outer wall. */
const WIDEST_OPENING = 5;
const WIDEST_DOOR = 1.3;
export const THICKEST_WALL = 0.6;

export interface WallSearch extends RoomSearch {
  /** The long sides of open doors: no wall goes on beyond them. */
  readonly leaves: ReadonlySet<WallSegment>;
}

/**
 * The room round the point by these walls, with their openings closed where lines from a weight on show what fills them.
 * To test an opening takes long, so only those that stand at an outline are: the ones that are none make way for a larger
 * outline.
 */
export function outlineOfWalls(walls: Walls, clearInk: number, search: WallSearch): Room | null {
  const { point, metre, within, leaves, gap, largest, checkTime } = search;
  const sizes = {
    widest: WIDEST_OPENING * metre,
    widestDoor: WIDEST_DOOR * metre,
    thickestWall: THICKEST_WALL * metre,
    clearInk,
  };
  const isReal = (opening: Opening) => {
    checkTime();
    return isOpening(opening, walls, within, sizes);
  };
  const outlineWith = (openings: readonly Opening[]): Room | null => {
    const found = findClosedOutline([...walls.lines, ...openings], point.x, point.y, { gap, budgetMs: checkTime() });
    return found.ok && !isTooLarge(found.ring, largest) ? found : null;
  };
  const possible = possibleOpenings(walls, leaves, sizes, checkTime);
  const smallest = outlineWith(possible);
  if (!smallest) return null;
  const box = rectFromPoints(smallest.ring);
  const isNear = (opening: Opening) => rectsIntersect(box, rectFromPoints(opening));
  const [near, others] = [possible.filter(isNear), possible.filter((opening) => !isNear(opening))];
  const real = near.filter(isReal);
  const room = real.length === near.length ? smallest : outlineWith([...real, ...others.filter(isReal)]);
  return room && !isTooSmallForRoom(room.ring, metre) ? room : null;
}
