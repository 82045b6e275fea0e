import { clamp } from "@quorvel/core/geometry";

/**
 * Lines of a drawing in whole hundredths of a page unit, so that ends which meet are exactly equal. Segment `i` runs from
 * (`ax[i]`, `ay[i]`) to (`bx[i]`, `by[i]`).
 */
export interface WholeLines {
  readonly count: number;
  readonly ax: Float64Array;
  readonly ay: Float64Array;
  readonly bx: Float64Array;
  readonly by: Float64Array;
}

/** Ends that come so near to a line touch it. */
export const TOUCH_DISTANCE = 2;
const MIN_CELLS = 8;
const MAX_CELLS = 512;

/** Finds the lines near a place. */
export class LineGrid {
  readonly #cells: number[][];
  readonly #perSide: number;
  readonly #left: number;
  readonly #bottom: number;
  readonly #width: number;
  readonly #height: number;
  /** For each line the last visit that met it: no visit meets one twice. */
  readonly #visited: Int32Array;
  #visits = 0;

  constructor(
    private readonly lines: WholeLines,
    step: () => void,
  ) {
    const { count, ax, ay, bx, by } = lines;
    this.#perSide = clamp(Math.ceil(Math.sqrt(count)), MIN_CELLS, MAX_CELLS);
    const [left, right] = extentOf(ax, bx);
    const [bottom, top] = extentOf(ay, by);
    this.#left = left;
    this.#bottom = bottom;
    this.#width = (right - left) / this.#perSide + 1;
    this.#height = (top - bottom) / this.#perSide + 1;
    this.#cells = Array.from({ length: this.#perSide ** 2 }, () => []);
    this.#visited = new Int32Array(count).fill(-1);
    for (let line = 0; line < count; line++) {
      this.#cellsOf(line, (cell) => {
        step();
        this.#cells[cell].push(line);
      });
    }
  }

  /** Lines that may come near to this one, but only those after it: each pair is met once. */
  after(line: number, meet: (other: number) => void): void {
    const visit = this.#visits++;
    this.#cellsOf(line, (cell) => this.#meet(cell, visit, (other) => other > line && meet(other)));
  }

  /** Lines that may come into a box. */
  within(x1: number, y1: number, x2: number, y2: number, meet: (line: number) => void): void {
    const visit = this.#visits++;
    for (let row = this.#row(y1); row <= this.#row(y2); row++) {
      for (let column = this.#column(x1); column <= this.#column(x2); column++) {
        this.#meet(row * this.#perSide + column, visit, meet);
      }
    }
  }

  #meet(cell: number, visit: number, meet: (line: number) => void): void {
    for (const line of this.#cells[cell]) {
      if (this.#visited[line] === visit) continue;
      this.#visited[line] = visit;
      meet(line);
    }
  }

  /** Row by row only the cells that the line comes through or touches: hatches are full of long diagonals. */
  #cellsOf(line: number, use: (cell: number) => void): void {
    const { ax, ay, bx, by } = this.lines;
    const isUp = ay[line] <= by[line];
    const [x1, y1] = isUp ? [ax[line], ay[line]] : [bx[line], by[line]];
    const [x2, y2] = isUp ? [bx[line], by[line]] : [ax[line], ay[line]];
    const last = this.#row(y2 + TOUCH_DISTANCE);
    const xAt = (y: number) => (y2 === y1 ? x1 : x1 + ((x2 - x1) * (clamp(y, y1, y2) - y1)) / (y2 - y1));
    for (let row = this.#row(y1 - TOUCH_DISTANCE); row <= last; row++) {
      const low = this.#bottom + row * this.#height;
      const from = xAt(low - TOUCH_DISTANCE);
      const to = y2 === y1 ? x2 : xAt(low + this.#height + TOUCH_DISTANCE);
      const end = this.#column(Math.max(from, to) + TOUCH_DISTANCE);
      for (let column = this.#column(Math.min(from, to) - TOUCH_DISTANCE); column <= end; column++) {
        use(row * this.#perSide + column);
      }
    }
  }

  #column(x: number): number {
    return clamp(Math.floor((x - this.#left) / this.#width), 0, this.#perSide - 1);
  }

  #row(y: number): number {
    return clamp(Math.floor((y - this.#bottom) / this.#height), 0, this.#perSide - 1);
  }
}

function extentOf(...sides: readonly Float64Array[]): readonly [low: number, high: number] {
  let low = Number.POSITIVE_INFINITY;
  let high = Number.NEGATIVE_INFINITY;
  for (const side of sides) {
    for (const place of side) {
      if (place < low) low = place;
      if (place > high) high = place;
    }
  }
  return [low, high];
}
