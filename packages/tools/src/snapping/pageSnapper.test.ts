/*
 * Runs PageSnapper against stub loaders that hand out small prebuilt indexes, and checks which
 * point it picks, which pages it keeps and when it loads again. `snap` never waits, so the tests
 * await `preload` or `index` before they expect a hit. The call count of the loader mock shows
 * what the snapper kept, forgot or declined to load.
 */
import { describe, expect, test, vi } from "vitest";
import { GeometryLimitError } from "./geometryCollector";
import { PageGeometryIndex } from "./pageGeometryIndex";
import { PageSnapper } from "./pageSnapper";

/** Each page holds one line from (0, 0) to (100, 0). */
const index = PageGeometryIndex.build((collector) =>
  collector.addPath([
    ["M", 0, 0],
    ["L", 100, 0],
  ]),
);

test("answers once the page's index stands", async () => {
  const load = vi.fn(async () => index);
  const snapper = new PageSnapper(load);
  // This call starts the load and the next one finds its entry still empty, so both give null and
  // the loader runs once.
  expect(snapper.snap(0, { x: 3, y: 4 }, 10)).toBeNull();
  expect(snapper.snap(0, { x: 3, y: 4 }, 10)).toBeNull();
  await snapper.preload(0);
  // The line itself is nearer, at (3, 0) with distance 4, but points come first by default, so the
  // end at distance 5 wins.
  expect(snapper.snap(0, { x: 3, y: 4 }, 10)).toEqual({ point: { x: 0, y: 0 }, kind: "endpoint", distance: 5 });
  // The end is about 20.4 away, outside the radius of 10, which leaves the nearest place on the
  // line.
  expect(snapper.snap(0, { x: 20, y: 4 }, 10)).toEqual({ point: { x: 20, y: 0 }, kind: "online", distance: 4 });
  expect(snapper.snap(0, { x: 3, y: 40 }, 10)).toBeNull();
  expect(load).toHaveBeenCalledTimes(1);
});

describe("the end of a dimension line, which goes on past the place that it measures to", () => {
  // The extension line and the tick cross it at 10.
  const dimension = PageGeometryIndex.build((collector) => {
    // The tick also passes through (10, 0), halfway between its ends. The last row is a separate
    // line that ends on the dimension line.
    for (const [x1, y1, x2, y2] of [
      [8, 0, 500, 0],
      [10, 6, 10, -3],
      [9, -2, 11, 2],
      [300, 40, 300, 0],
    ]) {
      collector.addPath([
        ["M", x1, y1],
        ["L", x2, y2],
      ]);
    }
  });

  // The snapper looks for a crossing within a quarter of the radius from the end it found. The end
  // at 8 is 2 away from the crossing: radius 20 reaches 5 and takes it, radius 4 reaches 1 and
  // doesn't.
  test.each([
    ["from far off the place is taken", { x: 7, y: 0 }, 20, { x: 10, y: 0 }],
    ["also by the tick's end", { x: 8.8, y: -2.2 }, 20, { x: 10, y: 0 }],
    ["from near the end itself", { x: 7, y: 0 }, 4, { x: 8, y: 0 }],
    ["an end with nothing beside it stays", { x: 501, y: 0 }, 20, { x: 500, y: 0 }],
    ["so does one on another line", { x: 301, y: 1 }, 20, { x: 300, y: 0 }],
  ])("%s", async (_, pointer, radius, expected) => {
    const snapper = new PageSnapper(() => dimension);
    await snapper.preload(0);
    expect(snapper.snap(0, pointer, radius)?.point).toEqual(expected);
  });

  test("the end of an arc isn't taken for one", async () => {
    const arc = PageGeometryIndex.build((collector) =>
      collector.addPath([
        ["M", 10, 0],
        ["C", 10, 5.5, 5.5, 10, 0, 10],
      ]),
    );
    const snapper = new PageSnapper(() => arc);
    await snapper.preload(0);
    // Radius 40 widens that reach to 10, so a good part of the curve lies within it.
    expect(snapper.snap(0, { x: 10, y: -1 }, 40)?.point).toEqual({ x: 10, y: 0 });
  });
});

test("keeps the pages used last", async () => {
  const load = vi.fn(() => index);
  const snapper = new PageSnapper(load, { capacity: 3 });
  // The second visit to 0 moves it behind 2, so page 3 pushes out 1, not 0.
  for (const page of [0, 1, 2, 0, 3]) await snapper.preload(page);
  expect(snapper.pages).toEqual([2, 0, 3]);
  await snapper.preload(1);
  // The second visit to 0 is missing here because its entry was still held; 1 appears twice
  // because it had been dropped.
  expect(load.mock.calls).toEqual([[0], [1], [2], [3], [1]]);
});

test("asks for nothing without modes or a radius", () => {
  const load = vi.fn(() => index);
  const snapper = new PageSnapper(load);
  // A zero radius and empty modes both return before an entry is made, so no load starts.
  snapper.snap(0, { x: 0, y: 0 }, 0);
  snapper.setModes(0);
  snapper.snap(0, { x: 0, y: 0 }, 5);
  expect(load).not.toHaveBeenCalled();
});

describe("a page that fails to load", () => {
  test.each([
    [
      "at once",
      () => {
        // The snapper calls the loader inside a promise's executor, which turns this throw into a
        // rejection like the one in the next row.
        throw new Error("no page");
      },
    ],
    ["later", () => Promise.reject(new Error("no page"))],
  ])("%s is tried again on next use", async (_, fail) => {
    const load = vi.fn<() => PageGeometryIndex | Promise<PageGeometryIndex>>(fail);
    const snapper = new PageSnapper(load);
    expect(await snapper.index(0)).toBeNull();
    expect(snapper.pages).toEqual([]);
    load.mockReturnValue(index);
    expect(await snapper.index(0)).toBe(index);
  });

  test("for want of room is left alone until it is invalidated", async () => {
    // This error is final: the entry stays with a null index, so later calls find it and don't
    // load. Only removing the entry opens the way for another try.
    const load = vi.fn(() => Promise.reject(new GeometryLimitError(10)));
    const snapper = new PageSnapper(load);
    await snapper.preload(0);
    expect(snapper.snap(0, { x: 0, y: 0 }, 5)).toBeNull();
    expect(await snapper.index(0)).toBeNull();
    expect(load).toHaveBeenCalledTimes(1);
    snapper.invalidate(0);
    await snapper.preload(0);
    expect(load).toHaveBeenCalledTimes(2);
  });
});

test("a load that ends after its page was forgotten is dropped", async () => {
  // Holds each load's resolver, so that the test decides when and in which order loads end.
  const loads: ((index: PageGeometryIndex) => void)[] = [];
  const snapper = new PageSnapper(() => new Promise((resolve) => loads.push(resolve)));
  const first = snapper.preload(0);
  snapper.invalidate(0);
  const second = snapper.preload(0);
  // Fills the entry of the first load, which is no longer in the map; the second entry stays empty
  // until its own load ends.
  loads[0](index);
  await first;
  expect(snapper.snap(0, { x: 1, y: 0 }, 5)).toBeNull();
  loads[1](index);
  await second;
  expect(snapper.snap(0, { x: 1, y: 0 }, 5)).not.toBeNull();

  const last = snapper.index(1);
  snapper.dispose();
  // The load succeeds, yet `index` looks at the disposed state again after waiting and gives null.
  loads[2](index);
  expect(await last).toBeNull();
  expect([snapper.pages, snapper.snap(0, { x: 1, y: 0 }, 5), await snapper.index(0)]).toEqual([[], null, null]);
});

test("refuses options that make no sense", () => {
  expect(() => new PageSnapper(() => index, { capacity: 0 })).toThrow("capacity must be a positive integer, got 0");
  // One above the highest value, a fraction and one below zero.
  for (const modes of [16, 1.5, -1]) {
    expect(() => new PageSnapper(() => index).setModes(modes)).toThrow(
      `snap modes must be an integer 0..15, got ${modes}`,
    );
  }
});
