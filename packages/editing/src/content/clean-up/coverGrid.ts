import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectCentre, rectContainsRect, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";

/** A rectangle that hides what was drawn before it. */
export interface Cover {
  /** The place of the operation that fills it. */
  readonly index: number;
  readonly rect: Rect;
}

const CELLS = 64;
/** Covers that touch more cells are kept apart, and looked at for every question. */
const MAX_CELLS = 256;
const LEAST_SIDE = 1e-9;

/** Finds the covers near a place without looking at all of them. */
export class CoverGrid {
  /** Covers that were looked at so far. */
  checks = 0;
  readonly #cells = new Map<number, Cover[]>();
  readonly #large: Cover[] = [];

  constructor(
    private readonly page: Rect,
    private readonly covers: readonly Cover[],
  ) {
    for (const cover of covers) this.#add(cover);
  }

  /** Whether one of the covers that were drawn later holds all of a box. */
  isCovered(box: Rect, index: number): boolean {
    const { x, y } = rectCentre(box);
    const isKnown = Number.isFinite(x) && Number.isFinite(y);
    const near = isKnown ? (this.#cells.get(this.#column(x) + CELLS * this.#row(y)) ?? []) : this.covers;
    const hides = (cover: Cover) => {
      this.checks++;
      return cover.index > index && rectContainsRect(cover.rect, box);
    };
    return near.some(hides) || this.#large.some(hides);
  }

  #add(cover: Cover): void {
    const { x1, y1, x2, y2 } = cover.rect;
    const [left, right, bottom, top] = [this.#column(x1), this.#column(x2), this.#row(y1), this.#row(y2)];
    const count = (right - left + 1) * (top - bottom + 1);
    if (![x1, y1, x2, y2].every(Number.isFinite) || count > MAX_CELLS) {
      this.#large.push(cover);
      return;
    }
    for (let row = bottom; row <= top; row++) {
      for (let column = left; column <= right; column++) {
        const cell = column + CELLS * row;
        const covers = this.#cells.get(cell);
        if (covers) covers.push(cover);
        else this.#cells.set(cell, [cover]);
      }
    }
  }

  #column(x: number): number {
    return cellOf(x - this.page.x1, rectWidth(this.page));
  }

  #row(y: number): number {
    return cellOf(y - this.page.y1, rectHeight(this.page));
  }
}

function cellOf(distance: number, side: number): number {
  return Math.min(CELLS - 1, Math.max(0, Math.floor((distance * CELLS) / Math.max(side, LEAST_SIDE))));
}
