/*
 * Answers what a label near a given rectangle has to keep clear of, and folds that answer into a
 * key. The constructor indexes three fixed lists, or takes their indexes from the cache, while
 * placed labels gather apart from them through `add`. `near` then asks all four and hashes what
 * they give. A label has to be added before the next query, or that query doesn't see it.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { inflateRect } from "@quorvel/core/geometry/rect";
import { PlacementHash } from "../placementGrid";
import type { LabelPlacementCache } from "./cache";
import type { LabelBox } from "./labelBoxes";
import type { LabelPlacementOptions } from "./labelPlacementOptions";
import type { LineWorkItem } from "./labelRequest";
import { ObstacleIndex } from "./obstacleIndex";
import { PlacedBoxes } from "./placedBoxes";

/** What a label has to keep clear of. */
export interface Neighbourhood {
  readonly obstacles: readonly Rect[];
  readonly markups: readonly Rect[];
  readonly lineWork: readonly LineWorkItem[];
  /** Labels placed before it. */
  readonly placed: readonly LabelBox[];
}

/**
 * One shared list, so that an option left out finds its cached index again: the cache looks
 * indexes up by the list itself.
 */
const NONE: readonly never[] = Object.freeze([]);
function hashRect(hash: PlacementHash, { x1, y1, x2, y2 }: Rect): void {
  hash.num(x1);
  hash.num(y1);
  hash.num(x2);
  hash.num(y2);
}

function indexRects(rects: readonly Rect[]): ObstacleIndex {
  return new ObstacleIndex(rects, (hash, index) => hashRect(hash, rects[index]));
}

function indexLineWork(items: readonly LineWorkItem[]): ObstacleIndex {
  const boxes = items.map(({ box, pad }) => inflateRect(box, pad));
  // Two lines can fill the same box along different diagonals, so the ends of their segments go
  // into the key too.
  return new ObstacleIndex(boxes, (hash, index) => {
    const { id, pad, segments } = items[index];
    hash.str(id);
    hash.num(pad);
    for (const [from, to] of segments) {
      hash.num(from.x);
      hash.num(from.y);
      hash.num(to.x);
      hash.num(to.y);
    }
  });
}

/** Everything on the page that labels keep clear of, growing with every label that is placed. */
export class Surroundings {
  readonly #lists: { obstacles: readonly Rect[]; markups: readonly Rect[]; lineWork: readonly LineWorkItem[] };
  readonly #indexes: readonly [ObstacleIndex, ObstacleIndex, ObstacleIndex];
  readonly #placed: PlacedBoxes;
  readonly #exhaustive: boolean;

  constructor(options: LabelPlacementOptions, cache: LabelPlacementCache | null, cellSize: number) {
    const { obstacles = NONE, markups = NONE, lineWork = NONE } = options;
    // A list counts as unchanged while it is the same array of the same length, so its items
    // mustn't be replaced in place.
    const indexOf = <T>(list: readonly T[], make: (list: readonly T[]) => ObstacleIndex): ObstacleIndex => {
      const known = cache?.indexes.get(list);
      if (known?.count === list.length) return known;
      const index = make(list);
      cache?.indexes.set(list, index);
      return index;
    };
    this.#lists = { obstacles, markups, lineWork };
    this.#indexes = [indexOf(obstacles, indexRects), indexOf(markups, indexRects), indexOf(lineWork, indexLineWork)];
    this.#placed = new PlacedBoxes(cellSize);
    this.#exhaustive = options.exhaustive ?? false;
  }

  add(box: LabelBox): void {
    this.#placed.add(box);
  }

  /**
   * What meets the rectangle, with a key that changes when any of it does. Null where more labels stand already than
   * `crowd`.
   */
  near(rect: Rect, crowd: number): (Neighbourhood & { readonly key: string }) | null {
    // Whole lists, whatever the rectangle; `crowd` has no say here, so this way never gives null.
    if (this.#exhaustive) return { ...this.#lists, placed: this.#placed.all, key: "" };
    const placed = this.#placed.near(rect, crowd);
    if (!placed) return null;
    const { obstacles, markups, lineWork } = this.#lists;
    const found = this.#indexes.map((index) => index.near(rect));
    const hash = new PlacementHash();
    for (const [list, indices] of found.entries()) {
      // The count keeps the lists apart: one obstacle and no markup feed 1, the obstacle, 7, but
      // no obstacle and one markup feed 0, 8, the markup.
      hash.int(indices.length + [0, 7, 13][list]);
      this.#indexes[list].mixInto(hash, indices);
    }
    hash.int(placed.length + 29);
    for (const box of placed) hashLabelBox(hash, box);
    return {
      obstacles: found[0].map((index) => obstacles[index]),
      markups: found[1].map((index) => markups[index]),
      lineWork: found[2].map((index) => lineWork[index]),
      placed,
      key: hash.key(),
    };
  }
}

/**
 * Bounds alone don't settle a turned box: half sizes 2 and 1 unturned fill the same bounds as 1
 * and 2 after a quarter turn.
 */
function hashLabelBox(hash: PlacementHash, { bounds, halfWidth, halfHeight, angle }: LabelBox): void {
  hashRect(hash, bounds);
  hash.num(halfWidth);
  hash.num(halfHeight);
  hash.num(angle);
}
