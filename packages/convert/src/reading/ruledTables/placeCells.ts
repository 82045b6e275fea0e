import { clamp } from "@quorvel/core/geometry/numbers";
import type { PlacedPiece } from "./placedPieces";
import type { Room } from "./rooms";

/** A part of a table and what stands in it. */
export interface CellContent {
  readonly room: Room;
  readonly pieces: readonly PlacedPiece[];
}

/** Cells with their places on the page, and the borders of all of them. */
export interface TableLayout {
  readonly lefts: readonly number[];
  readonly tops: readonly number[];
  readonly contents: readonly CellContent[];
}

/** The most that a spreadsheet and a text document take both. */
export const MAX_COLUMNS = 63;

/** In points: borders so close to each other are one. */
export const SAME_BORDER = 4.5;

/** Where a cell begins, counted from 0, and how many rows and columns it covers. */
export interface CellPlace {
  readonly row: number;
  readonly column: number;
  readonly rows: number;
  readonly columns: number;
}

export type PlacedCell = CellPlace & { readonly pieces: PlacedPiece[] };

/** Gives each place of a table exactly one cell, row by row. */
export function placeCells(
  contents: readonly CellContent[],
  lefts: readonly number[],
  tops: readonly number[],
): PlacedCell[] {
  const owners = tops.slice(1).map(() => lefts.slice(1).map((): PlacedCell | null => null));
  // Those with text come first: of two that lie over each other the empty one gives way.
  for (const { room, pieces } of contents.toSorted((a, b) => b.pieces.length - a.pieces.length)) {
    const [column, end] = reachOf(lefts, room.x1, room.x2);
    const [row, bottom] = reachOf(tops, room.y1, room.y2);
    const places = owners.slice(row, bottom).flatMap((owned) => owned.slice(column, end));
    const other = places.find((owner) => owner !== null);
    if (other) {
      other.pieces.push(...pieces);
      continue;
    }
    const cell = { row, column, rows: bottom - row, columns: end - column, pieces: [...pieces] };
    for (const owned of owners.slice(row, bottom)) owned.fill(cell, column, end);
  }
  const cells = owners.flatMap((owned, row) =>
    owned.map((cell, column): PlacedCell => cell ?? { row, column, rows: 1, columns: 1, pieces: [] }),
  );
  return [...new Set(cells)];
}

/** Between which borders something stands; what lies within one place has all of it. */
function reachOf(borders: readonly number[], from: number, to: number): [start: number, end: number] {
  const [start, end] = [nearestBorder(borders, from), nearestBorder(borders, to)];
  if (end > start) return [start, end];
  const inside = clamp(
    borders.findLastIndex((border) => border <= (from + to) / 2),
    0,
    borders.length - 2,
  );
  return [inside, inside + 1];
}

function nearestBorder(borders: readonly number[], place: number): number {
  let nearest = 0;
  for (const [index, border] of borders.entries())
    if (Math.abs(border - place) < Math.abs(borders[nearest] - place)) nearest = index;
  return nearest;
}
