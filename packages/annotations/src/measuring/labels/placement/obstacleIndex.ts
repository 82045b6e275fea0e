import type { Rect } from "@quorvel/core/geometry/geometry";
import { inflateRect, rectsIntersect } from "@quorvel/core/geometry/rect";
import { PlacementHash, RectGrid } from "../placementGrid";

const TOUCH_MARGIN = 0.001;

/** The boxes of a list with a hash of each item, made once for a list. */
export class ObstacleIndex {
  readonly #boxes: readonly Rect[];
  readonly #grid: RectGrid;
  /** Two lanes for each item. */
  readonly #hashes: Int32Array;

  constructor(boxes: readonly Rect[], hashItem: (hash: PlacementHash, index: number) => void) {
    this.#boxes = boxes;
    this.#grid = new RectGrid(boxes.map((box) => inflateRect(box, TOUCH_MARGIN)));
    this.#hashes = new Int32Array(2 * boxes.length);
    for (let index = 0; index < boxes.length; index++) {
      const hash = new PlacementHash();
      hashItem(hash, index);
      this.#hashes.set([hash.laneA, hash.laneB], 2 * index);
    }
  }

  get count(): number {
    return this.#boxes.length;
  }

  /** The indices, ascending, of the items that meet the rectangle. */
  near(rect: Rect): number[] {
    return this.#grid.near(rect).filter((index) => rectsIntersect(this.#boxes[index], rect));
  }

  mixInto(hash: PlacementHash, indices: readonly number[]): void {
    for (const index of indices) {
      hash.mix(this.#hashes[2 * index]);
      hash.mix(this.#hashes[2 * index + 1]);
    }
  }
}
