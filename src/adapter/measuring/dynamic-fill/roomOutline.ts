import { monotonicClock } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { polygonArea } from "@quorvel/core/geometry/polygon";
import { backedShare } from "./alongOutline";
import { countNotches, DEEPEST_FIXTURE, withoutRoundFixtures } from "./notches";
import { goesOnBehind, type Ring, type WallSegment } from "./rings";
import { findRoomByShape } from "./roomByShape";
import { findRoomByWeight } from "./roomByWeight";
import { GivenUp, type Room, type RoomSearch } from "./roomSearch";
import { largestRoomIn } from "./roomSizes";
import { finderOf, lightestWall, wallInkAround } from "./wallLines";

export interface RoomOptions {
  /** As for any closed outline, in page units. */
  readonly gap?: number;
  /** Of the building, at the page's scale. */
  readonly unitsPerMetre: number;
  readonly budgetMs: number;
}

type BackedRoom = Room & {
  /** How much of its outline has a wall behind it, from 0 to 1. */
  readonly backed: number;
  /** True for an outline that the person should check. */
  readonly isDoubtful: boolean;
};

/** Metres: the walls of a large room are no further off. */
const SIGHT = 15;
/** A room is looked for among the lines so near, in metres, and further off only where it isn't found whole. */
const FIRST_REACH = 6;
/** Metres: the swing of a door at the far side of a room. */
const JUST_BEYOND = 1;
/** So many times further: few drawings need a third look. */
const WIDER = 8;
/** Square metres: less may be the lining of a wall, and more is no bathtub that one of two outlines leaves out. */
const SMALLEST_FURNITURE = 0.3;
const LARGEST_FURNITURE = 1.5;
/** Rooms with walls behind less of their outline end at something else; a long side may be a thin partition. */
const SURELY_BACKED = 0.7;
/** Rooms with more corners that go inwards run round furniture: walls, pillars and the frames of doors make fewer. */
const MOST_NOTCHES = 14;
/** Of two outlines of a room that are backed about as much, one may leave out furniture as heavy as the walls. */
const ABOUT_AS_MUCH = 0.95;

/**
 * The room round a point, by its walls: the heavy lines of the drawing, closed where doors and windows stand in them, or,
 * where no other face of a wall stands behind these, whatever is as thin as a wall. Null where no room can be told so.
 */
export function findRoom(segments: readonly WallSegment[], point: Point, options: RoomOptions): BackedRoom | null {
  const { gap, unitsPerMetre: metre } = options;
  const end = monotonicClock() + options.budgetMs;
  const checkTime = () => {
    const left = end - monotonicClock();
    if (left <= 0) throw new GivenUp();
    return left;
  };
  const drawn = segments.filter(isDrawn);
  const heavy = wallInkAround(drawn, point, SIGHT * metre);
  if (!(heavy > 0)) return null;
  const pens = { heavy, lightest: lightestWall(drawn, heavy) };
  const common = { point, metre, gap, pens, largest: largestRoomIn(segments), checkTime };

  const searches: (RoomSearch & { readonly isWhole: boolean })[] = [];
  const look = (find: (search: RoomSearch) => Room | null): BackedRoom | null => {
    for (let wider = 0; ; wider++) {
      const reach = FIRST_REACH * WIDER ** wider * metre;
      if (!searches[wider]) {
        const near = linesNear(segments, point, reach + JUST_BEYOND * metre);
        const isWhole = near.length === segments.length;
        searches[wider] = { ...common, lines: near.filter(isDrawn), within: finderOf(near), isWhole };
      }
      const room = find(searches[wider]);
      // Of a room that reaches further, some walls may be missing.
      if (!searches[wider].isWhole && !(room && isWithinReach(room.ring, point, reach))) continue;
      if (!room) return null;
      const backed = backedShare(room.ring, searches[wider].within, metre);
      const ring = withoutRoundFixtures(room.ring, metre);
      // Where the walls are single lines, nothing is backed.
      const isOpen = backed > 0 && backed < SURELY_BACKED;
      const isDoubtful = room.isDoubtful || isOpen || countNotches(ring) > MOST_NOTCHES;
      return { ...room, ring, backed, isDoubtful };
    }
  };
  let byWeight: BackedRoom | null = null;
  try {
    byWeight = look(findRoomByWeight);
    // Pens don't tell the walls of every drawing.
    const byShape = look(findRoomByShape);
    return byWeight && byShape ? surerOf(byWeight, byShape, metre) : (byShape ?? byWeight);
  } catch (error) {
    if (error instanceof GivenUp) return byWeight;
    throw error;
  }
}

const isDrawn = ([, , , isDashed]: WallSegment) => !isDashed;

function linesNear(segments: readonly WallSegment[], { x, y }: Point, reach: number): WallSegment[] {
  return segments.filter(
    ([a, b]) =>
      Math.min(a.x, b.x) <= x + reach &&
      Math.max(a.x, b.x) >= x - reach &&
      Math.min(a.y, b.y) <= y + reach &&
      Math.max(a.y, b.y) >= y - reach,
  );
}

function isWithinReach(ring: Ring, { x, y }: Point, reach: number): boolean {
  return ring.every((corner) => Math.abs(corner.x - x) <= reach && Math.abs(corner.y - y) <= reach);
}

/**
 * Of the rooms that the weight of the lines and their shapes tell, the one to trust. Where they differ and both seem sure,
 * neither is.
 */
function surerOf(byWeight: BackedRoom, byShape: BackedRoom, metre: number): BackedRoom {
  const isWider = (one: Room, other: Room) => goesOnBehind(one.ring, other.ring, DEEPEST_FIXTURE * metre);
  const isSame = !isWider(byShape, byWeight) && !isWider(byWeight, byShape);
  const areSure = Math.min(byWeight.backed, byShape.backed) >= SURELY_BACKED;
  if (!isSame && byWeight.backed >= SURELY_BACKED) {
    return { ...byWeight, isDoubtful: byWeight.isDoubtful || areSure };
  }
  const leftOut = (polygonArea(byShape.ring) - polygonArea(byWeight.ring)) / metre ** 2;
  if (byShape.backed > byWeight.backed) {
    const isOther = areSure && Math.abs(leftOut) > LARGEST_FURNITURE;
    return { ...byShape, isDoubtful: byShape.isDoubtful || isOther };
  }
  const isFuller = leftOut > SMALLEST_FURNITURE;
  return isSame && isFuller && byShape.backed > ABOUT_AS_MUCH * byWeight.backed ? byShape : byWeight;
}
