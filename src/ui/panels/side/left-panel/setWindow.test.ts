/*
 * Checks the window's limits and the smallest scroll to a row.
 */
import { expect, test } from "vitest";
import { setWindow, topToShowRow } from "./setWindow";

test("a long set's list holds the rows round the view", () => {
  expect(setWindow(199, 3000, 400)).toEqual({ start: 0, end: 199 });
  expect(setWindow(200, 0, 400)).toEqual({ start: 0, end: 40 });
  // Rows 1000 to 1020 are in view, with 20 more on both sides.
  expect(setWindow(2000, 1000 * 22, 440)).toEqual({ start: 980, end: 1040 });
});

test("the sheet in view stays in view", () => {
  expect([5, 10, 40].map((row) => topToShowRow(row, 220, 440))).toEqual([110, null, 41 * 22 - 440]);
});
