/*
 * Slides a label 20 wide along a line of 100: an obstacle from 45 to 55 moves its centre in steps
 * of 1 from 50 to 35, where the two just touch.
 */
import { expect, test } from "vitest";
import { labelSpotOnLine } from "./lineLabelSpot";

test.each([
  ["nothing in the way", [], 0.5],
  ["something in the middle", [{ x1: 45, y1: -5, x2: 55, y2: 5 }], 0.35],
  ["only touching", [{ x1: 60, y1: -5, x2: 70, y2: 5 }], 0.5],
  ["everything covered", [{ x1: 0, y1: -5, x2: 100, y2: 5 }], 0.5],
])("a label finds its place along a line: %s", (_, obstacles, spot) => {
  const size = { width: 20, height: 4 };
  expect(labelSpotOnLine({ x: 0, y: 0 }, { x: 100, y: 0 }, size, obstacles, 2)).toBeCloseTo(spot);
  expect(labelSpotOnLine({ x: 0, y: 0 }, { x: 22, y: 0 }, size, obstacles, 2)).toBe(0.5); // too short
});
