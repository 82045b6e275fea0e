/*
 * Sends made-up touches to a viewer while `attachPinchZoom` listens, and checks the zoom and the
 * point of the page under the fingers.
 */
import { testViewers } from "@quorvel/viewer/viewer/testViewer";
import { expect, test } from "vitest";
import { attachPinchZoom } from "./pinchZoom";

const { viewerOn } = testViewers();

test("two fingers zoom about their middle and take the page along", async () => {
  const viewer = await viewerOn(1, { zoom: 2 });
  const detach = attachPinchZoom(viewer);
  const touch = (type: string, pointerId: number, clientX: number, clientY: number) =>
    viewer.element.dispatchEvent(new PointerEvent(type, { pointerType: "touch", pointerId, clientX, clientY }));
  const pointAt = (x: number, y: number) => viewer.pageAtViewer(viewer.clientToViewer(x, y))!.pdf;

  touch("pointerdown", 1, 400, 400);
  touch("pointermove", 1, 300, 400);
  // One finger alone doesn't zoom.
  expect(viewer.zoom).toBe(2);
  touch("pointerdown", 2, 500, 400);
  const held = pointAt(400, 400);
  // The fingers go from 200 pixels apart to 300, so the zoom becomes 2 × 300 / 200 = 3.
  touch("pointermove", 2, 600, 400);
  expect(viewer.zoom).toBe(3);
  touch("pointermove", 1, 300, 300);
  touch("pointermove", 2, 600, 300);
  expect(pointAt(450, 300).x).toBeCloseTo(held.x, -1);
  expect(pointAt(450, 300).y).toBeCloseTo(held.y, -1);

  const grabbed = pointAt(450, 300);
  // Each event moves the middle by half a pixel; if such fractions were lost, the page would stay
  // behind.
  for (let y = 299; y >= 240; y--) {
    touch("pointermove", 1, 300, y);
    touch("pointermove", 2, 600, y);
  }
  expect(pointAt(450, 240).y).toBeCloseTo(grabbed.y, -0.5);

  touch("pointerup", 1, 300, 240);
  touch("pointermove", 2, 900, 240);
  expect(viewer.zoom).toBe(3);
  detach();
});
