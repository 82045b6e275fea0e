import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectUnion } from "@quorvel/core/geometry/rect";

interface BoxGridCell {
  readonly members: number[];
  /** Around all members. */
  box: Rect;
  readonly square: Rect;
}

/** Boxes that cover as many squares one way are kept apart. */
const WIDE = 64;
/** A window of more squares costs more than looking at all that hold something. */
const MAX_WINDOW = 4096;

/** Boxes, by number, in all squares that they cover. */
export class BoxGrid {
  readonly cells = new Map<string, BoxGridCell>();
  readonly wide: number[] = [];

  constructor(private readonly size: number) {}

  add(member: number, box: Rect): void {
    const { left, top, right, bottom } = this.#squaresOf(box);
    if (right - left + 1 >= WIDE || bottom - top + 1 >= WIDE) {
      this.wide.push(member);
      return;
    }
    for (let row = top; row <= bottom; row++) {
      for (let column = left; column <= right; column++) {
        const key = `${column},${row}`;
        const cell = this.cells.get(key);
        if (cell) {
          cell.members.push(member);
          cell.box = rectUnion(cell.box, box);
        } else {
          const [x1, y1] = [column * this.size, row * this.size];
          this.cells.set(key, { members: [member], box, square: { x1, y1, x2: x1 + this.size, y2: y1 + this.size } });
        }
      }
    }
  }

  /** The squares with something in them that a window covers. */
  *cellsIn(window: Rect): Generator<BoxGridCell> {
    const { left, top, right, bottom } = this.#squaresOf(window);
    if ((right - left + 1) * (bottom - top + 1) > MAX_WINDOW) {
      for (const cell of this.cells.values())
        if (gapX(cell.square, window) <= 0 && gapY(cell.square, window) <= 0) yield cell;
      return;
    }
    for (let row = top; row <= bottom; row++) {
      for (let column = left; column <= right; column++) {
        const cell = this.cells.get(`${column},${row}`);
        if (cell) yield cell;
      }
    }
  }

  #squaresOf({ x1, y1, x2, y2 }: Rect) {
    const at = (value: number) => Math.floor(value / this.size);
    return { left: at(x1), top: at(y1), right: at(x2), bottom: at(y2) };
  }
}

/** How far two boxes lie apart; below zero where they overlap. */
export function gapX(a: Rect, b: Rect): number {
  return Math.max(a.x1 - b.x2, b.x1 - a.x2);
}

export function gapY(a: Rect, b: Rect): number {
  return Math.max(a.y1 - b.y2, b.y1 - a.y2);
}
