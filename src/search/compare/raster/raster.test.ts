/*
 * Pins down how two drawn sheets are compared pixel by pixel, and how sheets and panes are brought
 * into line. Small pictures built in memory go through `sheetMarksOf`, which turns colours into
 * marks, and then to `diffSheets` for counts and regions or to `bestShift` for the move. Most
 * limits are tested just inside and just outside, and several pairs in both directions, because
 * the comparison has to treat either sheet as the original. The last tests need no picture: they
 * check the transform from two points, the zoom and the scroll position shared by two panes.
 */
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { layoutPages } from "@quorvel/viewer/layout/pageLayout";
import { describe, expect, test } from "vitest";
import { changeRegions, diffSheets, type SheetDiffOptions } from "./diffSheets";
import { bestShift, blankRaster, grown, INK, type Raster, scaledMarks, sheetMarksOf } from "./inkMasks";
import { ScrollEchoGuard, syncPaneScroll } from "./paneScroll";
import { compareZoom, lineUpTransform } from "./sheetOverlay";

/** Black boxes on an empty picture: left, top, width, height. */
function sheet(
  width: number,
  height: number,
  ...boxes: readonly (readonly [number, number, number, number])[]
): Raster {
  const raster = blankRaster({ width, height });
  for (const [left, top, wide, high] of boxes) {
    for (let y = top; y < top + high; y++) {
      // Four bytes to a pixel, row after row. A box must fit within the width, as a larger x would
      // run on into the next row.
      for (let x = left; x < left + wide; x++) raster.data.set([0, 0, 0, 255], 4 * (width * y + x));
    }
  }
  return raster;
}

test("ink is what is dark on white paper", () => {
  // Grey 200 is still ink and 201 is not. Black counts by how it looks on white: at alpha 60 it
  // comes out near 195 and is ink, at alpha 16 near 239 and is not.
  const pixels = [200, 200, 200, 255, 201, 201, 201, 255, 0, 0, 0, 15, 0, 0, 0, 16, 0, 0, 0, 60];
  const { marks } = sheetMarksOf({ width: 5, height: 1, data: new Uint8ClampedArray(pixels) });
  // Masked with `INK`, since a mark may carry other bits for pixels that aren't ink.
  expect(Array.from(marks, (mark) => mark & INK)).toEqual([1, 0, 0, 0, 1]);
  const row = (...values: readonly number[]) => ({ width: values.length, height: 1, marks: Uint8Array.from(values) });
  const square = { width: 3, height: 3, marks: Uint8Array.of(0, 0, 0, 0, 1, 0, 0, 0, 0) };
  // One marked pixel spreads to all eight neighbours, the diagonal ones included.
  expect([...grown(square).marks]).toEqual(new Array(9).fill(1));
  // Made smaller, a pixel is marked if one of those it covers was, so thin lines survive. Made
  // larger, each mark is repeated.
  expect(scaledMarks(row(0, 1, 0, 0), { width: 2, height: 1 })).toEqual(row(1, 0));
  expect(scaledMarks(row(0, 1), { width: 4, height: 1 })).toEqual(row(0, 0, 1, 1));
});

describe("comparing sheets", () => {
  const line = sheet(60, 60, [10, 10, 30, 1]);
  const differences = (first: Raster, second: Raster, options?: SheetDiffOptions) =>
    diffSheets(sheetMarksOf(first), sheetMarksOf(second), options);
  const shiftOf = (first: Raster, second: Raster) => bestShift(sheetMarksOf(first), sheetMarksOf(second));

  // `same` counts matching ink of both sheets without counting a shared pixel twice: 30 for
  // identical lines, 60 for lines one row apart. Two rows apart is beyond the tolerance, so all 30
  // pixels count on each side, yet they lie close enough to form one region.
  test.each([
    ["the same", line, { removed: 0, added: 0, same: 30 }, 0],
    ["nothing left", sheet(60, 60), { removed: 30, added: 0, same: 0 }, 1],
    ["moved by a pixel", sheet(60, 60, [10, 11, 30, 1]), { removed: 0, added: 0, same: 60 }, 0],
    ["moved by two", sheet(60, 60, [10, 12, 30, 1]), { removed: 30, added: 30, same: 0 }, 1],
  ])("%s", (_, second, counts, regions) => {
    const found = differences(line, second);
    expect(found).toMatchObject(counts);
    expect(found.regions).toHaveLength(regions);
  });

  test("tints too bright for ink are compared as well, but neither specks nor tinted paper", () => {
    const tinted = (isTint: (x: number, y: number) => boolean): Raster => {
      const { width, height, data } = sheet(60, 60, [10, 10, 30, 1]);
      for (let index = 0; index < width * height; index++) {
        const [x, y] = [index % width, Math.floor(index / width)];
        // Paints only where the picture is still empty, so the black line stays as it was and
        // can't add to the counts.
        if (data[4 * index + 3] === 0 && isTint(x, y)) data.set([255, 240, 120, 255], 4 * index);
      }
      return { width, height, data };
    };
    // A band of 30 by 3 pixels, which gives the 90 expected below.
    const yellow = tinted((x, y) => x >= 10 && x < 40 && y >= 40 && y < 43);
    expect(differences(line, yellow)).toMatchObject({ removed: 0, added: 90, same: 30 });
    expect(differences(yellow, line)).toMatchObject({ removed: 90, added: 0, regions: [{ x: 10, y: 40 }] });
    expect(differences(yellow, yellow)).toMatchObject({ removed: 0, added: 0 });
    // Single tinted pixels, one in each block of 4 by 4, and a tint over the whole paper: neither
    // may count as a change.
    for (const other of [tinted((x, y) => x % 4 === 0 && y % 4 === 0), tinted(() => true)]) {
      expect(differences(line, other)).toMatchObject({ removed: 0, added: 0, same: 30 });
    }
  });

  test("a light ground that grows over half of the sheet is told by what it gained", () => {
    const ground = (rows: number, grey = 225): Raster => {
      const { width, height, data } = sheet(60, 60);
      for (let index = 0; index < width * rows; index++) data.set([grey, grey, grey, 255], 4 * index);
      return { width, height, data };
    };
    // 28 of 60 rows are less than half of the sheet and 33 are more, so the ground becomes the
    // commonest colour in between. It must still be told as added, not as white that was removed.
    // The new rows are 28 to 32, and the region is reported from row 30.
    expect(differences(ground(28), ground(33))).toMatchObject({ removed: 0, regions: [{ y: 30 }] });
    expect(differences(ground(33), ground(28))).toMatchObject({ added: 0, regions: [{ y: 30 }] });
    // The same ground, drawn a shade lighter.
    expect(differences(ground(33, 229), ground(33, 232))).toMatchObject({ removed: 0, added: 0 });
  });

  test("a line that is drawn a shade lighter is the same, and one that is gone from a light ground is told", () => {
    const greys = (line: number, ground: number): Raster => {
      const { width, height, data } = sheet(60, 60);
      for (let index = 0; index < width * height; index++) {
        const grey = Math.floor(index / width) === 20 ? line : ground;
        data.set([grey, grey, grey, 255], 4 * index);
      }
      return { width, height, data };
    };
    // Each pair differs by three shades only. 199 is ink and 202 is not, so a bare comparison of
    // marks would report the whole line.
    for (const [one, two] of [
      [greys(199, 255), greys(202, 255)],
      [greys(229, 255), greys(232, 255)],
    ] as const) {
      expect(differences(one, two)).toMatchObject({ removed: 0, added: 0 });
      expect(differences(two, one)).toMatchObject({ removed: 0, added: 0 });
    }
    // The counterpart: a line that really vanishes into a grey ground has to be told, with one row
    // of 60 pixels.
    for (const line of [0, 150])
      expect(differences(greys(line, 217), greys(217, 217))).toMatchObject({ removed: 60, added: 0 });
  });

  test("a thin line is the same when it falls between two rows of pixels", () => {
    const rows = (...greys: readonly number[]): Raster => {
      const { width, height, data } = sheet(60, 60);
      for (const [row, grey] of greys.entries())
        for (let x = 0; x < width; x++) data.set([grey, grey, grey, 255], 4 * (width * (20 + row) + x));
      return { width, height, data };
    };
    // Both greys of the spread line are above 200, so neither row is ink, while the sharp line is.
    // They have to match all the same.
    const [sharp, spread] = [rows(115), rows(220, 203)];
    for (const pair of [
      [sharp, spread],
      [spread, sharp],
    ] as const) {
      expect(differences(...pair)).toMatchObject({ removed: 0, added: 0 });
    }
    // Without greys `rows` gives an empty sheet. This shows that the line above was matched and
    // not merely ignored.
    expect(differences(sharp, rows())).toMatchObject({ removed: 60 });
  });

  test("counts the gaps between stripes as removed", () => {
    const { removed, image, regions } = differences(sheet(12, 12, [0, 0, 12, 12]), sheet(12, 12), {
      hatchRemoved: true,
    });
    const clear = Array.from({ length: 144 }, (__, index) => image.data[4 * index + 3]).filter((alpha) => alpha === 0);
    // The hatching leaves a third of the pixels clear, 48 of 144, but the count comes from the
    // comparison and not from what is painted.
    expect([removed, clear.length]).toEqual([144, 48]);
    expect(regions).toEqual([{ x: 0, y: 0, width: 12, height: 12, removed: 144, added: 0 }]);
  });

  test("squares that touch at a corner are one region", () => {
    const labels = new Uint8Array(100 * 100);
    const fill = (x: number, y: number, count: number, label: number) => {
      for (let step = 0; step < count; step++) labels[100 * y + x + step] = label;
    };
    fill(2, 2, 6, 1);
    fill(12, 12, 6, 2);
    fill(52, 2, 5, 1);
    fill(72, 72, 7, 2);
    // With cells of 10 pixels, the first two runs fall into cells that meet at a corner. Their box
    // spans x 2 to 17 and y 2 to 12, hence 16 by 11. The run of 5 is below the minimum of 6 and is
    // dropped. The larger region comes first.
    expect(changeRegions(labels, 100, 100, 10, 6)).toEqual([
      { x: 2, y: 2, width: 16, height: 11, removed: 6, added: 6 },
      { x: 72, y: 72, width: 7, height: 1, removed: 0, added: 7 },
    ]);
  });

  test("finds by how much a sheet has moved", () => {
    const moved = sheet(60, 60, [13, 5, 30, 1], [13, 5, 1, 20]);
    // The shift is the way back: it moves the second sheet onto the first, from 13, 5 to 10, 10.
    // The two strokes at a right angle fix it in both directions.
    expect(shiftOf(sheet(60, 60, [10, 10, 30, 1], [10, 10, 1, 20]), moved)).toEqual({ dx: -3, dy: 5, score: 1 });
    expect(shiftOf(line, line)).toEqual({ dx: 0, dy: 0, score: 1 });
    expect(shiftOf(line, sheet(60, 60))).toEqual({ dx: 0, dy: 0, score: 0 });
  });
});

test("lines two sheets up by two points", () => {
  const from = [
    { x: 10, y: 10 },
    { x: 30, y: 10 },
  ] as const;
  const to = [
    { x: 100, y: 50 },
    { x: 100, y: 90 },
  ] as const;
  const transform = lineUpTransform(from, to)!;
  // The stretch from 20 across to 40 up means a scale of 2 and a quarter turn, so the matrix is
  // [0, 2, -2, 0, 120, 30]. The third point, which had no part in making it, lands at 120 - 2 * 20
  // = 80 and 2 * 10 + 30 = 50.
  expect([...from, { x: 10, y: 20 }].map((point) => transformPoint(transform, point))).toEqual([
    ...to,
    { x: 80, y: 50 },
  ]);
  // Points less than one unit apart give no reliable direction.
  expect(lineUpTransform(from, [to[0], { x: 100, y: 50.5 }])).toBeNull();
  expect(compareZoom(makePageGeometry(0, { x1: 0, y1: 0, x2: 3600, y2: 100 }))).toBe(0.5);
});

test("panes show the same place", () => {
  const pages = (...heights: readonly number[]) =>
    layoutPages(
      heights.map((y2, index) => makePageGeometry(index, { x1: 0, y1: 0, x2: 200, y2 })),
      { mode: "continuous", zoom: 1, rotation: 0, margin: 0 },
    );
  const viewport = { width: 100, height: 100 };
  const [one, two] = [pages(400, 400), pages(800, 400, 400)];
  // The middle of the pane is what is matched: 150 + 50 is halfway down a page of 400, halfway
  // down one of 800 is 400, and 400 - 50 gives 350.
  expect(syncPaneScroll(one, two, { x: 50, y: 150 }, viewport)).toEqual({ x: 50, y: 350 });
  expect(syncPaneScroll(one, two, { x: 50, y: 550 }, viewport, (page) => page + 1)?.y).toBe(1350);
  // Where the mapping knows no partner, the page with the same index is used: 800 + 200 - 50 is
  // 950.
  expect(syncPaneScroll(one, two, { x: 50, y: 550 }, viewport, () => null)?.y).toBe(950);
  expect(syncPaneScroll(one, pages(), { x: 0, y: 0 }, viewport)).toBeNull();

  const guard = new ScrollEchoGuard();
  const element = { scrollLeft: 0, scrollTop: 0 };
  guard.place(element, 0, 80);
  expect(guard.isEcho(element)).toBe(true);
  element.scrollTop = 90;
  // Asked twice, because the first answer must not make the guard take the second for an echo.
  expect([guard.isEcho(element), guard.isEcho(element)]).toEqual([false, false]);
});
