/*
 * Checks how sheet numbers are told from paper sizes, units and other text, and which corner of a
 * turned page is taken for the title block.
 */
import { expect, test } from "vitest";
import { lastSheetNumberInText, sheetLetters, sheetNumberPrefix, titleBlockCorner } from "./sheetNumbers";

test.each([
  ["A-101", "A"],
  [" FP2.01 ", "FP"],
  ["E101A", "E"],
  ["M.201", "M"],
  ["101-A", "A"],
  ["120-MM", ""],
  ["A1", ""],
  ["a-101", ""],
  ["ABCD-1", ""],
  ["A-12345", ""],
])("the discipline letters of %s are '%s'", (text, letters) => expect(sheetNumberPrefix(text)).toBe(letters));

test("reads letters of a number that is not complete", () => {
  expect(["ad-101", "struct", "12"].map(sheetLetters)).toEqual(["AD", "STR", ""]);
});

test("the last sheet number in a text", () => {
  // The comma is stripped before matching, and the later A1 is passed over as a paper size, so
  // 101-A is last.
  expect(lastSheetNumberInText("A-100 SHEET 101-A, SCALE 1:100 A1")).toBe("101-A");
  expect(lastSheetNumberInText("no number")).toBeNull();
});

test("the title block lies at the lower right of the page as it is shown", () => {
  const page = { x1: 0, y1: 0, x2: 100, y2: 200 };
  expect(titleBlockCorner(page, 0)).toEqual({ x1: 60, y1: 0, x2: 100, y2: 80 });
  // 89 counts as a quarter turn, so the corner is at the page's upper right: x from 100 - 0.4 *
  // 100, y from 200 - 0.4 * 200.
  expect(titleBlockCorner(page, 89)).toEqual({ x1: 60, y1: 120, x2: 100, y2: 200 });
  expect(titleBlockCorner(page, 180)).toEqual({ x1: 0, y1: 120, x2: 40, y2: 200 });
  expect(titleBlockCorner(page, -90)).toEqual({ x1: 0, y1: 0, x2: 40, y2: 80 });
  // A box without width gives null, not an empty corner.
  expect(titleBlockCorner({ ...page, x2: 0 }, 0)).toBeNull();
  expect(titleBlockCorner(null, 0)).toBeNull();
});
