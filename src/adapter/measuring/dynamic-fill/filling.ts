import { type Point, polygonArea } from "@quorvel/core/geometry";
import { findClosedOutline } from "./closedOutline";
import { type FoundRing, type Ring, runsThrough, segmentsOfRing, type WallSegment } from "./rings";
import { findRoom } from "./roomOutline";

export type Filling = FoundRing & { readonly islands?: readonly Ring[] };

/** What an area is looked for in. */
export interface FillSearch {
  readonly point: Point;
  /** Of the drawing itself. */
  readonly lines: readonly WallSegment[];
  /** Of the closed markups, and the smallest of them round the point. */
  readonly rings: readonly Ring[];
  readonly shape: FoundRing;
  /** In page units. */
  readonly gap: number;
  /** Null without a scale. */
  readonly unitsPerMetre: number | null;
}

/** How long a room and any other outline may be looked for, in ms. */
export interface FillBudget {
  readonly room: number;
  readonly outline: number;
}

/** The room, or else the smallest closed outline, round a point. */
export function findFilling(
  { point, lines, rings, shape, gap, unitsPerMetre }: FillSearch,
  budget: FillBudget,
): Filling {
  const roomAmong = (segments: readonly WallSegment[]) =>
    unitsPerMetre === null ? null : findRoom(segments, point, { gap, unitsPerMetre, budgetMs: budget.room });
  const room = roomAmong(lines);
  // With the areas of the rooms beside it, it would grow into the doors between them.
  const isAlone = room !== null && !rings.some((ring) => runsThrough(ring, room.ring));
  const segments = isAlone ? lines : [...lines, ...rings.flatMap(segmentsOfRing)];
  const outline = isAlone
    ? room
    : (roomAmong(segments) ?? findClosedOutline(segments, point.x, point.y, { gap, budgetMs: budget.outline }));
  if (!outline.ok) return shape.ok || outline.problem !== "too-complex" ? shape : outline;
  return shape.ok && polygonArea(shape.ring) < polygonArea(outline.ring) ? shape : outline;
}
