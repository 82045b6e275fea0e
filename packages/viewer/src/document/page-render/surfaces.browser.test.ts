/*
 * Checks that a frame surface still hands over a finished picture after an early copy was taken
 * from it.
 */
import { expect, test } from "vitest";
import { FrameSurface } from "./surfaces";

test("the last picture of a render is there at its end, though it was shown as an early one just before", async () => {
  const drawn = new OffscreenCanvas(4, 4);
  const context = drawn.getContext("2d")!;
  context.fillStyle = "#ff0000";
  context.fillRect(0, 0, 4, 4);

  const surface = new FrameSurface({ width: 4, height: 4 });
  surface.target.canvas!.getContext("2d")!.drawImage(drawn.transferToImageBitmap(), 0, 0);
  const early = surface.copy();
  const final = surface.take();
  // The early canvas is its caller's own, so the finished picture must be another one.
  expect(final).not.toBe(early);
  expect([...final.getContext("2d")!.getImageData(1, 1, 1, 1).data]).toEqual([255, 0, 0, 255]);
});
