/*
 * Runs the whole comparison of two sheets on real canvases, from rendering to the coloured picture
 * and its regions. `pageWith` stands in for a PDF page and draws boxes at the zoom that is asked
 * for, so expected places can be worked out by hand. Boxes are given from the top left, whereas
 * page coordinates count upwards from the bottom, which is why a box at 300 from the top is found
 * at y 100. The later tests vary shift, rotation and text direction, where only real changes may
 * remain.
 */
import type { PageRotation } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { makePageGeometry, viewToPage } from "@quorvel/core/geometry/page";
import { expect, test } from "vitest";
import type { ComparedSide } from "../comparison/comparedSide";
import { Comparison } from "../comparison/comparison";
import { buildSheetOverlay, type ComparedPage, lineUpTransform } from "./sheetOverlay";

/** A page of 600 by 400 units with black boxes, each in units from the top left as the page is shown. */
function pageWith(
  rotation: PageRotation,
  ...boxes: readonly (readonly [number, number, number, number])[]
): ComparedPage {
  const geometry = makePageGeometry(0, { x1: 0, y1: 0, x2: 600, y2: 400 }, { rotation });
  return {
    page: 0,
    document: {
      geometry: () => geometry,
      async render(request) {
        // The canvas takes its shape from the page's own rotation: at 90 or 270 degrees the sides
        // change places.
        const isTurned = rotation % 180 !== 0;
        const size = { width: (isTurned ? 400 : 600) * request.zoom, height: (isTurned ? 600 : 400) * request.zoom };
        const canvas = Object.assign(document.createElement("canvas"), size);
        const context = canvas.getContext("2d")!;
        context.scale(request.zoom, request.zoom);
        // Asked for half a turn more or less than its own rotation, the page is drawn upside down:
        // x becomes 600 - x and y becomes 400 - y. Other differences in rotation are not drawn.
        if (Math.abs(request.rotation - rotation) === 180) context.transform(-1, 0, 0, -1, 600, 400);
        for (const box of boxes) context.fillRect(...box);
        return { request, ...size, pixels: canvas, partial: false };
      },
    },
  };
}

const pixelAt = (canvas: HTMLCanvasElement, x: number, y: number) =>
  [...canvas.getContext("2d")!.getImageData(x, y, 1, 1).data].slice(0, 3);

test("shows what is gone, what is new and what stayed", async () => {
  const before = pageWith(0, [100, 100, 100, 50], [300, 100, 30, 30]);
  const after = pageWith(0, [100, 100, 100, 50], [400, 300, 30, 30]);
  const { overlay, regions } = (await buildSheetOverlay(2, { before, after, lineUp: null }, true))!;
  const { canvas, sheet, view } = overlay;
  // The zoom is 1800 / 600 = 3, so a box of 30 by 30 units covers 90 * 90 = 8100 pixels.
  expect([sheet, canvas.width, canvas.height, view.zoom]).toEqual([2, 1800, 1200, 3]);
  expect(regions.map(({ x, y, removed, added }) => [x, y, removed, added])).toEqual([
    [900, 300, 8100, 0],
    [1200, 900, 0, 8100],
  ]);
  expect(pixelAt(canvas, 1240, 940)).toEqual([27, 138, 75]);
  // What is removed is hatched, so this pixel has to lie on a stripe; a gap would be white.
  expect(pixelAt(canvas, 901, 300)).toEqual([198, 40, 40]);
  expect(pixelAt(canvas, 10, 10)).toEqual([255, 255, 255]);
  const alone = await buildSheetOverlay(1, { before, after: null, lineUp: null }, true);
  expect(alone?.regions.every(({ added }) => added === 0)).toBe(true);
  expect(await buildSheetOverlay(1, { before: null, after: null, lineUp: null }, true)).toBeNull();
});

test("a sheet that was printed a little off is moved back, and its changes are found where they are", async () => {
  const before = pageWith(0, [100, 100, 100, 2], [100, 100, 2, 50]);
  // The strokes lie 2 units right and 1 up, which is 6 and 3 pixels at zoom 3 and within the reach
  // of 10.
  const after = pageWith(0, [102, 99, 100, 2], [102, 99, 2, 50], [400, 300, 30, 30]);
  const { overlay, regions, toRevised } = (await buildSheetOverlay(1, { before, after, lineUp: null }, true))!;
  expect(regions).toHaveLength(1);
  const { x, y } = regions[0]!;
  // The view carries the shift, so a region's corner leads to the true place on the revision
  // although the picture was moved.
  expect(viewToPage(overlay.view, { x, y })).toEqual({ x: 400, y: 100 });
  expect(transformPoint(toRevised!, { x: 100, y: 300 })).toEqual({ x: 102, y: 301 });
  expect(overlay.isApart).toBe(false);
  // Off by 10 and 20 units, or 30 and 60 pixels: out of reach. Only a comparison that was to align
  // the sheets can report them as apart.
  const far = pageWith(0, [110, 120, 100, 2], [110, 120, 2, 50]);
  const isApart = async (align: boolean) =>
    (await buildSheetOverlay(1, { before, after: far, lineUp: null }, align))?.overlay.isApart;
  expect([await isApart(true), await isApart(false)]).toEqual([true, false]);
});

test("lays a sheet that was turned and moved onto its revision", async () => {
  // The same box: on the page of the original at 100 to 200 and 250 to 300, on the revision 50 further right.
  const before = pageWith(90, [250, 100, 50, 100]);
  const after = pageWith(0, [150, 100, 100, 50]);
  // These points differ by a plain move of 50 to the right. The quarter turn is not part of the
  // transform; it comes from the rotation of the original page.
  const lineUp = lineUpTransform(
    [
      { x: 100, y: 250 },
      { x: 200, y: 300 },
    ],
    [
      { x: 150, y: 250 },
      { x: 250, y: 300 },
    ],
  );
  const { regions } = (await buildSheetOverlay(1, { before, after, lineUp }, true))!;
  expect(regions).toEqual([]);
});

test("of a sheet that lies on its side in the revision, only what changed is told", async () => {
  const after = pageWith(0, [100, 100, 100, 50], [400, 300, 30, 30]);
  const { document } = pageWith(0, [100, 100, 100, 50]);
  // Only the rotation is changed. Page size and drawing stay those of the upright page, as in a
  // sheet that merely lies on its side.
  const onItsSide = { ...document.geometry(0), rotation: 90 } as const;
  const render: typeof document.render = (request) => {
    // The original has to be rendered with the rotation of the revision, or the two drawings would
    // lie across each other.
    expect(request.rotation).toBe(0);
    return document.render(request);
  };
  const before = { page: 0, document: { geometry: () => onItsSide, render } };
  const { overlay, regions } = (await buildSheetOverlay(1, { before, after, lineUp: null }, true))!;
  expect([regions.length, overlay.isApart]).toEqual([1, false]);
  expect(viewToPage(overlay.view, regions[0]!)).toEqual({ x: 400, y: 100 });
});

test("a sheet that somebody turned upside down has not changed, nor has one that a program stores so", async () => {
  // `rotation` is what the page stores, `angle` the direction of its text, and x and y place the
  // box as the page is shown with its own rotation.
  const side = (rotation: PageRotation, angle: number, x: number, y: number) => {
    const text = { get: async () => ({ lines: [{ start: 0, end: 9, angle }] }) };
    return { name: "plan.pdf", backend: pageWith(rotation, [x, y, 100, 50]).document, text } as unknown as ComparedSide;
  };
  const changesOn = async (revised: ComparedSide) => {
    const sides = { old: side(0, 0, 100, 100), new: revised };
    const comparison = new Comparison({ sides, pairs: [{ old: 0, new: 0 }], names: null, markedOnly: false });
    return (await comparison.compareSheet(1))?.regions.length;
  };
  // Half a turn takes the box from 400, 250 to 600 - 400 - 100 = 100 and 400 - 250 - 50 = 100,
  // where the original has it.
  expect(await changesOn(side(180, 0, 400, 250))).toBe(0);
  // Here the text is turned as well, so the page already reads upright as shown and its box must
  // be compared where it stands.
  expect(await changesOn(side(180, 180, 100, 100))).toBe(0);
  // Upright again, but with the box elsewhere: one region for the old place and one for the new.
  expect(await changesOn(side(180, 180, 400, 250))).toBe(2);
});
