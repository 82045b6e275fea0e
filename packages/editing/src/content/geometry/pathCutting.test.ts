/*
 * Checks how curves become lines and how polygons and lines are cut along a rectangle. Most cases
 * share a square of side 10 with a hole of side 6 in it, so that the expected areas and cuts can
 * be worked out by hand.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { polygonArea } from "@quorvel/core/geometry/polygon";
import { rectFromCoords, rectFromPoints, rectsOverlap } from "@quorvel/core/geometry/rect";
import { expect, test } from "vitest";
import {
  flattenSegments,
  invertIfRegular,
  polygonMinusRect,
  polygonRectOverlapArea,
  polylineOutsideRect,
  segmentRangeInRect,
} from "./pathCutting";

const at = (x: number, y: number): Point => ({ x, y });
const SQUARE = [at(0, 0), at(10, 0), at(10, 10), at(0, 10)];
const HOLE = rectFromCoords(2, 2, 8, 8);

test("paths become lines", () => {
  const curve = { op: "C", c1: at(0, 1), c2: at(1, 1), p: at(1, 0) } as const;
  const [flat] = flattenSegments([{ op: "M", p: at(0, 0) }, curve]);
  // Sixteen steps and the starting point make 17 points. Index 8 is the middle of the curve: x is
  // (3 * 1 + 1) / 8 = 0.5 and y is (3 * 1 + 3 * 1) / 8 = 0.75.
  expect(flat).toMatchObject({ closed: false, points: { length: 17, 8: at(0.5, 0.75), 16: at(1, 0) } });
  // A line without a move before it starts at the origin. The second Z finds no points and adds
  // nothing, and after it the next line starts where the closed subpath began.
  expect(
    flattenSegments([
      { op: "L", p: at(5, 5) },
      { op: "Z" },
      { op: "Z" },
      { op: "L", p: at(1, 1) },
      { op: "M", p: at(9, 9) },
    ]),
  ).toEqual([
    { points: [at(0, 0), at(5, 5)], closed: true },
    { points: [at(0, 0), at(1, 1)], closed: false },
    { points: [at(9, 9)], closed: false },
  ]);
});

test("a polygon loses what lies in a rectangle", () => {
  const pieces = polygonMinusRect(SQUARE, HOLE);
  expect(pieces.map(rectFromPoints)).toEqual([
    rectFromCoords(0, 0, 2, 10),
    rectFromCoords(8, 0, 10, 10),
    rectFromCoords(2, 0, 8, 2),
    rectFromCoords(2, 8, 8, 10),
  ]);
  // The pieces measure 20 + 20 + 12 + 12 = 64 and the overlap 36, so nothing is lost or counted
  // twice.
  expect(pieces.reduce((area, piece) => area + polygonArea(piece), polygonRectOverlapArea(SQUARE, HOLE))).toBeCloseTo(
    100,
  );
  // Slivers without an area that remain along the shared border are dropped.
  expect(polygonMinusRect(SQUARE, rectFromCoords(0, 0, 10, 10))).toEqual([]);
});

test.each([
  [
    [at(0, 5), at(10, 5)],
    [
      [at(0, 5), at(2, 5)],
      [at(8, 5), at(10, 5)],
    ],
  ],
  [[at(3, 3), at(5, 5)], []],
  [[at(3, 2), at(7, 2)], []],
  [[at(0, 4), at(4, 0)], [[at(0, 4), at(4, 0)]]],
  [
    [at(0, 0), at(0, 5), at(5, 5), at(5, 9.1)],
    [
      [at(0, 0), at(0, 5), at(2, 5)],
      [at(5, 8), at(5, 9.1)],
    ],
  ],
])("a line loses what lies in a rectangle", (line, pieces) => {
  // A line along the border counts as inside and vanishes, while one that meets just the corner at
  // (2, 2) stays in one piece.
  expect(polylineOutsideRect(line, HOLE)).toEqual(pieces);
});

test("rectangles that touch don't overlap, and flat matrices have no inverse", () => {
  expect(rectsOverlap(rectFromCoords(0, 0, 1, 1), rectFromCoords(1, 0, 2, 1))).toBe(false);
  expect(segmentRangeInRect(at(0, 0), at(4, 4), HOLE)).toEqual([0.5, 1]);
  // The determinant is 1e-14, below the limit of 1e-12.
  expect(invertIfRegular([1e-7, 0, 0, 1e-7, 0, 0])).toBeNull();
  expect(invertIfRegular([2, 0, 0, 2, 0, 0])?.[0]).toBe(0.5);
});
