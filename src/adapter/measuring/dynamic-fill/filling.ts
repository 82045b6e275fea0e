import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance, scalePoint } from "@quorvel/core/geometry/point";
import { polygonArea } from "@quorvel/core/geometry/polygon";
import { type FoundOutline, findClosedOutline } from "./closedOutline";
import { countNotches } from "./notches";
import { type FoundRing, type Ring, runsThrough, segmentsOfRing, type WallSegment } from "./rings";
import { findRoom } from "./roomOutline";
import { isTooLarge, isTooSmallForRoom, largestRoomIn } from "./roomSizes";
import { withoutLetters } from "./withoutLetters";

export type Filling = FoundRing & {
  readonly islands?: readonly Ring[];
  /** True for an outline that hardly is what the person meant. */
  readonly isDoubtful?: boolean;
};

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
  /** How many points a page unit is. */
  readonly userUnit?: number;
}

/** How long a room and any other outline may be looked for, in ms. */
export interface FillBudget {
  readonly room: number;
  readonly outline: number;
}

type Outline = Extract<FoundOutline, { ok: true }>;

/** Shorter lines, in page units, aren't drawn on: they round a corner. */
const SHORTEST_DRAWN_ON = 5;
const MOST_DRAWN_ON = 3000;
/** Longer lines may also join what only points at each other, such as arrows. */
const MUCH_SMALLER = 0.5;

/** The thick lines of tables are drawn as bodies, which have no loose ends where they stop short of each other. */
function outlineAmong(lines: readonly WallSegment[], { x, y }: Point, gap: number, budgetMs: number): FoundOutline {
  const found = findClosedOutline(lines, x, y, { gap, budgetMs });
  if (!(gap > 0) || (found.ok ? lines.length > MOST_DRAWN_ON : found.problem !== "none")) return found;
  const longer = lines.map((line) => drawnOn(line, gap));
  const closed = findClosedOutline(longer, x, y, { gap, budgetMs, maxSegments: MOST_DRAWN_ON });
  if (!found.ok) return closed;
  return closed.ok && polygonArea(closed.ring) < MUCH_SMALLER * polygonArea(found.ring) ? closed : found;
}

/** A line that is longer at both ends. */
function drawnOn(line: WallSegment, by: number): WallSegment {
  const [from, to] = line;
  const length = pointDistance(from, to);
  if (length < SHORTEST_DRAWN_ON) return line;
  const [dx, dy] = [((to.x - from.x) * by) / length, ((to.y - from.y) * by) / length];
  return [
    { x: from.x - dx, y: from.y - dy },
    { x: to.x + dx, y: to.y + dy },
  ];
}

/** What covers more of the drawing than any room and has more islands than this is the frame of the sheet. */
const MOST_ISLANDS = 6;
/** Outlines with more corners that go inwards run round doors and furniture. */
const MOST_NOTCHES = 5;

const isFrame = ({ ring, islands }: Outline, lines: readonly WallSegment[]) =>
  islands.length > MOST_ISLANDS && isTooLarge(ring, largestRoomIn(lines));

const isRagged = (ring: Ring) => countNotches(ring) > MOST_NOTCHES;

/** The room, or else the smallest closed outline, round a point. */
export function findFilling({ userUnit = 1, ...search }: FillSearch, budget: FillBudget): Filling {
  if (userUnit === 1) return fillingInPoints(search, budget);
  const found = fillingInPoints(inPoints(search, userUnit), budget);
  if (!found.ok) return found;
  const onPage = (ring: Ring) => scaledRing(ring, 1 / userUnit);
  return { ...found, ring: onPage(found.ring), ...(found.islands && { islands: found.islands.map(onPage) }) };
}

const scaledRing = (ring: Ring, factor: number): Ring => ring.map((point) => scalePoint(point, factor));

/** What is too short or too near to be a wall is told by its size on paper. */
function inPoints({ point, lines, rings, shape, gap, unitsPerMetre }: FillSearch, userUnit: number): FillSearch {
  return {
    point: scalePoint(point, userUnit),
    lines: lines.map(([from, to, ...pen]) => [scalePoint(from, userUnit), scalePoint(to, userUnit), ...pen]),
    rings: rings.map((ring) => scaledRing(ring, userUnit)),
    shape: shape.ok ? { ...shape, ring: scaledRing(shape.ring, userUnit) } : shape,
    gap: gap * userUnit,
    unitsPerMetre: unitsPerMetre === null ? null : unitsPerMetre * userUnit,
  };
}

function fillingInPoints(search: FillSearch, budget: FillBudget): Filling {
  const { point, rings, shape, gap, unitsPerMetre } = search;
  const lines = withoutLetters(search.lines, unitsPerMetre);
  const roomAmong = (segments: readonly WallSegment[]) =>
    unitsPerMetre === null ? null : findRoom(segments, point, { gap, unitsPerMetre, budgetMs: budget.room });
  const smallerOf = (outline: Filling) =>
    shape.ok && outline.ok && polygonArea(shape.ring) < polygonArea(outline.ring) ? shape : outline;

  const room = roomAmong(lines);
  // With the areas of the rooms beside it, it would grow into the doors between them.
  if (room && !rings.some((ring) => runsThrough(ring, room.ring))) return smallerOf(room);
  const segments = rings.length === 0 ? lines : [...lines, ...rings.flatMap(segmentsOfRing)];
  const part = segments === lines ? null : roomAmong(segments);
  if (part) return smallerOf(part);

  const outline = outlineAmong(segments, point, gap, budget.outline);
  if (!outline.ok) return shape.ok || outline.problem !== "too-complex" ? shape : outline;
  if (isFrame(outline, lines)) return shape;
  const isTiny = unitsPerMetre !== null && isTooSmallForRoom(outline.ring, unitsPerMetre);
  return smallerOf({ ...outline, isDoubtful: isTiny || isRagged(outline.ring) });
}
