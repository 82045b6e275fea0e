import { monotonicClock } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { polygonArea } from "@quorvel/core/geometry/polygon";
import { backedShare, isMadeOfCrossings } from "./alongOutline";
import { countNotches, DEEPEST_FIXTURE, leavesOutFurniture, withoutRoundFixtures } from "./notches";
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
  /** Whether a room has the area that is written in it; null where none is. */
  readonly hasWrittenArea?: (room: Room) => boolean | null;
}

type BackedRoom = Room & {
  /** How much of its outline has a wall behind it, from 0 to 1. */
  readonly backed: number;
  /** True where its lines may be no walls, or others may be some. */
  readonly isUnclear: boolean;
  /** True for one that runs round furniture. */
  readonly isRagged: boolean;
  /** True for an outline that the person should check. */
  readonly isDoubtful: boolean;
};

/** Metres: the walls of a large room are no further off. */
const SIGHT = 15;
/** A room is looked for among the lines so near, in metres, and further off only where it isn't found whole. */
const FIRST_REACH = 6;
/** Metres: the swing of a door at the far side of a room. */
const JUST_BEYOND = 1;
/** So many times further at each look: a large room is told by its walls, and not by all lines of a busy sheet. */
const WIDER = 2.5;
/** Square metres: less may be the lining of a wall. */
const SMALLEST_FURNITURE = 0.3;
/** Rooms with walls behind less of their outline end at something else; a long side may be a thin partition. */
const SURELY_BACKED = 0.7;
/** Heavy lines with a wall behind nearly all of them are the room's, whatever its shape tells. */
const WHOLLY_BACKED = 0.9;
/** Rooms with more corners that go inwards run round furniture: walls, pillars and the frames of doors make fewer. */
const MOST_NOTCHES = 14;
/** Two ways to find a room that differ by no more than this part of it have found the same. */
const SAME_AREA = 0.02;
/** Of two outlines of a room that are backed about as much, one may leave out furniture as heavy as the walls. */
const ABOUT_AS_MUCH = 0.95;

/**
 * The room round a point, by its walls: the heavy lines of the drawing, closed where doors and windows stand in them, or,
 * where no other face of a wall stands behind these, whatever is as thin as a wall. Null where no room can be told so.
 */
export function findRoom(segments: readonly WallSegment[], point: Point, options: RoomOptions): BackedRoom | null {
  const { gap, unitsPerMetre: metre, hasWrittenArea = () => null } = options;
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
  const common = { point, metre, gap, pens, largest: largestRoomIn(segments), hasWrittenArea, checkTime };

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
      const { within } = searches[wider];
      const backed = backedShare(room.ring, within, metre);
      const ring = withoutRoundFixtures(room.ring, metre);
      // Where the walls are single lines, nothing is backed.
      const isOpen = backed > 0 && backed < SURELY_BACKED;
      const isUnclear = room.isDoubtful === true || isMadeOfCrossings(ring, within);
      const isRagged = countNotches(ring) > MOST_NOTCHES || leavesOutFurniture(ring, within, metre);
      return { ...room, ring, backed, isUnclear, isRagged, isDoubtful: isUnclear || isOpen || isRagged };
    }
  };
  let byWeight: BackedRoom | null = null;
  try {
    byWeight = look(findRoomByWeight);
    if (byWeight && hasWrittenArea(byWeight)) return byWeight;
    // Pens don't tell the walls of every drawing.
    const byShape = look(findRoomByShape);
    if (byShape && hasWrittenArea(byShape)) return byShape;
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
 * Of the rooms that the weight of the lines and their shapes tell, the one to trust. Where both tell the same, it is sure;
 * where they differ, only one that has walls all round, or that holds the furniture which the other leaves out.
 */
function surerOf(byWeight: BackedRoom, byShape: BackedRoom, metre: number): BackedRoom {
  const isWider = (one: Room, other: Room) => goesOnBehind(one.ring, other.ring, DEEPEST_FIXTURE * metre);
  const isSame = !isWider(byShape, byWeight) && !isWider(byWeight, byShape);
  const leftOut = polygonArea(byShape.ring) - polygonArea(byWeight.ring);
  if (isSame && Math.abs(leftOut) <= SAME_AREA * polygonArea(byWeight.ring)) {
    return { ...byWeight, isDoubtful: byWeight.isUnclear || (byWeight.isRagged && byShape.isRagged) };
  }
  if (byWeight.backed >= Math.max(WHOLLY_BACKED, byShape.backed) && !byWeight.isDoubtful) return byWeight;
  const isFuller = isSame && leftOut > SMALLEST_FURNITURE * metre ** 2;
  if (isFuller && byWeight.isRagged && byShape.backed > ABOUT_AS_MUCH * byWeight.backed) return byShape;
  const isMoreRagged = byShape.isRagged && !byWeight.isRagged;
  const isShapeSurer = !isMoreRagged && byShape.backed > byWeight.backed && (isSame || byWeight.backed < SURELY_BACKED);
  return { ...(isShapeSurer || isFuller ? byShape : byWeight), isDoubtful: true };
}
