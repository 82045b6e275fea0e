import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectsIntersect } from "@quorvel/core/geometry/rect";
import type { LabelBox } from "./labelBoxes";

const MAX_CELLS_PER_BOX = 64;
/** Parts the columns in a cell's key; cells that share one by chance only cost a test more. */
const ROWS = 2 ** 20;

/** The labels placed so far, in square cells, so that finding those near another takes no longer with every label. */
export class PlacedBoxes {
  /** In the order in which they were placed. */
  readonly all: LabelBox[] = [];
  readonly #cellSize: number;
  readonly #cells = new Map<number, number[]>();
  /** Boxes over too many cells. */
  readonly #large: number[] = [];

  constructor(cellSize: number) {
    this.#cellSize = cellSize;
  }

  add(box: LabelBox): void {
    const index = this.all.push(box) - 1;
    const cells = this.#cellsOf(box.bounds, MAX_CELLS_PER_BOX);
    if (!cells) this.#large.push(index);
    for (const cell of cells ?? []) {
      const indices = this.#cells.get(cell);
      if (indices) indices.push(index);
      else this.#cells.set(cell, [index]);
    }
  }

  /** The boxes that meet the rectangle, in the order in which they were placed; null when there are more than `most`. */
  near(rect: Rect, most: number): LabelBox[] | null {
    const cells = this.#cellsOf(rect, this.all.length);
    if (!cells) {
      const found = this.all.filter(({ bounds }) => rectsIntersect(bounds, rect));
      return found.length > most ? null : found;
    }
    const found = new Set<number>();
    for (const indices of [this.#large, ...cells.map((cell) => this.#cells.get(cell) ?? [])]) {
      for (const index of indices) if (rectsIntersect(this.all[index].bounds, rect)) found.add(index);
      if (found.size > most) return null;
    }
    return [...found].sort((a, b) => a - b).map((index) => this.all[index]);
  }

  /** Null when there are more than the limit, or too far out to be counted. */
  #cellsOf({ x1, y1, x2, y2 }: Rect, limit: number): number[] | null {
    const sides = [x1, y1, x2, y2].map((value) => Math.floor(value / this.#cellSize));
    const [left, bottom, right, top] = sides;
    if (!sides.every(Number.isSafeInteger) || (right - left + 1) * (top - bottom + 1) > limit) return null;
    const cells: number[] = [];
    for (let column = left; column <= right; column++) {
      for (let row = bottom; row <= top; row++) cells.push(column * ROWS + row);
    }
    return cells;
  }
}
