/*
 * Checks PackedBoxIndex against a plain look at every box, on thousands of small boxes with whole
 * coordinates, then on empty and tiny indexes. An item's id is its place in the list given to
 * `indexOf`. For `nearest` the caller supplies each item's squared distance, so a test can also
 * rule items out by answering infinity.
 */
import { seededRandom } from "@quorvel/annotations/geometry/paths/randomSource";
import { describe, expect, test } from "vitest";
import { PackedBoxIndex } from "./packedBoxIndex";

type Box = readonly [number, number, number, number];

function indexOf(boxes: readonly Box[]): PackedBoxIndex {
  const side = (at: number) => boxes.map((box) => box[at]);
  return new PackedBoxIndex(side(0), side(1), side(2), side(3));
}

/**
 * Ids are sorted because the comparison is about which boxes are found, not the order of the
 * visits.
 */
function found(index: PackedBoxIndex, [x1, y1, x2, y2]: Box): number[] {
  const ids: number[] = [];
  index.search(x1, y1, x2, y2, (id) => ids.push(id));
  return ids.sort((a, b) => a - b);
}

/**
 * Squared, and 0 inside the box: from (7, 1) to [2, 2, 4, 4] it is 3 ** 2 + 1 ** 2 = 10.
 */
const distanceTo = ([x1, y1, x2, y2]: Box, x: number, y: number) =>
  Math.max(x1 - x, 0, x - x2) ** 2 + Math.max(y1 - y, 0, y - y2) ** 2;

describe("many boxes", () => {
  const random = seededRandom("boxes");
  const whole = (below: number) => Math.floor(random() * below);
  // Few enough places that boxes touch, coincide and lie equally far away.
  const boxes = Array.from({ length: 3000 }, (): Box => {
    const [x, y] = [whole(200), whole(200)];
    return [x, y, x + whole(8), y + whole(8)];
  });
  const index = indexOf(boxes);

  test("a search finds what a look at every box finds", () => {
    for (let round = 0; round < 100; round++) {
      const [x, y] = [whole(200), whole(200)];
      const query: Box = [x, y, x + whole(30), y + whole(30)];
      // Edges count, so boxes that merely touch the query meet it.
      const meets = (b: Box) => b[0] <= query[2] && b[2] >= query[0] && b[1] <= query[3] && b[3] >= query[1];
      expect(found(index, query)).toEqual(boxes.flatMap((box, id) => (meets(box) ? [id] : [])));
    }
  });

  test("the nearest is the one that a look at every box finds, the lowest id of several", () => {
    for (let round = 0; round < 200; round++) {
      const [x, y, limit] = [whole(300) - 50, whole(300) - 50, whole(500)];
      // Odd items don't qualify.
      const distance = (id: number) => (id % 2 ? Number.POSITIVE_INFINITY : distanceTo(boxes[id], x, y));
      const nearest = Math.min(...boxes.map((_, id) => distance(id)));
      // `findIndex` stops at the first match, which gives the lowest id among equals.
      const id = boxes.findIndex((_, at) => distance(at) === nearest);
      expect(index.nearest(x, y, distance, limit)).toEqual(nearest < limit ? { id, dist2: nearest } : null);
    }
  });
});

test("an empty index answers nothing", () => {
  const index = indexOf([]);
  expect(found(index, [-9, -9, 9, 9])).toEqual([]);
  expect(index.nearest(0, 0, () => 0)).toBeNull();
});

// The limit is compared with the squared distance, 3 ** 2 + 4 ** 2 = 25, and is itself excluded.
// Infinity doesn't qualify even when no limit is given.
test("a single item counts only below the limit", () => {
  const index = indexOf([[3, 4, 3, 4]]);
  expect(index.nearest(0, 0, () => 25, 25)).toBeNull();
  expect(index.nearest(0, 0, () => 25, 25.1)).toEqual({ id: 0, dist2: 25 });
  expect(index.nearest(0, 0, () => Number.POSITIVE_INFINITY)).toBeNull();
});

test("17 items make two nodes above the leaves, and a root", () => {
  // 17 leaves, two nodes and the root make 20 entries, with the root last at 19.
  const index = indexOf(Array.from({ length: 17 }, (_, x) => [x, 0, x, 0]));
  expect([index.first.length, index.root]).toEqual([20, 19]);
});
