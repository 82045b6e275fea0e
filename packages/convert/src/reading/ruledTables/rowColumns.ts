import { groupBy } from "@quorvel/core/groupBy";
import type { PlacedPiece } from "./placedPieces";

/** Shares of the text's size: a wider gap parts two columns, and texts that reach over each other by less stand apart. */
const COLUMN_GAP = 0.7;
const OVERLAP = 0.5;

/** Pieces of one line without wide gaps between them. */
interface Stretch {
  x1: number;
  x2: number;
  readonly size: number;
  readonly pieces: PlacedPiece[];
}

interface Column {
  x1: number;
  x2: number;
  /** The rows that have something in it. */
  readonly rows: Set<number>;
}

/** Where the columns of rows begin after the first one, when no lines stand between them. */
export function columnBordersOf(rows: readonly (readonly PlacedPiece[])[]): number[] {
  const lines = rows
    .flatMap((pieces, row) => stretchesOf(pieces).map((stretches) => ({ stretches, row })))
    // Narrow heads may touch each other: texts that stand alone tell more.
    .sort((a, b) => b.stretches.length - a.stretches.length || piecesIn(a.stretches) - piecesIn(b.stretches));
  const columns: Column[] = [];
  for (const { stretches, row } of lines) {
    for (const stretch of stretches) {
      // What lies over several columns is a title, or heads that touch each other.
      const parts = columnsOf(stretch, columns).length > 1 ? stretch.pieces.map(asStretch) : [stretch];
      for (const part of parts) {
        const touched = columnsOf(part, columns);
        const [column] = touched;
        if (!column) columns.push({ x1: part.x1, x2: part.x2, rows: new Set([row]) });
        else if (touched.length === 1) {
          column.x1 = Math.min(column.x1, part.x1);
          column.x2 = Math.max(column.x2, part.x2);
          column.rows.add(row);
        }
      }
    }
  }
  const joined = withoutHalves(columns.sort((a, b) => a.x1 - b.x1));
  return joined.slice(1).map(({ x1 }, before) => (joined[before].x2 + x1) / 2);
}

function piecesIn(stretches: readonly Stretch[]): number {
  return stretches.reduce((sum, { pieces }) => sum + pieces.length, 0);
}

export interface ColumnText {
  readonly first: number;
  readonly last: number;
  readonly pieces: readonly PlacedPiece[];
}

/** What stands in the columns of one row. */
export function columnTexts(pieces: readonly PlacedPiece[], lefts: readonly number[]): ColumnText[] {
  const texts: { first: number; last: number; pieces: PlacedPiece[] }[] = [];
  const add = (x1: number, x2: number, own: readonly PlacedPiece[]) => {
    let [first, last] = columnsUnder(x1, x2, own[0].line.size, lefts);
    const taken = [...own];
    // One text for several columns takes up what stands under or over it in them.
    for (const text of texts.filter((one) => one.first <= last && one.last >= first)) {
      [first, last] = [Math.min(first, text.first), Math.max(last, text.last)];
      taken.unshift(...text.pieces);
      texts.splice(texts.indexOf(text), 1);
    }
    texts.push({ first, last, pieces: taken });
  };
  for (const { x1, x2, size, pieces: own } of stretchesOf(pieces).flat()) {
    const isInOne = ({ piece }: PlacedPiece) => {
      const [first, last] = columnsUnder(piece.x, piece.x + piece.w, size, lefts);
      return first === last;
    };
    if (own.every(isInOne)) for (const placed of own) add(placed.piece.x, placed.piece.x + placed.piece.w, [placed]);
    else add(x1, x2, own);
  }
  return texts;
}

function columnsUnder(x1: number, x2: number, size: number, lefts: readonly number[]): [first: number, last: number] {
  const slack = Math.min(OVERLAP * size, (x2 - x1) / 3);
  const first = Math.max(
    0,
    lefts.findLastIndex((left) => left <= x1 + slack),
  );
  const last = lefts.findLastIndex((left) => left < x2 - slack);
  return [first, Math.max(first, Math.min(lefts.length - 2, last))];
}

/** Line by line. */
export function stretchesOf(pieces: readonly PlacedPiece[]): Stretch[][] {
  return Array.from(groupBy(pieces, ({ line }) => line).values(), (inLine) => {
    const stretches: Stretch[] = [];
    for (const placed of inLine.toSorted((a, b) => a.piece.x - b.piece.x)) {
      const last = stretches.at(-1);
      const own = asStretch(placed);
      if (last && own.x1 - last.x2 <= COLUMN_GAP * own.size) {
        last.x2 = Math.max(last.x2, own.x2);
        last.pieces.push(placed);
      } else stretches.push(own);
    }
    return stretches;
  });
}

function asStretch(placed: PlacedPiece): Stretch {
  const { piece, line } = placed;
  return { x1: piece.x, x2: piece.x + piece.w, size: line.size, pieces: [placed] };
}

/** The columns that it reaches into. */
function columnsOf({ x1, x2, size }: Stretch, columns: readonly Column[]): Column[] {
  return columns.filter((column) => {
    const slack = Math.min(OVERLAP * size, (x2 - x1) / 3, (column.x2 - column.x1) / 3);
    return x1 < column.x2 - slack && x2 > column.x1 + slack;
  });
}

/** A head that stands on the left, and figures on the right: neighbours of which no row has both are one column. */
function withoutHalves(columns: readonly Column[]): Column[] {
  const whole: Column[] = [];
  for (const column of columns) {
    const last = whole.at(-1);
    const haveBoth = last && [...column.rows].some((row) => last.rows.has(row));
    if (!last || haveBoth) whole.push({ ...column, rows: new Set(column.rows) });
    else {
      last.x2 = Math.max(last.x2, column.x2);
      for (const row of column.rows) last.rows.add(row);
    }
  }
  return whole;
}
