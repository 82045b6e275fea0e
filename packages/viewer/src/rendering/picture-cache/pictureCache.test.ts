import { expect, test } from "vitest";
import type { RenderRequest, RenderResult } from "../planning/renderRequest";
import { PictureCache } from "./pictureCache";

/** A picture of 100 bytes, unless it is told otherwise. */
function picture(page: number, changes: Partial<RenderRequest> = {}, width = 5): RenderResult {
  // `freePixels` recognises a canvas by `getContext` and sets its width to 0, which `isFreed`
  // looks for.
  const canvas = { getContext: () => null, width, height: 5 };
  const request = { page, zoom: 1, rotation: 0, region: null, devicePixelRatio: 1, role: "page", ...changes } as const;
  return { request, width, height: 5, pixels: canvas as unknown as HTMLCanvasElement, partial: false };
}
const isFreed = ({ pixels }: RenderResult) => pixels.width === 0;
const pagesOf = (cache: PictureCache) => cache.entries().map(({ request }) => request.page);

function cacheOf(pictures: readonly RenderResult[], maxBytes?: number): PictureCache {
  const cache = new PictureCache({ maxBytes });
  for (const picture of pictures) cache.put(picture);
  return cache;
}

test("gives up the farthest pages first, protected ones last", () => {
  const cache = cacheOf([], 300);
  cache.setFocus(5);
  for (const page of [3, 7, 5]) cache.put(picture(page));
  expect([cache.distance(7), cache.distance(3)]).toEqual([2, 2.5]);
  cache.put(picture(6));
  expect(pagesOf(cache)).toEqual([7, 5, 6]);
  // Page 7 is farthest but protected, and the new page 4 is kept, so page 6 at distance 1 goes
  // before page 5 at 0.
  cache.put(picture(4), new Set([7]));
  expect(pagesOf(cache)).toEqual([7, 5, 4]);
});

test("refuses a picture larger than the budget and leaves the rest alone", () => {
  const cache = cacheOf([picture(0), picture(1)], 200);
  // 11 × 5 × 4 is 220 bytes, over the budget of 200. The refusal comes before anything is removed,
  // and freeing is left to the caller.
  const large = picture(0, {}, 11);
  expect(cache.put(large)).toBe(false);
  expect([pagesOf(cache), cache.bytes, isFreed(large)]).toEqual([[0, 1], 200, false]);
  cache.release(large);
  expect(isFreed(large)).toBe(true);
});

test("makes room ahead without touching protected pages", () => {
  const cache = cacheOf(
    [0, 1, 2].map((page) => picture(page)),
    300,
  );
  // A request beyond the budget evicts nothing; the next one shrinks the store to 300 − 200 = 100
  // bytes.
  expect(cache.reserve(400)).toBe(300);
  expect(cache.reserve(200, new Set([2]))).toBe(100);
  expect(pagesOf(cache)).toEqual([2]);
});

test("keeps what is on screen alive until it is taken off", () => {
  const [first, second, third] = [picture(0), picture(0), picture(0)];
  const cache = cacheOf([first]);
  cache.markShown(first);
  cache.put(second);
  expect([isFreed(first), cache.size, cache.shownBytes]).toEqual([false, 1, 100]);
  cache.unshow(first);
  expect([isFreed(first), cache.shownCount]).toEqual([true, 0]);

  cache.markShown(second);
  // Still stored, so leaving the screen doesn't free it; being replaced does.
  cache.unshow(second);
  expect(isFreed(second)).toBe(false);
  cache.put(third);
  expect([isFreed(second), isFreed(third)]).toEqual([true, false]);
});

test("gives up pages beyond the far margin when the focus moves, but not those just left", () => {
  const cache = cacheOf([16, 17, 18, 19, 20, 21, 22, 23, 24].map((page) => picture(page)));
  for (const page of [17, 20]) cache.setFocus(page);
  expect(cache.trail).toEqual([0, 17]);
  expect(cache.size).toBe(9);
  cache.setFarMargin(2);
  // Page 18 goes at 2.5, while 17, though at 3.5, stays as a trail page within 4 of the focus.
  expect(pagesOf(cache)).toEqual([17, 19, 20, 21, 22]);
  cache.setFocus(25, new Set([19]));
  expect(pagesOf(cache)).toEqual([19]);
});

test("follows pages to their new places", () => {
  const [first, second, third] = [picture(0), picture(1), picture(2)];
  const cache = cacheOf([first, second, third]);
  cache.setFocus(2);
  // Old page 0 stays, old page 2 becomes 3, and old page 1 appears nowhere, so its picture is
  // freed. An unmoved picture keeps its very request object.
  const requests = cache.remap([0, null, null, 2]);
  expect(requests.get(first.request)).toBe(first.request);
  expect(requests.get(third.request)).toEqual({ ...third.request, page: 3 });
  expect([pagesOf(cache), cache.focus, cache.bytes]).toEqual([[0, 3], 3, 200]);
  expect([first, second, third].map(isFreed)).toEqual([false, true, false]);
});
