/*
 * Checks the number, extent and opacity of the bars that `textLineBars` makes, and that blank text
 * gives none.
 */
import type { TextItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { BLACK } from "@quorvel/core/geometry/colour";
import { expect, test } from "vitest";
import { textLineBars } from "./textLineBars";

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
  // Without its trailing space the longest line has 4 letters, 4 × 10 × 0.58 = 23.2 wide and
  // ending at the right edge; the opacity is 0.5 × 0.6.
  expect([Math.min(...xs), Math.max(...xs), bars?.opacity]).toEqual([100 - 4 * 5.8, 100, 0.3]);
  expect(textLineBars({ ...item, text: " \n " })).toBeNull();
});
