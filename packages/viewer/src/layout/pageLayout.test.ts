/*
 * Lays out small made-up sheets and compares rows, corners and sizes with numbers worked out by
 * hand. The same layouts are then asked which rows and pages lie at a point or in a viewport, and
 * which page is current. Unless a test says otherwise, a sheet is 100 by 200 at zoom 1 with the
 * default margin of 10, so a row takes 220 pixels. The fitting and clamping of zooms is checked
 * here as well.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import { expect, test } from "vitest";
import { clampZoom, fitZoom } from "./fitZoom";
import { currentPageOf, type LayoutOptions, layoutPages, visibleRowRange } from "./pageLayout";
import { rowPages } from "./viewModes";

const sheet = (index: number, width = 100, height = 200, rotation = 0) =>
  makePageGeometry(index, rectFromCoords(0, 0, width, height), { rotation });
const sheets = (count: number) => Array.from({ length: count }, (_, index) => sheet(index));
const layout = (geometries: ReturnType<typeof sheets>, options: Partial<LayoutOptions>) =>
  layoutPages(geometries, { mode: "continuous", zoom: 1, rotation: 0, ...options });
const box = (x1: number, y1: number, x2: number, y2: number): Rect => ({ x1, y1, x2, y2 });

// Each case gives the mode, its options, the pages of each row and each page's top left corner. In
// the grid of 260 pixels two cells of 120 fit, and the 20 left over are halved, so the first page
// starts at 10 + 10 = 20. Page 9 of three counts as the last one.
test.each<[string, Partial<LayoutOptions>, (readonly number[])[], (readonly number[])[]]>([
  [
    "continuous",
    {},
    [[0], [1], [2]],
    [
      [10, 10],
      [10, 230],
      [10, 450],
    ],
  ],
  ["single", { currentPage: 9 }, [[2]], [[10, 10]]],
  [
    "facing-continuous",
    {},
    [[0, 1], [2]],
    [
      [10, 10],
      [130, 10],
      [10, 230],
    ],
  ],
  ["facing", { currentPage: 2 }, [[2]], [[10, 10]]],
  ["cover", { currentPage: 0 }, [[0]], [[130, 10]]],
  [
    "cover",
    { currentPage: 2 },
    [[1, 2]],
    [
      [10, 10],
      [130, 10],
    ],
  ],
  [
    "facing-continuous",
    { rtl: true },
    [[0, 1], [2]],
    [
      [130, 10],
      [10, 10],
      [130, 230],
    ],
  ],
  [
    "grid-continuous",
    { minWidth: 260 },
    [[0, 1], [2]],
    [
      [20, 10],
      [140, 10],
      [20, 230],
    ],
  ],
  ["grid", { minWidth: 30, currentPage: 1 }, [[1]], [[10, 10]]],
  ["grid", { minWidth: 0 }, [[0]], [[10, 10]]],
])("places three pages in %s mode with %o", (mode, options, rows, corners) => {
  const placed = layout(sheets(3), { mode: mode as LayoutOptions["mode"], ...options });
  expect(placed.rows.map((row) => row.pages)).toEqual(rows);
  expect(placed.pages.map(({ bounds }) => [bounds.x1, bounds.y1])).toEqual(corners);
  // The view's offset must agree with the bounds, because regions are worked out from the view and
  // hits from the bounds.
  for (const { bounds, view } of placed.pages) expect([view.offsetX, view.offsetY]).toEqual([bounds.x1, bounds.y1]);
});

test("facing pages of different sizes meet in the middle, centred on their row", () => {
  // The second sheet is turned by 90 degrees and so stands 80 wide and 200 high. The first has 40
  // pixels to spare in its column of 100, all put on its left: 10 + 40 = 50. It is 100 lower than
  // its row, so it starts at 10 + 50 = 60.
  const placed = layout([sheet(0, 60, 100), sheet(1, 200, 80, 90), sheet(2, 100, 200)], { mode: "facing-continuous" });
  expect(placed.pages.map(({ bounds }) => bounds)).toEqual([
    box(50, 60, 110, 160),
    box(130, 10, 210, 210),
    box(10, 230, 110, 430),
  ]);
  expect([placed.width, placed.height]).toEqual([240, 440]); // page 2 lends its width to the empty slot beside it
});

test("an empty document has a surface without rows", () => {
  const placed = layout([], { minWidth: 300 });
  expect([placed.width, placed.height, placed.rowAt(50)]).toEqual([300, 0, 0]);
  expect(placed.pageAt({ x: 5, y: 5 })).toBeNull();
  expect(placed.visiblePages(box(0, 0, 100, 100))).toEqual([]);
  // `last` below `first` lets a loop from one to the other run zero times.
  expect(visibleRowRange(placed, box(0, 0, 100, 100), 2)).toEqual({ first: 0, last: -1 });
});

test("finds rows and pages under a point", () => {
  const placed = layout(sheets(3), {});
  // Margins belong to their row: the first ends at 220, where the second begins. Heights outside
  // the surface give the nearest row.
  expect([-5, 0, 219, 220, 5000].map((y) => placed.rowAt(y))).toEqual([0, 0, 0, 1, 2]);
  // The point is the page's bottom right corner, and the edge counts as inside. Five pixels lower
  // is still the same row, but only its margin.
  expect(placed.pageAt({ x: 110, y: 430 })?.index).toBe(1);
  expect(placed.pageAt({ x: 50, y: 435 })).toBeNull();
  expect(visibleRowRange(placed, box(0, 230, 100, 300), 1)).toEqual({ first: 0, last: 2 });
});

test("tells which pages are seen, how much of them, and which is the current one", () => {
  const placed = layout(sheets(4), { zoom: 2 }); // a page each 420 pixels, 400 high
  // The viewport holds the lower 200 pixels of page 0 and the upper 200 of page 1. Equal shares
  // are ordered by page index.
  const seen = placed.visiblePages(box(0, 210, 220, 630), { x: 0, y: 0 });
  expect(seen.map(({ page, visibleFraction }) => [page.index, visibleFraction])).toEqual([
    [0, 0.5],
    [1, 0.5],
  ]);
  // Page space runs upwards, so the lower half on screen is y from 0 to 100.
  expect(seen[0].region).toEqual(box(0, 0, 100, 100));
  // Page 1 begins at 430, so it only touches this viewport and has no area in it. With the default
  // margin it is listed, yet its visible share stays 0.
  expect(placed.visiblePages(box(0, 0, 220, 430), { x: 0, y: 0 }).map(({ page }) => page.index)).toEqual([0]);
  expect(placed.visiblePages(box(0, 0, 220, 430)).map(({ visibleFraction }) => visibleFraction)).toEqual([1, 0]);
  expect(currentPageOf(placed, box(0, 400, 220, 800), 0)).toBe(1);
  expect(currentPageOf(placed, box(900, 0, 950, 100), 3)).toBe(3);
  const facing = layout(sheets(4), { mode: "facing-continuous" });
  // Both pages of the first row are wholly seen, so either stays current. Page 2 stands on another
  // row and gives way to page 0.
  expect([0, 1, 2].map((current) => currentPageOf(facing, box(0, 0, 240, 220), current))).toEqual([0, 1, 0]);
});

test("turned pages tell their region in page space", () => {
  const placed = layout([sheet(0, 100, 200, 90)], { rotation: 90 });
  // The page's own 90 degrees and the viewer's add up to 180, so the top left on screen is the
  // bottom right of the page.
  const [seen] = placed.visiblePages(box(10, 10, 60, 60), { x: 0, y: 0 });
  expect(seen.region).toEqual(box(50, 0, 100, 50));
});

test("fits the pages of a row into a window", () => {
  const pages = [sheet(0), sheet(1, 200, 100, 90)];
  expect(fitZoom(pages, { width: 440, height: Number.POSITIVE_INFINITY }, 0)).toBe(2);
  expect(fitZoom(pages, { width: 440, height: 120 }, 0)).toBe(0.5);
  // Two pages need 40 pixels of margin, more than the 20 there are, so the lower limit of a fit
  // applies.
  expect(fitZoom(pages, { width: 20, height: 120 }, 0)).toBe(0.01);
  expect(fitZoom([], { width: 440, height: 120 }, 0)).toBe(1);
  expect([clampZoom(1000), clampZoom(0.001)]).toEqual([100, 0.05]);
  // Page 7 counts as page 3, which the empty cover slot pushes onto a row of its own.
  expect(rowPages(7, 4, "cover")).toEqual([3]);
  expect(rowPages(1, 4, "grid-continuous")).toEqual([1]);
});

test.each([
  [{ zoom: 0 }, "zoom must be positive, got 0"],
  [{ margin: -1 }, "margin must not be negative, got -1"],
])("refuses %o", (options, message) => expect(() => layout(sheets(1), options)).toThrow(new RangeError(message)));

test("the surface reaches round what is asked for, beside the pages too", () => {
  // The reach begins 30 left of and 5 above the surface, which moves the page from (10, 10) to
  // (40, 15). The width is 30 + 120, as the pages go further right than the reach; the height is 5
  // + 300, as the reach goes further down.
  const { width, height, rows, pages } = layout(sheets(1), { reach: box(-30, -5, 100, 300) });
  expect([width, height, rows[0].top, pages[0].bounds]).toEqual([150, 305, 5, box(40, 15, 140, 215)]);
});
