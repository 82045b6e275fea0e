/*
 * Drives attachPinchZoom with made-up touch events on a real viewer in a browser. Each test reads
 * the page point under the middle of the fingers, moves them in turn, and reads the point under
 * the new middle. A distance between page points times the zoom is a distance in screen pixels, so
 * a limit of 2 means two pixels.
 */
import { pointDistance } from "@quorvel/core/geometry/point";
import { testViewers } from "@quorvel/viewer/viewer/testViewer";
import { expect, test } from "vitest";
import { attachPinchZoom } from "./pinchZoom";

const { viewerOn } = testViewers();

test("what two fingers hold is between them in the end, though a page shown whole can't follow them at first", async () => {
  const viewer = await viewerOn(1);
  viewer.setRotation(90);
  const detach = attachPinchZoom(viewer);
  const touch = (type: string, pointerId: number, clientX: number, clientY: number) =>
    viewer.element.dispatchEvent(new PointerEvent(type, { pointerType: "touch", pointerId, clientX, clientY }));
  const pointAt = (x: number, y: number) => viewer.pageAtViewer(viewer.clientToViewer(x, y))!.pdf;

  const held = pointAt(300, 500);
  touch("pointerdown", 1, 280, 500);
  touch("pointerdown", 2, 320, 500);
  for (let step = 1; step <= 40; step++) {
    touch("pointermove", 1, 280 + step, 500 - step);
    touch("pointermove", 2, 320 + step, 500 - step);
  }
  // The fingers spread from 40 to 160 pixels, four times the zoom, about a middle that stays at
  // (340, 460).
  for (let step = 1; step <= 60; step++) {
    touch("pointermove", 1, 320 - step, 460);
    touch("pointermove", 2, 360 + step, 460);
  }
  expect(pointDistance(pointAt(340, 460), held) * viewer.zoom).toBeLessThan(2);
  detach();
});

test("two fingers zoom about their middle and take the page along", async () => {
  const viewer = await viewerOn(1, { zoom: 2 });
  const detach = attachPinchZoom(viewer);
  const touch = (type: string, pointerId: number, clientX: number, clientY: number) =>
    viewer.element.dispatchEvent(new PointerEvent(type, { pointerType: "touch", pointerId, clientX, clientY }));
  const pointAt = (x: number, y: number) => viewer.pageAtViewer(viewer.clientToViewer(x, y))!.pdf;

  touch("pointerdown", 1, 400, 400);
  touch("pointermove", 1, 300, 400);
  // One finger alone changes no zoom.
  expect(viewer.zoom).toBe(2);
  touch("pointerdown", 2, 500, 400);
  const held = pointAt(400, 400);
  touch("pointermove", 2, 600, 400);
  // The distance grew from 200 to 300 pixels, so zoom 2 becomes 2 * 300 / 200 = 3.
  expect(viewer.zoom).toBe(3);
  touch("pointermove", 1, 300, 300);
  touch("pointermove", 2, 600, 300);
  // A precision of -1 lets the values differ by less than 5 page units.
  expect(pointAt(450, 300).x).toBeCloseTo(held.x, -1);
  expect(pointAt(450, 300).y).toBeCloseTo(held.y, -1);

  const grabbed = pointAt(450, 300);
  for (let y = 299; y >= 240; y--) {
    touch("pointermove", 1, 300, y);
    touch("pointermove", 2, 600, y);
  }
  expect(pointAt(450, 240).y).toBeCloseTo(grabbed.y, -0.5);

  const spread = pointAt(450, 240);
  for (let x = 2; x <= 80; x += 2) {
    touch("pointermove", 1, 300 - x, 240);
    touch("pointermove", 2, 600 + x, 240);
  }
  expect(pointDistance(pointAt(450, 240), spread) * viewer.zoom).toBeLessThan(2);

  // With one finger left the pinch is over, so the other's long move must leave the zoom as it is.
  touch("pointerup", 1, 300, 240);
  const { zoom } = viewer;
  touch("pointermove", 2, 900, 240);
  expect(viewer.zoom).toBe(zoom);
  detach();
});
