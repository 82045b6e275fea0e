/*
 * Checks the size, content and eviction of the small pictures against real canvases, since the
 * store scales with `drawImage`. Each test fills its own store through `take`, whose answer tells
 * whether a picture was kept, and then reads back canvases, pages and bytes. A canvas width of 0
 * shows that the memory was given back.
 */
import { expect, test } from "vitest";
import type { RenderRequest } from "../planning/renderRequest";
import { PagePictureStore } from "./pagePictureStore";

const request = (page: number, rotation = 0): RenderRequest => ({
  page,
  zoom: 1,
  rotation,
  region: null,
  devicePixelRatio: 1,
  role: "page",
});

/**
 * The right half stays transparent, so a scaled copy can be told from a cropped or blank one.
 */
function drawnPage(width: number, height: number): HTMLCanvasElement {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const context = canvas.getContext("2d")!;
  context.fillStyle = "#ff0000";
  context.fillRect(0, 0, width / 2, height);
  return canvas;
}

// The longer side is an eighth, at most 256: 4000 gives 500, cut to 256, and 3000 shrinks alike to
// 192. A side never rounds below 1.
test.each([
  [1000, 2000, [125, 250]],
  [4000, 3000, [256, 192]],
  [7, 3000, [1, 256]],
  [4, 4, [1, 1]],
  [0.5, 100, null],
  [Number.NaN, 100, null],
])("makes a small picture of %s by %s pixels", (width, height, expected) => {
  const store = new PagePictureStore();
  expect(store.take(request(0), drawnPage(8, 8), width, height, 0)).toBe(expected !== null);
  const picture = store.get(0);
  expect(picture && [picture.canvas.width, picture.canvas.height]).toEqual(expected);
});

test("draws the page, once for each rotation", () => {
  const store = new PagePictureStore();
  const page = drawnPage(800, 400);
  expect(store.take({ ...request(0), region: { x1: 0, y1: 0, x2: 9, y2: 9 } }, page, 800, 400, 0)).toBe(false);
  expect(store.take(request(0), page, 800, 400, 0)).toBe(true);
  const { canvas } = store.get(0)!;
  const context = canvas.getContext("2d")!;
  expect([...context.getImageData(20, 25, 1, 1).data, context.getImageData(80, 25, 1, 1).data[3]]).toEqual([
    255, 0, 0, 255, 0,
  ]);
  expect(store.take(request(0), page, 800, 400, 0)).toBe(false);
  expect(store.take(request(0, 90), page, 400, 800, 0)).toBe(true);
  // The turned picture replaces the upright one, whose canvas is emptied.
  expect([store.has(0, 0), store.has(0, 90), canvas.width, store.bytes]).toEqual([false, true, 0, 50 * 100 * 4]);
});

test("gives the room to the pages nearest to the one looked at", () => {
  const store = new PagePictureStore({ maxBytes: 2 * 10 * 10 * 4 });
  const take = (page: number) => store.take(request(page), drawnPage(80, 80), 80, 80, 5);
  // Two pictures fit. From focus 5, page 2 lies 3.5 away and yields to page 8 at 3; page 1, at
  // 4.5, is refused.
  expect([take(2), take(7), take(8)]).toEqual([true, true, true]);
  expect(store.pages).toEqual([7, 8]);
  expect(take(1)).toBe(false);
  expect(store.pages).toEqual([7, 8]);
  store.remap(new Map([[8, 0]]));
  expect([store.pages, store.get(0)?.request.page, store.bytes]).toEqual([[0], 0, 400]);
});

test("keeps nothing of a source that can't be drawn", () => {
  const made: HTMLCanvasElement[] = [];
  const createCanvas = () => {
    made.push(document.createElement("canvas"));
    return made[0];
  };
  const store = new PagePictureStore({ createCanvas });
  // The stated 80 by 80 passes the size check, so the failure comes from `drawImage`, which throws
  // for an empty canvas.
  expect(store.take(request(0), drawnPage(0, 0), 80, 80, 0)).toBe(false);
  expect([made[0].width, store.bytes, store.pages]).toEqual([0, 0, []]);
});
