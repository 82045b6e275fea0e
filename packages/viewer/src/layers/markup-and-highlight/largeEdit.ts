import type { Matrix, Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { freeCanvas } from "../../rendering/picture-cache/freeCanvas";

/**
 * Thousands of markups on a canvas of their own. They are painted one by one, for a few milliseconds each frame, so
 * that the pointer is never held up.
 */
export class GradualPicture {
  #next = 0;

  constructor(
    readonly canvas: HTMLCanvasElement,
    /** How many things there are to paint, and what paints each. */
    private readonly count: number,
    private readonly paint: (index: number) => void,
  ) {}

  get isDone(): boolean {
    return this.#next >= this.count;
  }

  paintUntil(time: number): void {
    while (!this.isDone && performance.now() < time) this.paint(this.#next++); // a single one may take long
  }
}

/** Markups that are shifted together, painted where they stood once they had gone so many pixels. */
export interface MovedPicture {
  readonly picture: GradualPicture;
  readonly at: Point;
}

/** An edit of some of a page's markups, when there are too many to paint them all for each step of it. */
export class LargeEdit {
  #moved: MovedPicture | null = null;
  #next: MovedPicture | null = null;

  constructor(
    /** While these stay the same, so does what rests. */
    readonly key: readonly unknown[],
    readonly rest: GradualPicture | null,
  ) {}

  /** The picture of what is shifted; null until there is a whole one. */
  get moved(): MovedPicture | null {
    return this.#moved;
  }

  /** Goes on painting until that time. With a `reach` what was shifted further than that is painted anew. */
  advance(time: number, shift: Point | null, reach: number, paintAt: (at: Point) => MovedPicture): void {
    this.rest?.paintUntil(time);
    if (!shift) return;
    const latest = this.#next ?? this.#moved;
    if (!latest || (!this.#next && pointDistance(latest.at, shift) > reach)) this.#next = paintAt(shift);
    this.#next?.picture.paintUntil(time);
    if (!this.#next?.picture.isDone) return;
    if (this.#moved) freeCanvas(this.#moved.picture.canvas);
    this.#moved = this.#next;
    this.#next = null;
  }

  /** Whether there is more to paint. */
  isPending(shift: Point | null): boolean {
    return this.rest?.isDone === false || (shift !== null && (!this.#moved || this.#next !== null));
  }

  dispose(): void {
    for (const picture of [this.rest, this.#moved?.picture, this.#next?.picture]) {
      if (picture) freeCanvas(picture.canvas);
    }
  }
}

/** How far something goes on a canvas, in its whole pixels, when it goes so far on the page. */
export function pixelShift([a, b, c, d]: Matrix, { x, y }: Point): Point {
  return { x: Math.round(a * x + c * y), y: Math.round(b * x + d * y) };
}
