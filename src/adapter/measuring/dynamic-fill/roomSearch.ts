import type { Point } from "@quorvel/core/geometry/geometry";
import type { FoundOutline } from "./closedOutline";
import type { WallSegment } from "./rings";
import type { Walls } from "./wallLines";

export type Room = Extract<FoundOutline, { ok: true }> & {
  /** True where something else that is drawn may bound the room instead. */
  readonly isDoubtful?: boolean;
};

/** Where a room is looked for, and how. Lengths are in page units. */
export interface RoomSearch {
  readonly point: Point;
  /** But for those in dashes. */
  readonly lines: readonly WallSegment[];
  /** Finds all lines: dashes show what lies above or below, which is no wall, but it may span an opening. */
  readonly within: Walls["within"];
  readonly metre: number;
  /** As for any closed outline. */
  readonly gap?: number;
  readonly pens: Pens;
  /** How large the box round a room can be, as an area. */
  readonly largest: number;
  /** Whether a room has the area that is written in it; null where none is. */
  readonly hasWrittenArea: (room: Room) => boolean | null;
  /** Gives the milliseconds that are left, and throws `GivenUp` when none are. */
  readonly checkTime: () => number;
}

/** How the whole drawing is drawn. */
export interface Pens {
  /** The weight of the heaviest lines that stand all round the point. */
  readonly heavy: number;
  /** Lighter lines are no walls. */
  readonly lightest: number;
}

export class GivenUp extends Error {}
