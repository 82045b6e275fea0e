import { type Band, heightOf, isRow, type LevelStack } from "./levelStacks";
import { MAX_COLUMNS, type TableLayout } from "./placeCells";
import { linesOfPieces } from "./placedPieces";
import { columnBordersOf, columnTexts, stretchesOf } from "./rowColumns";
import { withUnruledRows } from "./unruledRows";

/** In points: a row has at most so much more room round its text than those above it. */
const MORE_ROOM = 6;
/** Shares of the text's size. */
const LINE_PITCH = 1.2;
const MAX_TEXT_CHANGE = 1.15;
const MAX_OVERLAP = 0.2;
/** Of a row's height. */
const SAME_HEIGHT = 0.1;

/** The tables of a stack that have lines between their rows alone: how their texts stand tells their columns. */
export function rowTables({ from, to, bands }: LevelStack): TableLayout[] {
  return runsOfRows(bands).flatMap((rows) => {
    const borders = columnBordersOf(rows.map(({ pieces }) => pieces));
    if (rows.length < 2 || borders.length === 0 || borders.length >= MAX_COLUMNS) return [];
    const lefts = [from, ...borders, to];
    const contents = [withoutTitle(rows[0], lefts), ...rows.slice(1)].flatMap(({ top, bottom, pieces }) =>
      columnTexts(pieces, lefts).map(({ first, last, pieces: own }) => ({
        room: { x1: lefts[first], x2: lefts[last + 1], y1: top, y2: bottom },
        pieces: own,
      })),
    );
    const parted = withUnruledRows(contents);
    const tops = new Set(parted.flatMap(({ room }) => [room.y1, room.y2]));
    return { lefts, tops: [...tops].sort((a, b) => a - b), contents: parted };
  });
}

/** A title often stands above the heads of the columns, with no line between. */
function withoutTitle(row: Band, lefts: readonly number[]): Band {
  const [title, heads] = linesOfPieces(row.pieces);
  if (!heads) return row;
  const top = heads.top - heads.size;
  const above = row.pieces.filter(({ line }) => line.top === title.top);
  const [text, ...others] = columnTexts(above, lefts);
  const isTitle = others.length === 0 && text.last > text.first && title.top <= top + MAX_OVERLAP * heads.size;
  return isTitle ? { ...row, top, pieces: row.pieces.filter((piece) => !above.includes(piece)) } : row;
}

/** A row may have but one text: the name of a group within the table, or the total under its figures. */
function runsOfRows(bands: readonly Band[]): Band[][] {
  const runs: Band[][] = [];
  let run: Band[] = [];
  for (const [index, band] of bands.entries()) {
    const next = bands[index + 1];
    if (isBlankRow(band, next, run)) continue;
    if (run.length > 0 && spareRoom(band) > Math.max(...run.map(spareRoom)) + MORE_ROOM) run = [];
    const isFirst = run.length === 0;
    if (band.isParted || band.pieces.length === 0 || (isFirst && !isRow(band))) {
      run = [];
      continue;
    }
    if (!isRow(band) && !isGroupName(band, next, run) && !isTotal(band, run)) {
      run = [];
      continue;
    }
    if (isFirst) runs.push(run);
    run.push(band);
  }
  return runs;
}

/** It is there by the lines of its neighbours. */
function isBlankRow(band: Band, next: Band | undefined, run: readonly Band[]): boolean {
  const above = run.at(-1);
  if (!above || !next || band.isParted || next.isParted || band.pieces.length > 0 || !isRow(next)) return false;
  return Math.abs(heightOf(band) - heightOf(above)) <= SAME_HEIGHT * heightOf(above);
}

function isGroupName(band: Band, next: Band | undefined, run: readonly Band[]): boolean {
  return next !== undefined && !next.isParted && isRow(next) && sizeOf(band) <= MAX_TEXT_CHANGE * sizeOf(run[0]);
}

/** It stands under a text that isn't the first of its row. */
function isTotal({ pieces }: Band, run: readonly Band[]): boolean {
  const left = Math.min(...pieces.map(({ piece }) => piece.x));
  const ends = run.flatMap((row) => stretchesOf(row.pieces).map(([first]) => first.x2));
  return linesOfPieces(pieces).length === 1 && left > Math.max(...ends);
}

function sizeOf({ pieces }: Band): number {
  return Math.max(...pieces.map(({ line }) => line.size));
}

function spareRoom(band: Band): number {
  const lines = linesOfPieces(band.pieces);
  return heightOf(band) - lines.reduce((sum, { size }) => sum + LINE_PITCH * size, 0);
}
