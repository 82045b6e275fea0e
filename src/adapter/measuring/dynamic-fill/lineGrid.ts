import { clamp } from "@quorvel/core/geometry/numbers";
import type { WallSegment } from "./rings";

export const PLACES_PER_UNIT = 100;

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

export function wholeLinesOf(lines: readonly WallSegment[]): WholeLines {
  const [ax, ay, bx, by] = Array.from({ length: 4 }, () => new Float64Array(lines.length));
  for (const [index, [from, to]] of lines.entries()) {
    ax[index] = Math.round(from.x * PLACES_PER_UNIT);
    ay[index] = Math.round(from.y * PLACES_PER_UNIT);
    bx[index] = Math.round(to.x * PLACES_PER_UNIT);
    by[index] = Math.round(to.y * PLACES_PER_UNIT);
  }
  return { count: lines.length, ax, ay, bx, by };
}

/** Ends that come so near to a line touch it. */
export const TOUCH_DISTANCE = 2;
const MIN_CELLS = 8;
const MAX_CELLS = 512;

/** Finds the lines near a place. */
export class LineGrid {
  /** The lines of all cells, cell after cell, and where those of each one begin. */
  readonly #lines: Uint32Array;
  readonly #starts: Uint32Array;
  readonly #perSide: number;
  readonly #left: number;
  readonly #bottom: number;
  readonly #width: number;
  readonly #height: number;
  /** For each line the last visit that met it: no visit meets one twice. */
  readonly #visited: Uint32Array;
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
    this.#visited = new Uint32Array(count);
    const ends = new Uint32Array(this.#perSide ** 2 + 1);
    const addOne = (cell: number) => {
      step();
      ends[cell]++;
    };
    for (let line = 0; line < count; line++) this.#cellsOf(line, addOne);
    for (let cell = 1; cell < ends.length; cell++) ends[cell] += ends[cell - 1];
    this.#lines = new Uint32Array(ends[ends.length - 1]);
    // Filled from behind, each end moves to the start of its cell.
    let line = count - 1;
    const put = (cell: number) => {
      this.#lines[--ends[cell]] = line;
    };
    for (; line >= 0; line--) this.#cellsOf(line, put);
    this.#starts = ends;
  }

  /** Lines that may meet this one, but only those after it: each pair is met once. */
  after(line: number, meet: (other: number) => void): void {
    const { ax, ay, bx, by } = this.lines;
    const [x1, x2] = [Math.min(ax[line], bx[line]), Math.max(ax[line], bx[line])];
    const [y1, y2] = [Math.min(ay[line], by[line]), Math.max(ay[line], by[line])];
    const meetLater = (other: number) => {
      if (other > line) meet(other);
    };
    this.#visits++;
    this.#cellsOf(line, (cell) => this.#meet(cell, x1, y1, x2, y2, meetLater));
  }

  /** Lines that may come into a box. */
  within(x1: number, y1: number, x2: number, y2: number, meet: (line: number) => void): void {
    this.#visits++;
    const [left, right, top] = [this.#column(x1), this.#column(x2), this.#row(y2)];
    for (let row = this.#row(y1); row <= top; row++) {
      for (let column = left; column <= right; column++) {
        this.#meet(row * this.#perSide + column, x1, y1, x2, y2, meet);
      }
    }
  }

  #meet(cell: number, x1: number, y1: number, x2: number, y2: number, meet: (line: number) => void): void {
    const { ax, ay, bx, by } = this.lines;
    const [left, right] = [x1 - TOUCH_DISTANCE, x2 + TOUCH_DISTANCE];
    const [bottom, top] = [y1 - TOUCH_DISTANCE, y2 + TOUCH_DISTANCE];
    const end = this.#starts[cell + 1];
    for (let at = this.#starts[cell]; at < end; at++) {
      const line = this.#lines[at];
      if (this.#visited[line] === this.#visits) continue;
      this.#visited[line] = this.#visits;
      if ((ax[line] < left && bx[line] < left) || (ax[line] > right && bx[line] > right)) continue;
      if ((ay[line] < bottom && by[line] < bottom) || (ay[line] > top && by[line] > top)) continue;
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
