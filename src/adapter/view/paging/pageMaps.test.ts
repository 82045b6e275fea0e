/*
 * Checks that page maps are told apart as removals, insertions or broken ones, and that markups
 * follow such a map.
 */
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { describe, expect, test } from "vitest";
import { checkInsertionMap, checkRemovalMap, splitByPageMap } from "./pageMaps";

const square = createAnnotation("square", { page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 });

describe("page maps", () => {
  // The second of three pages goes and the third takes its place.
  const withoutSecond = { oldToNew: [0, null, 1], newToOld: [0, 2] };
  const withNewFirst = { oldToNew: [1, 2], newToOld: [null, 0, 1] };

  test("tell removals from insertions, and broken ones from both", () => {
    expect(checkRemovalMap(withoutSecond, 3)).toEqual([0, 2]);
    expect(checkInsertionMap(withoutSecond, 3)).toBeNull();
    expect(checkInsertionMap(withNewFirst, 2)).toEqual([null, 0, 1]);
    expect(checkRemovalMap(withNewFirst, 2)).toBeNull();
    // Both new pages claim old page 0, though old page 1 says that it stays.
    expect(checkRemovalMap({ oldToNew: [0, 1], newToOld: [0, 0] }, 2)).toBeNull();
    // The first list puts old page 2 at index 2, the second at index 1.
    expect(checkRemovalMap({ oldToNew: [0, 1, 2], newToOld: [0, 2] }, 3)).toBeNull();
  });

  test("move the markups of the pages", () => {
    const [first, second, third] = [0, 1, 2].map((page) => ({ ...square, id: `on ${page}`, page }));
    const { doomed, moved, kept } = splitByPageMap([first, second, third], withoutSecond.oldToNew);
    expect(doomed).toEqual(["on 1"]);
    expect(moved).toEqual([{ ...third, page: 1 }]);
    // The first markup keeps its page, so it is among the kept but not the moved.
    expect(kept).toEqual([first, ...moved]);
  });
});
