/*
 * Checks the page text cache against a fake drawing whose mocked `textRuns` counts the reads. The
 * tests cover refused pages, which texts are dropped first, builds that are shared, fail or are
 * invalidated midway, pauses during a build, and the separately kept words.
 */
import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import { expect, test, vi } from "vitest";
import { PageTextCache } from "./pageTextCache";
import { testRun } from "./testRuns";

function drawing(pageCount: number) {
  return { pageCount, textRuns: vi.fn(async (page: number) => [testRun(`page ${page}`, 0, 0)]) };
}

test.each([
  [3, -1, "PageTextCache: page -1 outside 0..2"],
  [3, 1.5, "PageTextCache: page 1.5 outside 0..2"],
  [3, 3, "PageTextCache: page 3 outside 0..2"],
  [0, 0, "PageTextCache: page 0 outside 0..-1"],
])("refuses a page outside a drawing of %i pages: %d", async (pageCount, page, message) => {
  await expect(new PageTextCache(drawing(pageCount)).get(page)).rejects.toThrow(new RangeError(message));
});

// Reading page 0 again moves it behind page 1, so page 1 goes when page 2 is stored. A capacity of
// 2.5 is rounded down to 2, and 0.5 is raised to 1.
test("keeps the pages used last", async () => {
  const cache = new PageTextCache(drawing(9), { capacity: 2.5 });
  for (const page of [0, 1, 0, 2]) await cache.get(page);
  expect([0, 1, 2].map((page) => cache.peek(page)?.text)).toEqual(["page 0", undefined, "page 2"]);
  expect(new PageTextCache(drawing(9), { capacity: 0.5 }).capacity).toBe(1);
});

test("shares a build, and tries again after one that failed", async () => {
  const source = drawing(1);
  source.textRuns.mockRejectedValueOnce(new Error("gone"));
  const cache = new PageTextCache(source);
  // Both calls come before the build settles, so they share one read and its failure; the later
  // call makes the second read.
  const results = await Promise.allSettled([cache.get(0), cache.get(0)]);
  expect(results.map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  expect((await cache.get(0)).text).toBe("page 0");
  expect(source.textRuns).toHaveBeenCalledTimes(2);
});

test.each([3, undefined])("drops a text that was invalidated while it was built (%s)", async (invalidated) => {
  const cache = new PageTextCache(drawing(9));
  const loaded: number[] = [];
  cache.events.on("text-loaded", ({ page }) => loaded.push(page));
  const waiting = cache.get(3);
  // Runs while the build still waits for its runs: the caller gets its text, but nothing is stored
  // or announced.
  cache.invalidate(invalidated);
  expect((await waiting).text).toBe("page 3");
  expect([cache.peek(3), loaded]).toEqual([undefined, []]);
  await cache.get(3);
  expect([cache.peek(3)?.text, loaded]).toEqual(["page 3", [3]]);
});

test("lets other work run while it builds", async () => {
  let now = 0;
  // Each reading moves the clock on by 5 ms, so time passes without real waiting.
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 5));
  const build = new PageTextCache(drawing(1)).get(0);
  let isBuilt = false;
  void build.then(() => {
    isBuilt = true;
  });
  await yieldToLoop();
  expect(isBuilt).toBe(false);
  expect((await build).text).toBe("page 0");
  clock.mockRestore();
});

test("keeps the words of every page, which never ask for the drawing list", async () => {
  const source = drawing(9);
  // Room for one built text, yet the words of all nine pages stay: this capacity doesn't bound
  // them.
  const cache = new PageTextCache(source, { capacity: 1 });
  const readAll = () => Promise.all(Array.from({ length: 9 }, (_, page) => cache.words(page)));
  expect((await readAll())[8]).toBe("page 8");
  expect(source.textRuns).toHaveBeenLastCalledWith(8, { withoutAdvances: true });
  await readAll();
  expect(source.textRuns).toHaveBeenCalledTimes(9);

  // Served from the kept words without a read; only the call after the invalidation makes the
  // tenth.
  const stale = cache.words(3);
  cache.invalidate(3);
  await Promise.all([stale, cache.words(3)]);
  expect(source.textRuns).toHaveBeenCalledTimes(10);
});
