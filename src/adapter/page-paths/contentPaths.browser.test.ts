/*
 * Holds two ways of reading a page's paths against each other: walking the file's content with a
 * ContentPaths in place of a canvas, and walking the renderer's drawing list. Each way fills a
 * collector of its own, which becomes an index that can be asked for the nearest line or point.
 * The tests then compare the two indexes, or put the same questions to both. They need a browser,
 * as they fetch a sample and use the renderer's worker.
 */
import { GeometryCollector } from "@quorvel/tools/snapping/geometryCollector";
import { PageGeometryIndex } from "@quorvel/tools/snapping/pageGeometryIndex";
import { cmapBaseUrl } from "@quorvel/viewer/document/opening/dataFolders";
import { openPdfWithRenderer } from "@quorvel/viewer/document/opening/openPdfWithRenderer";
import { RENDERER_WORKER_SCRIPT } from "@quorvel/viewer/document/renderer/loadRenderer";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { expect, test } from "vitest";
import { ContentPaths } from "./contentPaths";
import { readDrawingList, walkOperatorList } from "./pagePaths";

const open = (bytes: Uint8Array) =>
  openPdfWithRenderer(bytes, { cMapUrl: cmapBaseUrl(), rendererSrc: RENDERER_WORKER_SCRIPT });

async function bothWays(bytes: Uint8Array, page = 0) {
  const drawing = await open(bytes);
  const [fromFile, fromList] = [new GeometryCollector(), new GeometryCollector()];
  // Both ways need the user unit, as neither would otherwise give line weights in points.
  const { userUnit } = drawing.geometry(page);
  const paths = new ContentPaths(fromFile, userUnit);
  const isTold = await drawing.walkContent(page, paths.context, null);
  // ContentPaths holds a painted path back until something follows it, so without this call the
  // last one would be missing.
  paths.finish();
  await walkOperatorList((await readDrawingList(drawing, page))!, fromList, { userUnit });
  // The indexes are built from the collectors alone, so the drawing can go before they are made.
  await drawing.destroy();
  return { isTold, indexes: [fromFile, fromList].map((collector) => PageGeometryIndex.fromBuilder(collector)) };
}

test("the file tells the same paths as the renderer's drawing list", async () => {
  const plan = new Uint8Array(await (await fetch("/samples/sample-plan.pdf")).arrayBuffer());
  for (const page of [0, 1]) {
    const { isTold, indexes } = await bothWays(plan, page);
    const [fromFile, fromList] = indexes;
    expect(isTold).toBe(true);
    // Keeps two almost empty indexes from passing as equal.
    expect(fromFile.stats.segments).toBeGreaterThan(50);
    expect(fromFile.stats.shapes).toBe(fromList.stats.shapes);
    // The renderer's numbers are shorter, so that here and there two points become one.
    expect(fromFile.stats.segments / fromList.stats.segments).toBeCloseTo(1, 3);
    // The steps of 97 and 61 scatter forty probes over the page: the one at 20 lands on 1940 %
    // 1500 = 440 and 1220 % 1000 = 220.
    for (let at = 0; at < 40; at++) {
      const [x, y] = [(at * 97) % 1500, (at * 61) % 1000];
      const near = fromList.snapToNearest(x, y);
      // Only distances are compared, since two points can be equally near and either may be found.
      expect(fromFile.snapToNearest(x, y).distance).toBeCloseTo(near.distance, 1);
    }
  }
});

test("turned, curved and clipping paths are told alike", async () => {
  // The first matrix turns by a right angle and doubles: (5, 5) lands on (300 - 2 × 5, 10 + 2 × 5)
  // = (290, 20). The Q takes it back before the box that clips, so the last line starts at (10,
  // 10) in page space.
  const content = "q 0 2 -2 0 300 10 cm 5 5 40 20 re B 0 0 m 9 30 60 30 70 0 c s Q 0 0 50 50 re W n 10 10 m 90 90 l S";
  const { indexes } = await bothWays(testDrawing([content]));
  expect(indexes[0].stats).toEqual(indexes[1].stats);
  expect(indexes[0].snapToNearest(11, 11)).toMatchObject({ x: 10, y: 10 });
});

test("lines tell how heavily they are drawn, and what is clipped away isn't there", async () => {
  const content = [
    "2 w 0 0 0 RG 10 10 m 90 10 l S 1 0 0 1 0 0 cm 0.5 g 0.5 w 10 30 80 9 re f",
    "q 0 0 100 100 re W n 10 50 m 90 50 l S 210 10 m 290 10 l S Q 210 30 m 290 30 l S",
  ].join(" ");
  const { indexes } = await bothWays(testDrawing([content]));
  for (const index of indexes) {
    const inkAt = (x: number, y: number) => {
      const { segmentIds, distance } = index.snapToNearest(x, y, { modes: 1 });
      // The nearest line may be far off, so one counts only within a distance of 1.
      return distance < 1 ? index.segment(segmentIds[0]).ink : null;
    };
    // Black, 2 wide, gives 2 × 1 = 2. The line at (250, 10) lies beyond the clip, which ends at x
    // = 100. After Q that clip is gone, but the width of 0.5 set before q still holds.
    expect([inkAt(50, 10), inkAt(50, 50), inkAt(250, 10), inkAt(250, 30)]).toEqual([2, 0.5, null, 0.5]);
    // A filled body counts as 1 wide, and mid grey is about half as dark as black.
    expect(inkAt(50, 30)).toBeCloseTo(0.5, 1);
  }
});

// Each clip leaves the same box, x from 100 to 300 and y from 100 to 250. In the last, the small
// box goes again with its Q.
test.each([
  ["a box", "100 100 200 150 re W n"],
  ["a box that is turned, within another one", "0 0 600 400 re W n 100 100 m 300 100 l 300 250 l 100 250 l W* n"],
  ["a box in a state that was saved", "q 100 100 200 150 re W n q 50 50 9 9 re W n Q"],
])("lines end where they are clipped: %s", async (_, clip) => {
  const hatch = "-80 0 m 520 600 l S 200 200 m 400 200 l S 300 100 m 300 250 l S";
  const curve = "250 110 m 290 110 330 110 350 130 c S";
  const { indexes } = await bothWays(testDrawing([`${clip} ${hatch} ${curve}`]));
  for (const index of indexes) {
    const isLineAt = (x: number, y: number) => index.snapToNearest(x, y, { modes: 1 }).distance < 1;
    // (300, 180) is on a line that runs along the very edge of the box, which counts as seen.
    const seen = [isLineAt(130, 210), isLineAt(250, 200), isLineAt(300, 180), isLineAt(280, 110)];
    const clipped = [isLineAt(220, 300), isLineAt(350, 200), isLineAt(340, 126)];
    expect({ seen, clipped }).toEqual({ seen: Array(4).fill(true), clipped: Array(3).fill(false) });
    // The slanted line follows y = x + 80, so it leaves the box at y = 250 and x = 170. The end
    // made by the clip can be snapped to like a drawn one.
    expect(index.snapToNearest(168, 252)).toMatchObject({ x: 170, y: 250 });
    expect(index.snapToNearest(303, 201)).toMatchObject({ x: 300, y: 200 });
  }
});

test.each([1, 1.25])(
  "both tell weights in points and dashes, also where lines lie on lines: user unit %d",
  async (unit) => {
    const content = [
      "2 w 0.5 G 10 10 m 90 10 l S [6 2] 0 d 0 G 10 30 m 90 30 l S 10 50 m 90 50 l S",
      "q 3 0 0 3 0 0 cm 0.5 w 10 30 m 30 30 l S Q [] 0 d 1 w 10 50 m 90 50 l S",
    ].join(" ");
    const { indexes } = await bothWays(testDrawing([content], { pageEntries: `/UserUnit ${unit}` }));
    for (const index of indexes) {
      const lines = [10, 30, 50, 90].map((y) => index.snapToNearest(50, y, { modes: 1 }).segmentIds[0]);
      // Dividing by the unit makes one expectation fit both runs: at 1.25 the grey line has about
      // 2 × 0.5 × 1.25 = 1.25, told as 1. Rounding to tenths takes up a grey that isn't exactly
      // half.
      const told = lines.map((id) => [Math.round((10 * index.segment(id).ink) / unit) / 10, index.segment(id).dashed]);
      expect(told).toEqual([
        [1, false],
        [2, true],
        [2, false],
        [1.5, true],
      ]);
    }
  },
);
