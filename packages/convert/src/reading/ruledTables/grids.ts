import { groupBy } from "@quorvel/core/groupBy";
import type { PageSegments } from "../segments";
import type { LevelStack } from "./levelStacks";
import { type CellContent, MAX_COLUMNS, SAME_BORDER, type TableLayout } from "./placeCells";
import { linesOfPieces, type PlacedPiece } from "./placedPieces";
import { isSameColumn, isSameRow, type Room, Rooms } from "./rooms";
import { stretchesOf } from "./rowColumns";
import { withUnruledRows } from "./unruledRows";
import type { LinePlace } from "./wholeLines";

/** Shares of the text's size: what is higher is a part of the drawing that happens to be framed. */
const HIGHEST_CELL = 30;
/** A cell has room for its lines and some more, or one beside it has; the rooms of a plan have much more. */
const LINE_ROOM = 1.5;
const SPARE_ROOM = 2.5;
/** Beside each other in one cell, and apart under each other. */
const MAX_TEXTS = 2;
const WIDE_GAP = 2.5;
const MAX_WIDE_GAPS = 1;
const MAX_ROOMS = 20_000;
/** Of a drawing's own squares few have text. */
const LEAST_FILLED = 0.3;
const MAX_ROOMY = 0.4;
/** An empty cell is at most so many times as high as the one beside it. */
const EMPTY_HEIGHT = 3;

/** The tables that have lines round their cells, or between their columns at least. */
export function grids(
  { level, upright }: PageSegments,
  stacks: readonly LevelStack[],
  pieces: readonly PlacedPiece[],
): TableLayout[] {
  const sides = stacks.map(openSides);
  const rooms = new Rooms(
    [...level.all, ...sides.flatMap((side) => side.level)],
    [...upright.all, ...sides.flatMap((side) => side.upright)],
  );
  const byRoom = groupBy(pieces, ({ x, y }) => rooms.at(x, y));
  const filled = [...byRoom].flatMap(([room, inside]) => (isPartOfDrawing(room, inside) ? [] : [room]));
  const isEmpty = (room: Room) => !byRoom.has(room);
  return neighbourhoods(filled, isEmpty, rooms).flatMap(
    (group) => gridOf(group.map((room) => ({ room, pieces: byRoom.get(room) ?? [] }))) ?? [],
  );
}

/** Frames and walls close in on labels that stand here and there. */
function isPartOfDrawing(room: Room, pieces: readonly PlacedPiece[]): boolean {
  const lines = linesOfPieces(pieces);
  const wideGaps = lines.slice(1).filter(({ top, size }, above) => top - lines[above].top > WIDE_GAP * size);
  return (
    room.y2 - room.y1 > HIGHEST_CELL * lines[0].size ||
    wideGaps.length > MAX_WIDE_GAPS ||
    stretchesOf(pieces).some((line) => line.length > MAX_TEXTS)
  );
}

/** Tables with lines between their columns often have none at their outer sides. */
function openSides({ from, to, bands }: LevelStack): { readonly level: LinePlace[]; readonly upright: LinePlace[] } {
  const parted = bands.filter(({ isParted }) => isParted);
  return {
    level: [bands[0].top, bands.at(-1)!.bottom].map((at) => ({ at, from, to })),
    upright: parted.flatMap(({ top, bottom }) => [from, to].map((at) => ({ at, from: top, to: bottom }))),
  };
}

/** Rooms that share borders, with the empty ones that continue their rows and columns. */
function neighbourhoods(filled: readonly Room[], isEmpty: (room: Room) => boolean, rooms: Rooms): Room[][] {
  const texts = new Set(filled);
  const links = new Map<Room, Room[]>();
  const waiting = [...texts];
  for (let room = waiting.pop(); room && links.size < MAX_ROOMS; room = waiting.pop()) {
    if (links.has(room)) continue;
    const next = rooms.neighbours(room).filter((one) => texts.has(one) || (isEmpty(one) && goesOn(room, one)));
    links.set(room, next);
    waiting.push(...next);
  }
  // A wide cell finds but one of those under it, which find it in turn.
  for (const [room, next] of links) for (const one of next) links.get(one)?.push(room);

  const seen = new Set<Room>();
  return [...links.keys()].flatMap((start) => {
    if (seen.has(start)) return [];
    const group: Room[] = [];
    const open = [start];
    for (let room = open.pop(); room; room = open.pop()) {
      if (seen.has(room)) continue;
      seen.add(room);
      group.push(room);
      open.push(...(links.get(room) ?? []));
    }
    return [group];
  });
}

function goesOn(room: Room, next: Room): boolean {
  if (isSameRow(room, next)) return true;
  return isSameColumn(room, next) && next.y2 - next.y1 <= EMPTY_HEIGHT * (room.y2 - room.y1);
}

/** Null for rooms that make no table. */
function gridOf(rooms: readonly CellContent[]): TableLayout | null {
  const contents = withoutWideEnds(rooms);
  const filled = contents.filter(({ pieces }) => pieces.length > 0);
  if (filled.length < 2 || filled.length < LEAST_FILLED * contents.length) return null;
  const snug = filled.filter(isSnug);
  const roomy = filled.filter(({ room }) => !snug.some((cell) => isSameRow(cell.room, room)));
  if (roomy.length > MAX_ROOMY * filled.length) return null;
  const rows = withUnruledRows(contents);
  const tops = bordersOf(rows.map((row) => sideOf(row, "y", "x")));
  const lefts = bordersOf(rows.map((row) => sideOf(row, "x", "y")));
  const isTable = lefts.length <= MAX_COLUMNS + 1 && (tops.length > 2 || filled.length > 2);
  return isTable ? { lefts, tops, contents: rows } : null;
}

/** Notes, keys and titles often lie above and under a table, as wide as all of it. */
function withoutWideEnds(contents: readonly CellContent[]): readonly CellContent[] {
  const [x1, x2] = [Math.min(...contents.map(({ room }) => room.x1)), Math.max(...contents.map(({ room }) => room.x2))];
  const isWide = ({ room }: CellContent) => room.x1 - x1 <= SAME_BORDER && x2 - room.x2 <= SAME_BORDER;
  const inner = contents.filter((content) => !isWide(content));
  if (inner.length === 0) return contents;
  const [top, bottom] = [Math.min(...inner.map(({ room }) => room.y1)), Math.max(...inner.map(({ room }) => room.y2))];
  return contents.filter(({ room }) => room.y2 > top + SAME_BORDER && room.y1 < bottom - SAME_BORDER);
}

function isSnug({ room, pieces }: CellContent): boolean {
  const lines = linesOfPieces(pieces);
  return room.y2 - room.y1 <= (LINE_ROOM * lines.length + SPARE_ROOM) * lines[0].size;
}

/** A room in one direction, and how far it reaches along the borders. */
interface Side {
  readonly from: number;
  readonly to: number;
  readonly start: number;
  readonly end: number;
  readonly isFilled: boolean;
}

function sideOf({ room, pieces }: CellContent, across: "x" | "y", along: "x" | "y"): Side {
  return {
    ...{ from: room[`${across}1`], to: room[`${across}2`] },
    ...{ start: room[`${along}1`], end: room[`${along}2`] },
    isFilled: pieces.length > 0,
  };
}

/** Lines of a symbol in a cell are no borders: these part texts, or run through half of the table. */
function bordersOf(sides: readonly Side[]): number[] {
  const places: number[] = [];
  for (const place of sides.flatMap(({ from, to }) => [from, to]).sort((a, b) => a - b))
    if (places.length === 0 || place - places.at(-1)! > SAME_BORDER) places.push(place);
  const length = Math.max(...sides.map(({ end }) => end)) - Math.min(...sides.map(({ start }) => start));
  return places.filter((place, index) => {
    if (index === 0 || index === places.length - 1) return true;
    const isHere = (at: number) => at >= place && at - place <= SAME_BORDER;
    const [before, after] = [sides.filter(({ to }) => isHere(to)), sides.filter(({ from }) => isHere(from))];
    const reach = (all: readonly Side[]) => all.reduce((sum, { start, end }) => sum + end - start, 0);
    if (Math.max(reach(before), reach(after)) >= length / 2) return true;
    return before.some(
      (one) => one.isFilled && after.some((other) => other.isFilled && other.start < one.end && other.end > one.start),
    );
  });
}
