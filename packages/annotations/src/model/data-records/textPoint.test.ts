/*
 * Checks in the drawing list, and not in the stored data, how thick a stamp's frame comes out with
 * and without a paper point.
 */
import { expect, test } from "vitest";
import { markupDrawingList } from "../../drawing/drawing-lists/markupDrawingList";
import { TEXT_POINT_KEY } from "../dataKeys";
import { createAnnotation } from "../operations/createAndUpdate";
import { withPaperPoint } from "./textPoint";

// A unit of 10 stores 1 / 10 = 0.1 under both keys. The second row has no paper point, which then
// reads as 1.
test.each([
  ["a new stamp has a frame as thick as on other sheets", withPaperPoint("stamp", {}, 10), 0.1],
  ["one of an earlier version keeps the frame that it had", { [TEXT_POINT_KEY]: 0.1 }, 1],
])("%s", (_, data, width) => {
  const box = { x1: 0, y1: 0, x2: 15, y2: 5 };
  const look = { name: "Approved", image: null, strokeWidth: 0.1, data };
  const stamp = createAnnotation("stamp", { page: 0, box, rotation: 0, ...look });
  expect(markupDrawingList(stamp)[0]).toMatchObject({ stroke: { width } });
});
