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
