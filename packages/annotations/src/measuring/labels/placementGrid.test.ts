/*
 * Checks that hash keys tell different values apart and repeat for equal ones, and that grid
 * queries miss nothing they should find. The grid may give too much but never too little, so its
 * answers are held against a plain test of every rectangle.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { expect, test } from "vitest";
import { PlacementHash, RectGrid } from "./placementGrid";

function keyOf(feed: (hash: PlacementHash) => void): string {
  const hash = new PlacementHash();
  feed(hash);
  return hash.key();
}

test("a hash starts at its fixed key and tells values apart by kind, order and nesting", () => {
  expect(new PlacementHash().key()).toBe("ztntfp.17wdrqp");
  // 0 and -0 differ because the bytes of the double are mixed, sign bit included.
  const values = [0, -0, 1, "1", true, false, undefined, null, [], [1, 2], [2, 1], [[1], 2], {}, { a: 1 }, { a: 2 }];
  const more = [new Map([["a", 1]]), new Map(), "", "ab", "ba", 10n];
  const keys = [...values, ...more].map((value) => keyOf((hash) => hash.any(value)));
  expect(new Set(keys).size).toBe(keys.length);
  expect(keyOf((hash) => hash.any({ a: [1, "x"] }))).toBe(keyOf((hash) => hash.any({ a: [1, "x"] })));
  expect(keyOf((hash) => hash.int(1.9))).toBe(keyOf((hash) => hash.int(1)));
});

function squares(count: number): Rect[] {
  return Array.from({ length: count }, (_, i) => {
    const [x1, y1] = [(i % 10) * 10, Math.floor(i / 10) * 10];
    return { x1, y1, x2: x1 + 8, y2: y1 + 8 };
  });
}

/**
 * Touching edges count as meeting.
 */
const meets = (a: Rect, b: Rect) => a.x1 <= b.x2 && b.x1 <= a.x2 && a.y1 <= b.y2 && b.y1 <= a.y2;

test("a short or unbounded list has no grid and answers with everything", () => {
  const corner = { x1: 0, y1: 0, x2: 1, y2: 1 };
  expect(new RectGrid(squares(23)).near(corner)).toHaveLength(23);
  // 24 is the shortest list with a grid: the root of 24 / 2 is about 3.46, rounded up to 4 cells
  // per side.
  expect(new RectGrid(squares(24)).cols).toBe(4);
  const unbounded = [...squares(30), { x1: 0, y1: 0, x2: Infinity, y2: 1 }];
  expect(new RectGrid(unbounded).near(corner)).toHaveLength(31);
});

test("a query misses no rectangle that it meets, names none twice and leaves most others out", () => {
  // The last rectangle spans all 15 by 15 cells, more than the 64 allowed, so it is kept beside
  // the grid and index 400 turns up in every answer.
  const rects = [...squares(400), { x1: 0, y1: 0, x2: 100, y2: 400 }];
  const grid = new RectGrid(rects);
  for (const query of [
    { x1: 31, y1: 52, x2: 47, y2: 75 },
    { x1: -50, y1: -50, x2: 4, y2: 4 },
    { x1: 99, y1: 390, x2: 900, y2: 900 },
  ]) {
    const found = grid.near(query);
    expect(found).toEqual([...new Set(found)].sort((a, b) => a - b));
    expect(found).toEqual(expect.arrayContaining(rects.flatMap((rect, i) => (meets(rect, query) ? [i] : []))));
    expect(found).toContain(400);
    expect(found.length).toBeLessThan(60);
  }
});
