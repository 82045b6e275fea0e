import type { Cell } from "./cells";

export interface ColumnSource {
  readonly size: number;
  readonly cells: readonly Cell[];
}

/** A share of the text's size: cells that begin so close to each other stand in one column. */
const COLUMN_SNAP_SHARE = 1.5;

/** How far from a column's left a cell of the line may begin. */
export function columnReach(size: number): number {
  return COLUMN_SNAP_SHARE * Math.max(1, size);
}

/** Where the columns begin, from left to right. */
export function columnLefts(lines: readonly ColumnSource[], most = Number.POSITIVE_INFINITY): number[] {
  const lefts: number[] = [];
  for (const { size, cells } of lines) {
    for (const { x } of cells) {
      if (!Number.isFinite(x) || lefts.length >= most) continue;
      if (!lefts.some((left) => Math.abs(left - x) <= columnReach(size))) lefts.push(x);
    }
  }
  return lefts.sort((a, b) => a - b);
}

/** Of two as near as each other the one on the left. */
export function nearestColumn(lefts: readonly number[], x: number): number {
  let nearest = 0;
  for (let column = 1; column < lefts.length; column++) {
    if (Math.abs(lefts[column] - x) < Math.abs(lefts[nearest] - x)) nearest = column;
  }
  return nearest;
}

interface Column {
  left: number;
  right: number;
  /** The lines with a cell in it, by their numbers. */
  readonly lines: Set<number>;
}

/**
 * Figures stand flush right and heads in the middle, so that one column's cells begin at many places. Here they all begin
 * where the column does. Lines of one cell stay as they are.
 */
export function cellsFromColumnStart<Line extends ColumnSource>(lines: readonly Line[], most?: number): Line[] {
  const rows = lines.map((line) => (line.cells.length >= 2 ? line : { ...line, cells: [] }));
  const lefts = columnLefts(rows, most);
  const columns = lefts.map((left): Column => ({ left, right: left, lines: new Set() }));
  const placed = rows.map(({ cells }) => columnsOfCells(cells, lefts));
  for (const [number, { cells }] of rows.entries()) {
    for (const [index, { x, w }] of cells.entries()) {
      const column = columns[placed[number]![index]!];
      if (!column) continue;
      column.left = Math.min(column.left, x);
      column.right = Math.max(column.right, x + w);
      column.lines.add(number);
    }
  }
  const joined = joinedColumns(columns);
  return lines.map((line, number) => {
    if (line.cells.length < 2) return line;
    const cells = line.cells.map((cell, index) => {
      const column = joined.get(columns[placed[number]![index]!]!);
      return column ? { ...cell, x: column.left, w: cell.x + cell.w - column.left } : cell;
    });
    return { ...line, cells };
  });
}

/** Each cell stands in the nearest column that is right of the one before. */
export function columnsOfCells(cells: readonly Cell[], lefts: readonly number[]): number[] {
  const columns: number[] = [];
  for (const { x } of cells) columns.push(Math.max(nearestColumn(lefts, x), (columns.at(-1) ?? -1) + 1));
  return columns;
}

/** Neighbours that lie over each other, and of which no line has both, are one. Those that stay alone are left out. */
function joinedColumns(columns: readonly Column[]): ReadonlyMap<Column, Column> {
  const joined = new Map<Column, Column>();
  let whole: Column | null = null;
  let last: Column | null = null;
  for (const column of columns) {
    const before: Column | null = whole;
    if (before && last && areOne(before, column)) {
      before.left = Math.min(before.left, column.left);
      before.right = Math.max(before.right, column.right);
      for (const line of column.lines) before.lines.add(line);
      joined.set(last, before).set(column, before);
    } else whole = { ...column, lines: new Set(column.lines) };
    last = column;
  }
  return joined;
}

function areOne(a: Column, b: Column): boolean {
  const shared = Math.min(a.right, b.right) - Math.max(a.left, b.left);
  const narrower = Math.min(a.right - a.left, b.right - b.left);
  if (!(shared > 0 && shared >= narrower / 2)) return false;
  const [few, many] = a.lines.size < b.lines.size ? [a.lines, b.lines] : [b.lines, a.lines];
  for (const line of few) if (many.has(line)) return false;
  return true;
}
