/*
 * Runs the canvas search against a real browser, where an oversized canvas can be created and yet
 * take no colour.
 */
import { expect, test } from "vitest";
import { allocateRenderCanvas } from "./renderCanvas";

test("finds a canvas that draws where the browser silently refuses the wanted one", () => {
  const create = (width: number, height: number) => Object.assign(document.createElement("canvas"), { width, height });
  const canvas = allocateRenderCanvas(
    80_000,
    10,
    create,
    (target) => target.getContext("2d"),
    () => {},
  )!;
  expect(canvas.width).toBe(60_000); // Chromium draws sides of up to 65,535 pixels
  const context = canvas.target.getContext("2d")!;
  const corner = () => [...context.getImageData(canvas.width - 1, 9 * canvas.scale, 1, 1).data];
  // Transparent again after the test draw; the black fill below shows that its white fill style
  // was restored too.
  expect(corner()).toEqual([0, 0, 0, 0]);
  context.fillRect(0, 0, canvas.width, canvas.height);
  expect(corner()).toEqual([0, 0, 0, 255]);
});
