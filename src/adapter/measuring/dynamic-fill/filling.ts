import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance, scalePoint } from "@quorvel/core/geometry/point";
import { polygonArea } from "@quorvel/core/geometry/polygon";
import { transformRect } from "@quorvel/core/geometry/rect";
import { isMadeOfCrossings } from "./alongOutline";
import { type FoundOutline, findClosedOutline } from "./closedOutline";
import { holdsText, isLooseFrame, linesBeside, linesRound, withoutLabels } from "./labelFrames";
import { countNotches, leavesOutFurniture } from "./notches";
import { type FoundRing, type Ring, runsThrough, segmentsOfRing, type WallSegment } from "./rings";
import { findRoom } from "./roomOutline";
import type { Room } from "./roomSearch";
import { isTooLarge, isTooSmallForRoom, largestRoomIn } from "./roomSizes";
import { finderOf, THINNEST_WALL } from "./wallLines";
import { withoutDimensions } from "./withoutDimensions";
import { withoutLetters } from "./withoutLetters";
import { hasWrittenArea, type SheetText, writtenAreas } from "./writtenAreas";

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
  /** Of the sheet: rooms often have their area written in them. */
  readonly texts?: readonly SheetText[];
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

/** Whether an outline that was found without looking for walls hardly is one of a room. */
function isDoubtfulRoom(ring: Ring, lines: readonly WallSegment[], metre: number): boolean {
  const within = finderOf(linesRound(ring, lines, metre));
  return isTooSmallForRoom(ring, metre) || isMadeOfCrossings(ring, within) || leavesOutFurniture(ring, within, metre);
}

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
function inPoints({ point, lines, rings, shape, gap, unitsPerMetre, texts }: FillSearch, userUnit: number): FillSearch {
  return {
    point: scalePoint(point, userUnit),
    lines: linesInPoints(lines, userUnit),
    rings: rings.map((ring) => scaledRing(ring, userUnit)),
    shape: shape.ok ? { ...shape, ring: scaledRing(shape.ring, userUnit) } : shape,
    gap: gap * userUnit,
    unitsPerMetre: unitsPerMetre === null ? null : unitsPerMetre * userUnit,
    texts: texts?.map(({ text, box }) => ({ text, box: transformRect([userUnit, 0, 0, userUnit, 0, 0], box) })),
  };
}

/** A sheet's lines, and what is told of them, serve for one room after the other. */
const scaledLines = new WeakMap<readonly WallSegment[], readonly WallSegment[]>();

function linesInPoints(lines: readonly WallSegment[], userUnit: number): readonly WallSegment[] {
  const scaled =
    scaledLines.get(lines) ??
    lines.map(([from, to, ...pen]): WallSegment => [scalePoint(from, userUnit), scalePoint(to, userUnit), ...pen]);
  scaledLines.set(lines, scaled);
  return scaled;
}

function fillingInPoints(search: FillSearch, budget: FillBudget): Filling {
  const { point, shape, unitsPerMetre, texts = [] } = search;
  const written = unitsPerMetre === null ? [] : writtenAreas(texts);
  const check = ({ ring, islands = [] }: Extract<Filling, { ok: true }>): boolean | null => {
    const area = islands.reduce((left, island) => left - polygonArea(island), polygonArea(ring));
    return hasWrittenArea({ ring, area: area / unitsPerMetre! ** 2 }, point, written);
  };
  const found = withoutLabels(fillingBesideLabels(search, budget, check), texts);
  if (!found.ok || (shape.ok && found.ring === shape.ring)) return found;
  const isRight = check(found);
  return isRight === null ? found : { ...found, isDoubtful: !isRight };
}

type CheckArea = (room: Room) => boolean | null;

/** People press on the number of a room to fill it, which may stand in a frame. */
function fillingBesideLabels(search: FillSearch, budget: FillBudget, hasWrittenArea: CheckArea): Filling {
  const { unitsPerMetre, shape, texts = [] } = search;
  const { lines, letters } = withoutNotes(search.lines, unitsPerMetre);
  const found = likelyFilling({ ...search, lines }, budget, hasWrittenArea);
  if (!found.ok || unitsPerMetre === null || (shape.ok && found.ring === shape.ring)) return found;
  if (!isLooseFrame(found.ring, lines, unitsPerMetre)) return found;
  const doubtful = { ...found, isDoubtful: true };
  if (!holdsText(found.ring, texts, letters)) return doubtful;
  const room = likelyFilling({ ...search, lines: linesBeside(found.ring, lines) }, budget, hasWrittenArea);
  return room.ok ? room : doubtful;
}

interface Notes {
  readonly lines: readonly WallSegment[];
  readonly letters: readonly WallSegment[];
}

/** What was told of a sheet's lines: people fill one room after the other. */
const known = new WeakMap<readonly WallSegment[], Notes & { readonly unitsPerMetre: number | null }>();

/** The lines of the building itself, and the letters that are drawn as lines. */
function withoutNotes(drawn: readonly WallSegment[], unitsPerMetre: number | null): Notes {
  const before = known.get(drawn);
  if (before?.unitsPerMetre === unitsPerMetre) return before;
  const thinnestWall = unitsPerMetre === null ? 1 : THINNEST_WALL * unitsPerMetre;
  const undimensioned = withoutDimensions(drawn, thinnestWall);
  const lines = withoutLetters(undimensioned, thinnestWall);
  const kept = new Set(lines);
  const notes = { lines, letters: undimensioned.filter((line) => !kept.has(line)), unitsPerMetre };
  known.set(drawn, notes);
  return notes;
}

function likelyFilling(search: FillSearch, budget: FillBudget, hasWrittenArea: CheckArea): Filling {
  const { point, lines, rings, shape, gap, unitsPerMetre } = search;
  const roomAmong = (segments: readonly WallSegment[]) =>
    unitsPerMetre === null
      ? null
      : findRoom(segments, point, { gap, unitsPerMetre, budgetMs: budget.room, hasWrittenArea });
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
  const isNoRoom = unitsPerMetre !== null && isDoubtfulRoom(outline.ring, segments, unitsPerMetre);
  return smallerOf({ ...outline, isDoubtful: isNoRoom || isRagged(outline.ring) });
}
