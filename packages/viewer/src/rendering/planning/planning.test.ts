/*
 * Checks the planning helpers by their numbers, without drawing: numbers stand in for canvases,
 * bare objects for pictures and recorded boxes. Frames pass through the real page layout first, so
 * the expected regions depend on it too. Some tests carry state between expectations, such as a
 * latch, a counter or the sizes tried, so the order of their lines matters.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { describe, expect, test } from "vitest";
import { layoutPages } from "../../layout/pageLayout";
import { backdropFromCache, covers, regionKey } from "./comparing";
import { cullFilter, regionCullBox } from "./culling";
import { FirstClaim } from "./firstClaim";
import { clampPixelRatio, planRenders, type RenderPlanOptions } from "./planRenders";
import { allocateRenderCanvas, pixelRect } from "./renderCanvas";
import type { RenderRequest, RenderResult } from "./renderRequest";

const box = (x1: number, y1: number, x2: number, y2: number): Rect => ({ x1, y1, x2, y2 });
const request = (changes: Partial<RenderRequest> = {}): RenderRequest => ({
  page: 0,
  zoom: 1,
  rotation: 0,
  region: null,
  devicePixelRatio: 1,
  role: "page",
  ...changes,
});

describe("planning a frame", () => {
  const plan = (zoom: number, viewport: Rect, options?: RenderPlanOptions) => {
    const page = makePageGeometry(0, box(0, 0, 1000, 800));
    const layout = layoutPages([page], { mode: "continuous", zoom, rotation: 0, margin: 0 });
    return planRenders(layout.visiblePages(viewport), { devicePixelRatio: 1, viewport }, options);
  };
  const window = box(0, 0, 400, 400);

  // At zoom 2 the page takes 2000 × 1600 = 3,200,000 pixels, and a page exactly at the limit still
  // fits. At zoom 4 the backdrop's zoom is 2000 / 1000 = 2. The last row sits on the threshold:
  // 0.512 × 1.5 = 0.768 isn't below the shown zoom.
  test.each<[string, number, RenderPlanOptions, string[]]>([
    ["a page that just fits is drawn whole", 2, { maxFullPagePixels: 3_200_000 }, ["page 2 whole"]],
    ["one pixel more and only a region is drawn", 2, { maxFullPagePixels: 3_199_999 }, ["page 2 region"]],
    ["a region has a backdrop where that is coarser", 4, {}, ["page 4 region", "backdrop 2 whole"]],
    ["backdrops can be switched off", 4, { backdropPixels: 0 }, ["page 4 region"]],
    [
      "a quick picture comes first and does for a backdrop",
      4,
      { quickPage: 0 },
      ["backdrop 0.512 whole", "page 4 region"],
    ],
    ["no quick picture of a page shown hardly larger", 0.768, { quickPage: 0 }, ["page 0.768 whole"]],
  ])("%s", (_, zoom, options, expected) => {
    const requests = plan(zoom, window, options);
    expect(requests.map(({ role, zoom, region }) => `${role} ${zoom} ${region ? "region" : "whole"}`)).toEqual(
      expected,
    );
  });

  // The viewport grows by 200 a side to 200–1000 for the region, and by 100 to 300–900 for the
  // coverage. Divided by 4 that gives 50–250 and 75–225 across; page y runs upwards, hence 800 -
  // 1000 / 4 = 550.
  test("a region reaches half a window beyond it and must cover half of that", () => {
    const [{ region, coverage }] = plan(4, box(400, 400, 800, 800));
    expect(region).toEqual(box(50, 550, 250, 750));
    expect(coverage).toEqual(box(75, 575, 225, 725));
  });

  test("a big page outside the drawn area gets nothing", () => {
    const layout = layoutPages([makePageGeometry(0, box(0, 0, 1000, 800))], { mode: "single", zoom: 4, rotation: 0 });
    // Listed for one viewport but planned for another: a page missing from the list would never
    // reach the overlap check.
    const seen = layout.visiblePages(window);
    expect(planRenders(seen, { devicePixelRatio: 1, viewport: box(9000, 0, 9400, 400) })).toEqual([]);
  });
});

test("tells which pictures can stand for a request", () => {
  const region = request({ region: box(0, 0, 100, 100) });
  // The last two rows differ only in `coverage`: the cached region holds just half of the wanted
  // one, but the whole of the part that must be there.
  const cases: [RenderRequest, RenderRequest, boolean][] = [
    [request(), region, true],
    [request({ role: "backdrop" }), region, true],
    [request({ devicePixelRatio: 2 }), region, false],
    [request({ includeAnnotations: true }), region, false],
    [region, request(), false],
    [region, request({ region: box(50, 0, 150, 100) }), false],
    [region, request({ region: box(50, 0, 150, 100), coverage: box(60, 10, 100, 90) }), true],
  ];
  for (const [cached, wanted, expected] of cases) expect(covers(cached, wanted)).toBe(expected);
  expect(regionKey(region)).toBe("0|1|0|1|0|0,0,100,100");
});

test("takes the sharpest whole picture for a backdrop, always as the same object", () => {
  const picture = (changes: Partial<RenderRequest>, partial = false) =>
    ({ request: request(changes), partial, width: 1, height: 1 }) as RenderResult;
  const wanted = request({ role: "backdrop" });
  const sharp = picture({ zoom: 2 });
  // The first is below half the wanted zoom, the second is partial and the third is turned. The
  // last qualifies but loses to zoom 2, so the slice below drops it to get null.
  const others = [picture({ zoom: 0.4 }), picture({ zoom: 4 }, true), picture({ zoom: 4, rotation: 90 }), picture({})];
  const best = backdropFromCache([...others, sharp], wanted);
  expect(best?.request).toEqual(request({ zoom: 2, role: "backdrop" }));
  expect(backdropFromCache([sharp, ...others], wanted)).toBe(best);
  expect(backdropFromCache(others.slice(0, 3), wanted)).toBeNull();
});

// Page y runs upwards, so a region's top edge at 20 lands at 50 - 20 = 30. A region that misses
// the page shrinks to the crop box's lower left corner, and each side is then raised to one pixel.
test.each<[string, Partial<RenderRequest>, number[]]>([
  ["the whole page", { zoom: 1.5 }, [0, 0, 150, 75]],
  ["a region", { region: box(10.2, 10, 20, 20) }, [10, 30, 10, 10]],
  ["a region at two pixels a point", { region: box(10, 10, 20, 20), devicePixelRatio: 2 }, [20, 60, 20, 20]],
  ["a region of a turned page", { region: box(0, 0, 10, 50), rotation: 90 }, [0, 0, 50, 10]],
  ["a region beside the page", { region: box(500, 500, 600, 600) }, [0, 50, 1, 1]],
])("gives the pixels of %s", (_, changes, [x, y, width, height]) =>
  expect(pixelRect(box(0, 0, 100, 50), request(changes))).toEqual({ x, y, width, height }),
);

// The pixel limit gives a first scale of sqrt(64,000,000 / 20,000²) = 0.4, and each further try
// takes off a quarter of that, until 0 ends the search. The context is null, so canvases above
// 4,000,000 pixels fail the test draw and are destroyed; those that threw never existed.
test("tries smaller canvases until one draws, and gives up in the end", () => {
  const tried: number[] = [];
  const destroyed: number[] = [];
  const allocate = (side: number, refusedAbove: number) =>
    allocateRenderCanvas(
      side,
      side,
      (width) => {
        tried.push(width);
        if (width > refusedAbove) throw new RangeError("too large");
        return width;
      },
      () => null,
      (canvas) => destroyed.push(canvas),
    );
  expect(allocate(20_000, 7000)).toMatchObject({ target: 2000, scale: 0.1 }); // small enough to be trusted untried
  expect(tried.splice(0)).toEqual([8000, 6000, 4000, 2000]);
  expect(destroyed).toEqual([6000, 4000]);
  expect(allocate(20_000, 0)).toBeNull();
  expect(tried).toEqual([8000, 6000, 4000, 2000]);
  expect(allocate(2000, 1500)).toEqual({ target: 1500, width: 1500, height: 1500, scale: 0.75 });
});

test.each([
  [3, 2],
  [0.1, 0.125],
  [Number.NaN, 1],
  [-2, 1],
  [1.5, 1.5],
])("clamps a pixel ratio of %d to %d", (ratio, expected) => expect(clampPixelRatio(ratio)).toBe(expected));

test("skips recorded operations outside the region", () => {
  const boxes = [box(0, 0, 0.1, 0.1), box(0.5, 0.5, 0.6, 0.6), null];
  const recorded = {
    length: boxes.length,
    isEmpty: (index: number) => boxes[index] === null,
    minX: (index: number) => boxes[index]!.x1,
    minY: (index: number) => boxes[index]!.y1,
    maxX: (index: number) => boxes[index]!.x2,
    maxY: (index: number) => boxes[index]!.y2,
  };
  // Two pixels of room put the left edge at (62 - 2) / 100 = 0.6, which just touches the second
  // box. Operation 3 lies past the recorded length, so it is kept.
  const cullBox = regionCullBox({ x: 62, y: 62, width: 20, height: 20 }, { width: 100, height: 100 })!;
  const counter = { kept: 0, skipped: 0 };
  expect([0, 1, 2, 3].map(cullFilter(recorded, cullBox, counter))).toEqual([false, true, false, true]);
  expect(counter).toEqual({ kept: 2, skipped: 2 });
  expect(regionCullBox({ x: 0, y: 0, width: 1, height: 1 }, { width: 0, height: 9 })).toBeNull();
});

test("lets the first render through, and the next one when it was cancelled", () => {
  const latch = new FirstClaim();
  expect(latch.claim(true, true)).toBe(false);
  expect([latch.claim(true), latch.claim(true)]).toEqual([true, false]);
  latch.cancelled(false);
  expect(latch.claim(true)).toBe(false);
  // Reopens the latch, but the unwilling claim that follows uses it up before the next one asks.
  latch.cancelled(true);
  expect([latch.claim(false), latch.claim(true)]).toEqual([false, false]);
});
