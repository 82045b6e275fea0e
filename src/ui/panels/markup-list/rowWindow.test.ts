/*
 * Checks the arithmetic that decides which lines of a long list are drawn, where it scrolls and
 * where a popup stands. The functions are called with plain numbers, without a page, and the cases
 * include a zero height, NaN and a huge offset.
 */
import { describe, expect, test } from "vitest";
import { nextRowHeight, rowSegments, rowWindow, scrollTargetFor } from "./rowWindow";
import { placePopupBesideTable } from "./toolbar/BesideTablePopup";

// With 201 lines at the top, 800 / 30 rounds up to 27 lines, and 20 more give 47. At 15,000 the
// first line is 500, so the part runs from 480 to 500 + 10 + 20. The last case has an unusable
// view height and row height, which fall back to 800 and 30.
test.each([
  [200, 0, 800, 30, { start: 0, end: 200 }],
  [201, 0, 800, 30, { start: 0, end: 47 }],
  [1000, 15_000, 300, 30, { start: 480, end: 530 }],
  [1000, 1e9, 0, 3, { start: 979, end: 1000 }],
])("of %i lines, scrolled to %i, a part is drawn", (count, top, height, rowHeight, expected) => {
  expect(rowWindow(count, top, height, rowHeight)).toEqual(expected);
});

describe("the line with the focus stays", () => {
  const parts = (focused: number | null) =>
    rowSegments(100, { start: 40, end: 60 }, focused).map(({ kind, from, to }) => `${kind} ${from}-${to}`);
  // Index 100 is past the last line, so it adds no segment.
  test.each([
    [null, ["gap 0-40", "rows 40-60", "gap 60-100"]],
    [50, ["gap 0-40", "rows 40-60", "gap 60-100"]],
    [0, ["rows 0-1", "gap 1-40", "rows 40-60", "gap 60-100"]],
    [80, ["gap 0-40", "rows 40-60", "gap 60-80", "rows 80-81", "gap 81-100"]],
    [100, ["gap 0-40", "rows 40-60", "gap 60-100"]],
  ])("at %s", (focused, expected) => {
    expect(parts(focused)).toEqual(expected);
  });
});

test("a line out of view is scrolled to the middle under the headings", () => {
  const box = { top: 0, height: 430, rowHeight: 30, headerHeight: 30 };
  expect(scrollTargetFor(5, box)).toBeNull();
  expect(scrollTargetFor(100, box)).toBe(3000 - 185);
  expect(scrollTargetFor(0, { ...box, top: 500 })).toBe(0);
});

test("small differences in height are left alone", () => {
  expect([nextRowHeight(30, 30.4), nextRowHeight(30, 3), nextRowHeight(30, 36), nextRowHeight(30, Number.NaN)]).toEqual(
    [30, 30, 36, 30],
  );
});

// The popup is 320 wide and stays 8 clear of the table: 600 - 8 - 320 = 272, and 500 + 8 = 508. In
// the last case neither side has 320 free, so it goes below.
test.each([
  [600, 1000, { left: 272, top: 54, placement: "left" }],
  [100, 500, { left: 508, top: 54, placement: "right" }],
  [100, 1000, { left: 672, top: 98, placement: "below" }],
])("a popup finds its place beside a table from %i to %i", (left, right, expected) => {
  const area = { left, right, top: 60, bottom: 700 };
  const anchor = { left: 700, right: 728, top: 22, bottom: 50 };
  const room = { width: 1010, height: 800 };
  expect(placePopupBesideTable({ width: 320, height: 300 }, area, anchor, room, 90)).toEqual(expected);
});
