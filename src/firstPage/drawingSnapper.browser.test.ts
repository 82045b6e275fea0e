/*
 * Checks against the real PDF renderer that a snapper finds line ends and corners once its pages
 * are preloaded.
 */
import { openPdfWithRenderer } from "@quorvel/viewer/document/opening";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { expect, test } from "vitest";
import { drawingSnapper } from "./drawingSnapper";

test("points snap to the lines of a page that was read in the background", async () => {
  const document = await openPdfWithRenderer(testDrawing(["20 30 m 120 30 l S", "50 50 100 20 re f"]));
  const snapper = drawingSnapper(document);
  await Promise.all([0, 1].map((page) => snapper.preload(page)));
  // The pointer is 2 across and 3 up from the line's end, about 3.6 away and so within the reach
  // of 10.
  expect(snapper.snap(0, { x: 118, y: 33 }, 10)).toMatchObject({ point: { x: 120, y: 30 }, kind: "endpoint" });
  expect(snapper.snap(1, { x: 149, y: 71 }, 10)).toMatchObject({ point: { x: 150, y: 70 } });
  expect(snapper.snap(1, { x: 20, y: 20 }, 10)).toBeNull();
  await document.destroy();
});
