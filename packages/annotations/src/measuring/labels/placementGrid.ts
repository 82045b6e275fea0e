import type { Rect } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";

const FNV_PRIME = 16777619;
const doubleBytes = new DataView(new ArrayBuffer(8));

/** Marks what kind of value follows, so that 1, "1" and [1] give different keys. */
const TAG = {
  number: 1,
  text: 2,
  true: 3,
  false: 4,
  absent: 5,
  null: 6,
  list: 7,
  map: 8,
  record: 9,
  other: 10,
} as const;

/** Folds values into a short key that changes when they do. It detects change; it protects nothing. */
export class PlacementHash {
  /** Both lanes are signed 32-bit integers, ready to be kept in an `Int32Array`. */
  laneA = 0x811c9dc5 | 0;
  laneB = 0x9e3779b1 | 0;

  mix(word: number): void {
    this.laneA = Math.imul(this.laneA ^ word, FNV_PRIME);
    const mixed = Math.imul(this.laneB ^ (word + 0x7f4a7c15), 0x85ebca6b);
    this.laneB = mixed ^ (mixed >>> 13);
  }

  int(value: number): void {
    this.mix(value | 0);
  }

  num(value: number): void {
    doubleBytes.setFloat64(0, value, true);
    this.mix(doubleBytes.getInt32(0, true));
    this.mix(doubleBytes.getInt32(4, true));
  }

  str(text: string): void {
    for (let i = 0; i < text.length; i++) this.mix(text.charCodeAt(i));
    this.mix(text.length + 81);
  }

  any(value: unknown): void {
    if (typeof value === "number") {
      this.mix(TAG.number);
      this.num(value);
    } else if (typeof value === "string") {
      this.mix(TAG.text);
      this.str(value);
    } else if (typeof value === "boolean") this.mix(value ? TAG.true : TAG.false);
    else if (value === undefined) this.mix(TAG.absent);
    else if (value === null) this.mix(TAG.null);
    else if (typeof value === "object") this.nested(value);
    else this.mix(TAG.other);
  }

  key(): string {
    return `${(this.laneA >>> 0).toString(36)}.${(this.laneB >>> 0).toString(36)}`;
  }

  private nested(value: object): void {
    if (Array.isArray(value)) {
      this.mix(TAG.list);
      this.mix(value.length);
      for (const item of value) this.any(item);
    } else if (value instanceof Map) {
      this.mix(TAG.map);
      for (const [key, item] of value) {
        this.any(key);
        this.any(item);
      }
    } else {
      this.mix(TAG.record);
      for (const [key, item] of Object.entries(value)) {
        this.str(key);
        this.any(item);
      }
    }
  }
}

/** Below this, testing every rectangle is cheaper than keeping cells. */
const MIN_GRID_RECTS = 24;
const MAX_CELLS_PER_SIDE = 48;
/** A rectangle over more cells than this is kept once, beside the grid. */
const MAX_CELLS_PER_RECT = 64;

interface CellRange {
  readonly left: number;
  readonly right: number;
  readonly bottom: number;
  readonly top: number;
}

/** Finds the rectangles of a fixed list that may meet another one, without testing them all. */
export class RectGrid {
  readonly count: number;
  /** Cells per side; 0 when the list has no grid and every query gives all of it. */
  readonly cols: number;
  private readonly x0: number;
  private readonly y0: number;
  private readonly cellWidth: number;
  private readonly cellHeight: number;
  /** Indices of rectangles by cell, row by row from the bottom. */
  private readonly cells: number[][];
  private readonly big: number[] = [];
  /** The last query that took each rectangle, so that none is taken twice. */
  private readonly stamps: Uint32Array;
  private tick = 0;

  constructor(rects: readonly Rect[]) {
    this.count = rects.length;
    let [x0, y0, x2, y2] = [Infinity, Infinity, -Infinity, -Infinity];
    for (const rect of rects) {
      x0 = Math.min(x0, rect.x1);
      y0 = Math.min(y0, rect.y1);
      x2 = Math.max(x2, rect.x2);
      y2 = Math.max(y2, rect.y2);
    }
    const hasGrid = rects.length >= MIN_GRID_RECTS && [x0, y0, x2, y2].every(Number.isFinite);
    this.cols = hasGrid ? clamp(Math.ceil(Math.sqrt(rects.length / 2)), 2, MAX_CELLS_PER_SIDE) : 0;
    this.x0 = x0;
    this.y0 = y0;
    this.cellWidth = Math.max((x2 - x0) / this.cols, 1e-9);
    this.cellHeight = Math.max((y2 - y0) / this.cols, 1e-9);
    this.cells = Array.from({ length: this.cols * this.cols }, () => []);
    this.stamps = new Uint32Array(hasGrid ? rects.length : 0);
    if (hasGrid) for (const [index, rect] of rects.entries()) this.add(rect, index);
  }

  /** The indices, ascending, of the rectangles that may meet `rect`. */
  near(rect: Rect): number[] {
    if (this.cols === 0) return Array.from({ length: this.count }, (_, index) => index);
    this.tick++;
    const found = [...this.big];
    const { left, right, bottom, top } = this.cellsOf(rect);
    for (let row = bottom; row <= top; row++) {
      for (let col = left; col <= right; col++) {
        for (const index of this.cells[row * this.cols + col]) {
          if (this.stamps[index] === this.tick) continue;
          this.stamps[index] = this.tick;
          found.push(index);
        }
      }
    }
    return found.sort((a, b) => a - b);
  }

  private add(rect: Rect, index: number): void {
    const { left, right, bottom, top } = this.cellsOf(rect);
    if ((right - left + 1) * (top - bottom + 1) > MAX_CELLS_PER_RECT) {
      this.big.push(index);
      return;
    }
    for (let row = bottom; row <= top; row++) {
      for (let col = left; col <= right; col++) this.cells[row * this.cols + col].push(index);
    }
  }

  private cellsOf(rect: Rect): CellRange {
    const last = this.cols - 1;
    return {
      left: clamp(Math.floor((rect.x1 - this.x0) / this.cellWidth), 0, last),
      right: clamp(Math.floor((rect.x2 - this.x0) / this.cellWidth), 0, last),
      bottom: clamp(Math.floor((rect.y1 - this.y0) / this.cellHeight), 0, last),
      top: clamp(Math.floor((rect.y2 - this.y0) / this.cellHeight), 0, last),
    };
  }
}
