/*
 * Checks that two pages which trade places trade their records, and that a page without new index
 * is dropped.
 */
import { expect, test } from "vitest";
import { remapPageMap } from "./remapPageMap";

test("page records follow their pages", () => {
  const moved = remapPageMap(
    new Map([
      [0, "a"],
      [1, "b"],
      [2, "c"],
    ]),
    new Map([
      [0, 2],
      [2, 0],
    ]),
  );
  expect(moved).toEqual({
    held: new Map([
      [2, "a"],
      [0, "c"],
    ]),
    dropped: [1],
  });
});
