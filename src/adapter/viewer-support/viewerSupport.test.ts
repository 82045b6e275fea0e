/*
 * Checks five small helpers of the viewer, each on its own: the layer list, label places along a
 * line, page flushing, search snippets and bars for small text. The inputs are small enough to
 * work out the expected values by hand, and the only state outside a test is the clock, which the
 * flusher's test replaces and puts back.
 */
import type { TextItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { BLACK } from "@quorvel/core/geometry/colour";
import { expect, test, vi } from "vitest";
import { pdfLayerList } from "./layerTree";
import { labelSpotOnLine } from "./lineLabelSpot";
import { PageFlusher } from "./pageFlusher";
import { searchSnippet } from "./searchSnippet";
import { textLineBars } from "./textLineBars";

test("layers are listed in the order of the file, under their groups", () => {
  const groups = new Map(["a", "b", "c", "d"].map((id) => [id, { name: ` ${id} `, visible: id !== "b" }]));
  // An array after an entry holds its children, so b goes under a. The second a and the unknown id
  // are dropped, the blank label becomes "Group", and d, which the order leaves out, comes last.
  const order = ["a", ["b", "a"], { name: " ", order: ["c", "unknown"] }];
  expect(pdfLayerList(groups, order)).toEqual([
    { id: "a", name: "a", visible: true },
    { id: "b", name: "b", visible: false, depth: 1, parent: "a" },
    { id: "label:1", name: "Group", visible: true, group: true },
    { id: "c", name: "c", visible: true, depth: 1, parent: "label:1" },
    { id: "d", name: "d", visible: true },
  ]);
  let deep: unknown[] = ["a"];
  for (let depth = 0; depth < 40; depth++) deep = [deep];
  expect(pdfLayerList(groups, deep)[0]).toEqual({ id: "a", name: "a", visible: true });
});

test.each([
  ["nothing in the way", [], 0.5],
  ["something in the middle", [{ x1: 45, y1: -5, x2: 55, y2: 5 }], 0.35],
  ["only touching", [{ x1: 60, y1: -5, x2: 70, y2: 5 }], 0.5],
  ["everything covered", [{ x1: 0, y1: -5, x2: 100, y2: 5 }], 0.5],
])("a label finds its place along a line: %s", (_, obstacles, spot) => {
  // At 0.5 the label covers x from 40 to 60, so an obstacle that begins at 60 only touches it. One
  // from 45 to 55 pushes it to 0.35, where it covers 25 to 45.
  const size = { width: 20, height: 4 };
  expect(labelSpotOnLine({ x: 0, y: 0 }, { x: 100, y: 0 }, size, obstacles, 2)).toBeCloseTo(spot);
  expect(labelSpotOnLine({ x: 0, y: 0 }, { x: 22, y: 0 }, size, obstacles, 2)).toBe(0.5); // too short
});

test("a snippet tells where it was clipped", () => {
  const text = "The pump  stands in the plant room on the roof";
  // Both sides are trimmed before they are compared: 8 characters against 8, so the double space
  // doesn't count as clipped.
  expect(searchSnippet(text, 10, 16)).toMatchObject({ before: "The pump ", match: "stands", clippedStart: false });
  expect(searchSnippet(text, 24, 29, 5, 5)).toEqual({
    ...{ before: "the ", match: "plant", after: " room", clippedStart: true, clippedEnd: true },
  });
});

test("changed pages are told of once, in order", () => {
  vi.useFakeTimers();
  const flush = vi.fn();
  const flusher = new PageFlusher(flush);
  flusher.mark([3, 1]);
  flusher.mark([3]);
  vi.advanceTimersByTime(350);
  // One call with one argument, the sorted pages; page 3 was marked twice.
  expect(flush.mock.calls).toEqual([[[1, 3]]]);
  flusher.mark([2]);
  flusher.cancel();
  vi.runAllTimers();
  expect(flush).toHaveBeenCalledTimes(1);
  vi.useRealTimers();
});

test("small text becomes bars as long as its lines", () => {
  const item: TextItem = {
    kind: "text",
    text: "ab\n\nabcd ",
    box: { x1: 0, y1: 0, x2: 100, y2: 100 },
    rotation: 0,
    font: { family: "Helvetica", size: 10, colour: BLACK },
    align: "right",
    verticalAlign: "top",
    opacity: 0.5,
  };
  const bars = textLineBars(item);
  expect(bars?.path.filter(({ op }) => op === "M")).toHaveLength(2);
  const xs = bars?.path.flatMap((step) => (step.op === "M" || step.op === "L" ? [step.x] : [])) ?? [];
  // The longest line counts 4 characters without its trailing space, at 5.8 each: right-aligned,
  // its bar runs from 76.8 to 100. The empty line has no bar.
  expect([Math.min(...xs), Math.max(...xs), bars?.opacity]).toEqual([100 - 4 * 5.8, 100, 0.3]);
  expect(textLineBars({ ...item, text: " \n " })).toBeNull();
});
