/*
 * Compares an index built in a worker with one built directly in the page from the same drawing,
 * in results and in failures. `draw` feeds either builder, so a difference must come from the
 * recording, the messages or the revived index. The last test covers a fill that never ends by
 * itself.
 */
import { expect, test } from "vitest";
import { buildIndexInBackground } from "./backgroundIndex";
import { GeometryLimitError, type PathReceiver } from "./geometryCollector";
import { PageGeometryIndex } from "./pageGeometryIndex";

/** Crossing lines, arcs and frames, enough to travel in many messages. */
function draw(builder: PathReceiver, from: number, to: number): void {
  for (let line = from; line < to; line++) {
    // Shapes stand 200 to a row, 10 units apart: number 205 starts at (50, 10). Each is 12 units
    // wide, so it reaches into its neighbours' cells.
    const [x, y] = [10 * (line % 200), 10 * Math.floor(line / 200)];
    const style = { stroked: line % 5 > 0, filled: false, strokeAlpha: 0.5, ink: line % 2, dashed: line % 3 > 0 };
    builder.beginPath(style, [1, 0, 0, 1, x, y]);
    builder.moveTo(0, 0);
    builder.lineTo(12, 11);
    builder.curveTo(12, 14, 3, 14, 3, 11);
    builder.quadTo(1, 5, 3, 2);
    builder.closePath();
    builder.endPath();
  }
}

test("gives the index that a build in the page gives, and lets the page go on meanwhile", async () => {
  // The timer can tick only while the page's thread is free, so the count shows that the build
  // didn't block it.
  let turns = 0;
  const timer = setInterval(() => turns++, 1);
  const options = { page: { box: [0, 0, 2000, 2000], rotation: 0 } } as const;
  const index = await buildIndexInBackground(async (builder) => {
    draw(builder, 0, 4_000);
    await new Promise((resolve) => setTimeout(resolve));
    draw(builder, 4_000, 6_000);
  }, options);
  clearInterval(timer);
  expect(turns).toBeGreaterThan(10);
  expect(index.crossings.x.length).toBeGreaterThan(1000);
  const inPage = PageGeometryIndex.build((builder) => draw(builder, 0, 6_000), options);
  expect(index.stats).toEqual(inPage.stats);
  for (const at of [3, 512, 1277]) {
    const query = [at, 0.7 * at, { modes: 15 }] as const;
    expect(index.snapToNearest(...query)).toEqual(inPage.snapToNearest(...query));
    expect(index.segment(at)).toEqual(inPage.segment(at));
  }
  expect(index.snapToNearestPixel(31, 47, { dpi: 72 })).toEqual(inPage.snapToNearestPixel(31, 47, { dpi: 72 }));
});

test("fails as a build in the page fails", async () => {
  const build = (options: object) => buildIndexInBackground((builder) => draw(builder, 0, 100), options);
  await expect(build({ shapeLimit: 50 })).rejects.toEqual(new GeometryLimitError(50));
  // The worker's message comes back behind a general prefix, so this matches a part of the text.
  await expect(build({ shapeLimit: -1 })).rejects.toThrow("shapeLimit must be positive");
});

test("stops reading a page that is too much: it may go on for ever", async () => {
  const endless = async (builder: PathReceiver) => {
    for (;;) {
      draw(builder, 0, 100);
      // A timer, unlike a resolved promise, lets the worker's reply be delivered. Once it has
      // arrived, the recorder throws at its next batch, which is what ends this loop.
      await new Promise((resolve) => setTimeout(resolve));
    }
  };
  await expect(buildIndexInBackground(endless, { shapeLimit: 5000 })).rejects.toEqual(new GeometryLimitError(5000));
});
