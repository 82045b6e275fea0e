import { polygonArea } from "@quorvel/core/geometry/polygon";
import { rectArea, rectFromPoints } from "@quorvel/core/geometry/rect";
import type { Ring, WallSegment } from "./rings";
import type { RoomSearch } from "./roomSearch";
import { boxRoundLines } from "./wallLines";

/** Square metres: a shaft. */
const SMALLEST_ROOM = 0.3;
/** An outline that covers more of the drawing is its frame, or a whole building. */
const MOST_OF_DRAWING = 0.5;

/** `metre` is told in page units. */
export function isTooSmallForRoom(ring: Ring, metre: number): boolean {
  return polygonArea(ring) < SMALLEST_ROOM * metre ** 2;
}

/** How large the box round a room can be, in square page units. */
export function largestRoomIn(drawing: readonly WallSegment[]): number {
  return MOST_OF_DRAWING * rectArea(boxRoundLines(drawing));
}

export function isTooLarge(ring: Ring, largest: number): boolean {
  return rectArea(rectFromPoints(ring)) > largest;
}

export function isRoom(ring: Ring, { metre, largest }: Pick<RoomSearch, "metre" | "largest">): boolean {
  return !isTooSmallForRoom(ring, metre) && !isTooLarge(ring, largest);
}
