/*
 * Checks the blank-picture test and the canvas pool with real canvases, since both depend on
 * pixels that a browser draws.
 */
import { expect, test } from "vitest";
import type { RenderRequest } from "../../rendering/planning/renderRequest";
import { CanvasPool } from "./canvasPool";
import { isBlankPicture } from "./inkTest";

const REQUEST: RenderRequest = { page: 0, zoom: 1, rotation: 0, region: null, devicePixelRatio: 1, role: "page" };

function picture(paint: (context: CanvasRenderingContext2D) => void) {
  const canvas = document.createElement("canvas");
  canvas.width = 96;
  canvas.height = 96;
  const context = canvas.getContext("2d")!;
  context.fillStyle = "#ffffff";
  context.fillRect(0, 0, 96, 96);
  context.fillStyle = "#000000";
  paint(context);
  const result = { request: REQUEST, width: 96, height: 96, partial: true };
  // The same pixels in both forms, because `isBlankPicture` scales a canvas down but picks samples
  // from image data.
  return [
    { ...result, pixels: canvas },
    { ...result, pixels: context.getImageData(0, 0, 96, 96) },
  ];
}

test("tells white paper from a picture with a single mark", () => {
  expect(picture(() => {}).map(isBlankPicture)).toEqual([true, true]);
  // Scaled to 48 pixels a side, the mark still fills one pixel; in the image data every fourth
  // pixel is sampled, which hits column 8.
  expect(picture((context) => context.fillRect(8, 8, 2, 2)).map(isBlankPicture)).toEqual([false, false]);
});

test("keeps canvases for reuse, as many and as large as it may", () => {
  const pool = new CanvasPool({ maxCount: 2, maxBytes: 60_000 });
  const [a, b, c] = [pool.take(), pool.take(), pool.take()];
  for (const canvas of [a, b, c]) {
    canvas.width = 100;
    canvas.height = 100;
  }
  a.getContext("2d")!.fillRect(0, 0, 100, 100);
  // At 40,000 bytes each, `a` fits, `b` would pass 60,000 and is held emptied, and `c` exceeds the
  // count and is dropped. The second `a` and the foreign canvas change nothing.
  for (const canvas of [a, b, c, a, document.createElement("canvas")]) pool.give(canvas);
  expect(pool.stats).toEqual({ created: 3, reused: 0, sameSize: 0, dropped: 1, held: 2, heldBytes: 40_000 });
  expect([b.width, c.width]).toEqual([0, 0]);
  expect(pool.take(100, 100)).toBe(a);
  expect([...a.getContext("2d")!.getImageData(5, 5, 1, 1).data]).toEqual([0, 0, 0, 0]);
  expect(pool.stats).toMatchObject({ reused: 1, sameSize: 1, held: 1, heldBytes: 0 });
});
