import type { RuledCell, RuledTable } from "./ruledTables";

export interface CellAlignment {
  readonly across: "left" | "center" | "right";
  readonly down: "top" | "center" | "bottom";
  /** From the left side of the cell to its text, in points. */
  readonly indent: number;
}

/** Shares of the text's size: what reaches above and below the line that letters stand on, and what counts as the middle. */
const ASCENT = 0.75;
const DESCENT = 0.2;
const MIDDLE = 0.6;

/** Where in its cell a text stands. */
export function cellAlignment(
  { lefts, tops }: RuledTable,
  { row, column, rows, columns, lines }: RuledCell,
): CellAlignment {
  const [first, last] = [lines[0], lines.at(-1)!];
  const [left, right] = [lefts[column], lefts[column + columns]];
  const before = Math.min(...lines.map(({ x }) => x)) - left;
  const after = right - Math.max(...lines.flatMap(({ items }) => items.map(({ x, w }) => x + w)));
  const above = first.top - ASCENT * first.size - tops[row];
  const below = tops[row + rows] - last.top - DESCENT * last.size;
  const near = MIDDLE * first.size;
  const across = Math.abs(before - after) <= near && before > near ? "center" : after < before ? "right" : "left";
  const down = Math.abs(above - below) <= near ? "center" : below < above ? "bottom" : "top";
  return { across, down, indent: Math.max(0, before) };
}
