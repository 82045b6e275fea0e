import type { RuledCell, RuledTable } from "./ruledTables";

export interface CellAlignment {
  readonly across: "left" | "center" | "right";
  /** From the left side of the cell to its text, in points. */
  readonly indent: number;
}

/** Shares of the text's size: what reaches above and below the line that letters stand on, and what counts as the middle. */
const ASCENT = 0.75;
const DESCENT = 0.2;
const MIDDLE = 0.6;
const SAME_EDGE = 0.1;

/** Where between the sides of its cell a text stands. */
export function cellAlignment(table: RuledTable, cell: RuledCell): CellAlignment {
  const { before, after } = roomBeside(table, cell);
  const near = MIDDLE * cell.lines[0].size;
  const isCentred = Math.abs(before - after) <= near && before > near;
  const across = (isCentred && sharedEdge(table, cell)) || (isCentred ? "center" : after < before ? "right" : "left");
  return { across, indent: Math.max(0, before) };
}

export function alignmentDown({ tops }: RuledTable, { row, rows, lines }: RuledCell): "top" | "center" | "bottom" {
  const [first, last] = [lines[0], lines.at(-1)!];
  const above = first.top - ASCENT * first.size - tops[row];
  const below = tops[row + rows] - last.top - DESCENT * last.size;
  if (Math.abs(above - below) <= MIDDLE * first.size) return "center";
  return below < above ? "bottom" : "top";
}

function roomBeside({ lefts }: RuledTable, { column, columns, lines }: RuledCell) {
  const [left, right] = [lefts[column], lefts[column + columns]];
  return {
    before: Math.min(...lines.map(({ x }) => x)) - left,
    after: right - Math.max(...lines.flatMap(({ items }) => items.map(({ x, w }) => x + w))),
  };
}

/** A text that fills its cell seems to stand in the middle. The others of its column tell at which edge it stands. */
function sharedEdge(table: RuledTable, cell: RuledCell): "left" | "right" | null {
  const { before, after } = roomBeside(table, cell);
  const room = SAME_EDGE * cell.lines[0].size;
  let shared: "left" | "right" | null = null;
  for (const other of table.cells) {
    if (other.column !== cell.column || other.columns !== cell.columns || other.lines.length === 0) continue;
    const beside = roomBeside(table, other);
    const [isLeft, isRight] = [Math.abs(beside.before - before) <= room, Math.abs(beside.after - after) <= room];
    if (isLeft === isRight) continue;
    const edge = isLeft ? "left" : "right";
    if (shared && shared !== edge) return null;
    shared = edge;
  }
  return shared;
}
