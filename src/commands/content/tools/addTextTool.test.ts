/*
 * Checks how drags and clicks of the add-text tool become columns and boxes on sheets and in views
 * that are turned. The pointer methods are called directly with a minimal context, and results are
 * read from the shared store, the overlay and the callback given to the constructor.
 */
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import type { ToolContext } from "@quorvel/tools/drawing/base/tool";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { expect, test } from "vitest";
import { pageEditStore } from "../redaction-marks/pageEditStore";
import { AddTextTool } from "./addTextTool";

// The drag covers 100 by 40 units and a column takes 20. Upright, 100 / 20 gives 5 columns; turned
// by 90, the 40 units lie across, which gives 2. The overlay has as many items as columns: one
// outline and a divider fewer than columns.
test.each([
  [0, 5],
  [90, 2],
] as const)("columns are counted across the sheet as it is seen, turned by %i", (rotation, count) => {
  setCurrentAdapter(fakeAdapter({ pdfToClient: () => ({ x: 0, y: 0 }) }));
  const sheet = { ...makePageGeometry(0, { x1: 0, y1: 0, x2: 600, y2: 400 }), rotation };
  const tool = new AddTextTool("addText", { width: 9, height: 9 }, () => {});
  tool.activate({ page: () => sheet, setCursor() {}, requestRedraw() {} } as unknown as ToolContext);
  pageEditStore.set(({ textStyle }) => ({ textStyle: { ...textStyle, vertical: true, size: 20, lineSpacing: 1 } }));
  const at = (x: number, y: number) => ({ page: 0, pdf: { x, y } }) as ViewerPointer;
  tool.pointerDown(at(0, 0));
  tool.pointerMove(at(100, 40));
  expect([pageEditStore.get().regionColumns?.n, tool.overlay(0, 1).length]).toEqual([count, count]);
});

// The tap size is 40 by 20. Upright, the box runs from x 100 to 140 and down from y 100 to 80;
// turned by 90, right on the screen is up the page's y, so it becomes 20 by 40.
test.each([
  [0, { x1: 100, y1: 80, x2: 140, y2: 100 }],
  [90, { x1: 100, y1: 100, x2: 120, y2: 140 }],
  [180, { x1: 60, y1: 100, x2: 100, y2: 120 }],
  [270, { x1: 80, y1: 60, x2: 100, y2: 100 }],
] as const)(
  "a click gives a new text the room right of and below it, in a view turned by %i",
  (viewerRotation, box) => {
    const page = makePageGeometry(0, { x1: 0, y1: 0, x2: 600, y2: 400 });
    const boxes: Rect[] = [];
    const tool = new AddTextTool("addText", { width: 40, height: 20 }, (_, drawn) => boxes.push(drawn));
    tool.activate({ page: () => page, viewerRotation, setCursor() {}, requestRedraw() {} } as unknown as ToolContext);
    const click = { page: 0, pdf: { x: 100, y: 100 } } as ViewerPointer;
    tool.pointerDown(click);
    tool.pointerUp(click);
    expect(boxes).toEqual([box]);
  },
);
