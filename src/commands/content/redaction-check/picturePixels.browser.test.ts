import type { Size } from "@quorvel/core/geometry/geometry";
import { PackedScan, type Pixel } from "@quorvel/viewer/document/renderer/scans/packedScan";
import { expect, test } from "vitest";
import { pixelsUnder, readPicturePixels } from "./picturePixels";

const BLACK: Pixel = [0, 0, 0, 255];
const WHITE: Pixel = [255, 255, 255, 255];
const AREA = { x1: 40, y1: 20, x2: 80, y2: 60 };

/** Tells of a picture on a sheet of 200 by 100 units. */
function stateOf(picture: object, isStencil?: boolean): string | null {
  const pixels = readPicturePixels(picture, isStencil);
  return pixels && pixelsUnder(pixels, [200, 0, 0, 100, 0, 0], AREA);
}

test("a large scan is clean only when nothing is left of it", () => {
  const size = { width: 200, height: 100 };
  const rows = new Uint8Array((size.width / 8) * size.height).fill(0xff);
  const state = () => stateOf({ ...size, bitmap: PackedScan.pack(rows, size, [BLACK, WHITE]).buffer });
  rows[0] = 0; // beside the area
  expect(state()).toBe("clean");
  rows[50 * (size.width / 8) + 7] = 0b11110111;
  expect(state()).toBe("left");
});

test.each<[string, Size, boolean, string]>([
  ["a stencil", { width: 200, height: 100 }, true, "black"],
  ["a scan of A3", { width: 5000, height: 3500 }, false, "white"],
])("%s is clean only when nothing is left of it", (_, size, isStencil, ink) => {
  const context = new OffscreenCanvas(size.width, size.height).getContext("2d")!;
  context.fillStyle = ink;
  const stateWithDot = (x: number) => {
    context.fillRect(x * size.width, size.height / 2, 1, 1);
    return stateOf({ ...size, data: null, bitmap: context.canvas.transferToImageBitmap() }, isStencil);
  };
  expect([stateWithDot(0.1), stateWithDot(0.3)]).toEqual(["clean", "left"]);
});

test("a shape in one colour is left, and what a coarse mask leaves at the edge isn't", () => {
  const context = new OffscreenCanvas(200, 100).getContext("2d")!;
  const stateWith = (x: number, y: number, width: number, height: number) => {
    context.fillRect(x, y, width, height);
    return stateOf({ width: 200, height: 100, bitmap: context.canvas.transferToImageBitmap() });
  };
  expect([stateWith(0, 0, 41, 100), stateWith(50, 60, 20, 2)]).toEqual(["clean", "left"]);
  context.fillStyle = "white";
  expect([stateWith(0, 0, 41, 100), stateWith(0, 0, 200, 100)]).toEqual(["clean", "clean"]);
});

test("a picture that the renderer made smaller may blend at the edges of an area", () => {
  const context = new OffscreenCanvas(400, 200).getContext("2d")!;
  const stateWithBlended = (columns: number) => {
    context.fillStyle = "black";
    context.fillRect(80, 80, 80, 80);
    context.fillStyle = "grey";
    context.fillRect(80, 80, columns, 80);
    return stateOf({ width: 400, height: 200, bitmap: context.canvas.transferToImageBitmap() });
  };
  expect([stateWithBlended(1), stateWithBlended(4)]).toEqual(["clean", "left"]);
});
