/*
 * Reads areas out of texts, then compares outlines of given sizes with them, so the second table
 * also relies on the parsing that the first one checks.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { expect, test } from "vitest";
import type { Ring } from "./rings";
import { hasWrittenArea, writtenAreas } from "./writtenAreas";

const boxAt = (x: number, y: number): Rect => ({ x1: x - 5, y1: y - 1, x2: x + 5, y2: y + 1 });
const written = (text: string, x = 20, y = 20) => writtenAreas([{ text, box: boxAt(x, y) }]);

test.each([
  ["12.98 m²", 12.98],
  ["A: 12,98 m2", 12.98],
  ["Area: 3.98 m", 3.98], // its small 2 stands beside it
  ["1 275,5 m²", 1275.5],
  ["12.345 m²", 12.345],
  ["182 sq ft", 16.91],
  ["OFFICE 1,275 SF", 118.45],
  ["2.10 m", null],
  ["17 square holes", null],
  ["R 12 m 2x4", null],
])("reads the area in %j", (text, area) => {
  const [found] = written(text);
  // A null row stays null here, so its text must yield no area.
  expect(found?.area ?? null).toEqual(area && expect.closeTo(area, 2));
});

const room: Ring = [
  { x: 0, y: 0 },
  { x: 40, y: 0 },
  { x: 40, y: 40 },
  { x: 0, y: 40 },
];

// The open room's parts add up to 58.96, within 0.3% of 59, so null; the two rooms make 16.44,
// 0.14 off where about 0.05 is allowed, so false.
test.each([
  ["the same", 13.1, written("12.98 m²"), true],
  ["a strip too much", 13.8, written("12.98 m²"), false],
  ["rounded to whole metres", 3.4, written("3 m²"), true],
  ["parts of an open room", 59, [...written("31.28 m²"), ...written("27.68 m²", 20, 30)], null],
  ["two rooms and the doorway between them", 16.3, [...written("12.30 m²"), ...written("4.14 m²", 20, 30)], false],
  ["written in another room", 13, written("5 m²", 60, 20), null],
  ["cut off from its text", 2, written("12.98 m²", 42, 20), false],
])("an outline is compared with what is written in it: %s", (_, area, texts, isSame) => {
  // The point touches the box centred at x = 42, so that text counts although its middle is
  // outside the ring; the one at 60 is 18 away, beyond twice its height.
  expect(hasWrittenArea({ ring: room, area }, { x: 37, y: 20 }, texts)).toBe(isSame);
});
