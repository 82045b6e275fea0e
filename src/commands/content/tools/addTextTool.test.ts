import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import type { ToolContext } from "@quorvel/tools/drawing/base/tool";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { expect, test } from "vitest";
import { pageEditStore } from "../redaction-marks/pageEditStore";
import { AddTextTool } from "./addTextTool";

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
