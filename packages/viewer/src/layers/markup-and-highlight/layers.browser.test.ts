/*
 * Mounts the markup and highlight layers on a page element in a browser and checks them from
 * outside, by pixels read back from their canvases and by their counters. A test hands a layer its
 * markups through a source of closures, changes what these return, tells the layer so and flushes
 * before it looks. The counters show what was saved: `builds` and `reused` count drawing lists,
 * `paints` counts painting. The font test goes without the stubbed frames and waits for the
 * browser instead.
 */
import { markupDrawingList } from "@quorvel/annotations/drawing/drawing-lists/markupDrawingList";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { BLACK, makeColour, YELLOW } from "@quorvel/core/geometry/colour";
import type { PageView } from "@quorvel/core/geometry/geometry";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { canvasTextMeasurer } from "../../painting/textMeasurer";
import { HighlightLayer } from "./highlightLayer";
import { MarkupCanvasLayer } from "./markupCanvasLayer";
import type { LivePreview } from "./markupSource";

/**
 * At zoom 1 and one device pixel per CSS pixel, a page unit is one canvas pixel, so page
 * coordinates serve as columns. Rows run the other way: row 75 is y = 100 - 75 = 25 on the page.
 */
const VIEW: PageView = { box: [0, 0, 200, 100], rotation: 0, zoom: 1, offsetX: 0, offsetY: 0 };
const REGION = { x1: 0, y1: 0, x2: 200, y2: 100 };
/** Paints happen when a test calls `flush`. */
const settings = { devicePixelRatio: () => 1, requestFrame: () => {} };

let page: HTMLElement;
beforeEach(() => {
  page = document.createElement("div");
  document.body.append(page);
});
afterEach(() => page.remove());

/**
 * Covers 20 columns from `x` on and the rows 20 to 80, so that a probe at `x + 10` in row 50 hits
 * the middle of the fill. Each call makes a new object, for which no drawing list is kept yet.
 */
function square(id: string, x: number, fillColour = BLACK): Annotation {
  const box = { x1: x, y1: 20, x2: x + 20, y2: 80 };
  return createAnnotation("square", { id, page: 0, box, rotation: 0, fillColour, colour: BLACK });
}

/**
 * Red, green, blue and alpha of one pixel. An alpha of 0 means that nothing was painted there. The
 * page must be mounted, or there is no canvas to read.
 */
function pixel(layer: MarkupCanvasLayer | HighlightLayer, x: number, y: number): number[] {
  return [...layer.canvasOf(0)!.getContext("2d")!.getImageData(x, y, 1, 1).data];
}

test("while markups are edited, the others are painted once", () => {
  const markups = Array.from({ length: 9 }, (_, index) => square(`m${index}`, index * 20));
  let live: LivePreview | null = null;
  // Empty lists will do, as this test looks at counts and not at pixels.
  const draw = vi.fn(() => []);
  const layer = new MarkupCanvasLayer({ annotationsOn: () => markups, liveOn: () => live }, { ...settings, draw });
  layer.mount(0, page, VIEW, REGION);
  layer.flush();
  expect([layer.builds, layer.reused, layer.keptPages]).toEqual([9, 0, []]);

  const edit = (x: number, key: string) => {
    live = { ids: new Set(["m4"]), annotations: [square("m4", x)], key: [key] };
    layer.invalidate(0);
    layer.flush();
  };
  // Only the edited m4 is built, 9 + 1 = 10; the eight others come from their kept lists.
  edit(85, "a");
  expect([layer.builds, layer.reused]).toEqual([10, 8]);
  // With the same key the eight aren't even looked up, so `reused` stays at 8 while m4 is built
  // once more.
  edit(90, "a");
  expect([layer.builds, layer.reused]).toEqual([11, 8]);
  // Another key says that what rests may have changed: the eight are looked up again, 8 + 8 = 16,
  // though none of them is rebuilt.
  edit(95, "b");
  expect([layer.builds, layer.reused]).toEqual([12, 16]);
  live = null;
  layer.invalidate(0);
  layer.flush();
  expect(layer.keptPages).toEqual([]);
});

test("thousands of markups are painted once for all that the tools show over them, and move as one picture", () => {
  // These lie far right of the 200 units shown. They make the page a crowded one without touching
  // a probed pixel.
  const far = Array.from({ length: 1500 }, (_, index) => square(`far ${index}`, 5000));
  const markups = [square("a", 0), ...far, square("b", 100)];
  let live: LivePreview | null = null;
  // `keyOn` returns the same array each time, which tells the layer that the markups are
  // unchanged.
  const source = { annotationsOn: () => markups, liveOn: () => live, keyOn: () => markups };
  const layer = new MarkupCanvasLayer(source, settings);
  layer.mount(0, page, VIEW, REGION);
  // A crowded page is painted a little per flush, so a single flush could leave it half done.
  for (let step = 0; step < 99; step++) layer.flush();
  const { builds, reused } = layer;
  layer.overlayChanged(0);
  layer.flush();
  expect([layer.builds, layer.reused]).toEqual([builds, reused]);
  const isPainted = (...places: number[]) => places.map((x) => pixel(layer, x, 50)[3] === 255);
  expect(isPainted(10, 50, 110, 150)).toEqual([true, false, true, false]);

  const shiftBy = (x: number, moved: readonly Annotation[]) => {
    const ids = new Set(moved.map(({ id }) => id));
    // The annotations keep their old places and `shift.by` alone says how far they went. The key
    // holds the array itself, so another selection is another key.
    live = { ids, annotations: moved, key: [moved], shift: { by: { x, y: 0 }, overlay: [] } };
    layer.overlayChanged(0);
    for (let step = 0; step < 99; step++) layer.flush();
  };
  // Moved by 40, the squares at 0 and 100 cover 40 to 60 and 140 to 160, which empties the probes
  // at 10 and 110.
  shiftBy(40, markups);
  expect(isPainted(10, 50, 110, 150)).toEqual([false, true, false, true]);
  // Without its first element the array leaves square a at rest: it shows at 10 again while b
  // stays shifted to 150.
  shiftBy(40, markups.slice(1));
  expect(isPainted(10, 50, 110, 150)).toEqual([true, false, false, true]);
  live = null;
  layer.invalidate();
  for (let step = 0; step < 99; step++) layer.flush();
  expect(isPainted(10, 50, 110, 150)).toEqual([true, false, true, false]);
});

test("thousands of markups appear one after another, and changed ones all at once", () => {
  const far = Array.from({ length: 1100 }, (_, index) => square(`far ${index}`, 150));
  let markups = [square("a", 0), ...far, square("b", 100)];
  const slowly = (markup: Annotation) => {
    // Busy waiting makes each list cost at least 0.2 ms. Some 1100 of them take over 220 ms, so
    // that the first flush can't reach b, the last in order.
    for (const begun = performance.now(); performance.now() - begun < 0.2; );
    return markupDrawingList(markup);
  };
  const layer = new MarkupCanvasLayer({ annotationsOn: () => markups }, { ...settings, draw: slowly });
  layer.mount(0, page, VIEW, REGION);
  const isPainted = (...places: number[]) => places.map((x) => pixel(layer, x, 50)[3] === 255);
  layer.flush();
  expect(isPainted(10, 110)).toEqual([true, false]);
  for (let step = 0; step < 200; step++) layer.flush();
  expect(isPainted(10, 110)).toEqual([true, true]);

  // Lists are kept by object, so the copies must all be built anew although they look the same.
  // Until that is done the old picture has to stay, with a still at 10 and not yet at 50.
  markups = [square("a", 40), ...far.map((markup) => ({ ...markup })), square("b", 100)];
  layer.invalidate(0);
  layer.flush();
  expect(isPainted(10, 50, 110)).toEqual([true, false, true]);
  for (let step = 0; step < 200; step++) layer.flush();
  expect(isPainted(10, 50, 110)).toEqual([false, true, true]);
});

test("a highlight darkens the page's picture, and is painted again when that changes", () => {
  const picture = document.createElement("canvas");
  picture.width = 200;
  picture.height = 100;
  const paper = picture.getContext("2d")!;
  paper.fillStyle = "#0000ff";
  // Only the left half is blue; the right half stays transparent, like a picture that is still
  // incomplete.
  paper.fillRect(0, 0, 100, 100);
  const quads = [quadFromRect({ x1: 0, y1: 0, x2: 200, y2: 100 })];
  const highlight = createAnnotation("highlight", { page: 0, quads, colour: YELLOW });
  const layer = new MarkupCanvasLayer({ annotationsOn: () => [highlight] }, settings);
  layer.setBackdrop(() => [{ image: picture, x: 0, y: 0, width: 200, height: 100 }]);
  layer.mount(0, page, VIEW, REGION);
  layer.flush();
  expect(pixel(layer, 50, 50)).toEqual([0, 0, 0, 255]); // yellow on blue
  expect(pixel(layer, 150, 50)).toEqual([255, 255, 0, 255]); // yellow where the page has no picture yet
  expect(layer.blendedPages).toEqual([0]);
  paper.fillRect(0, 0, 200, 100);
  layer.backdropChanged(0);
  layer.flush();
  expect(pixel(layer, 150, 50)).toEqual([0, 0, 0, 255]);

  // A plain square doesn't depend on what is beneath it, so a changed backdrop must not cost a
  // paint.
  layer.setSource({ annotationsOn: () => [square("a", 40)] });
  layer.flush();
  const { paints } = layer;
  layer.backdropChanged(0);
  layer.flush();
  expect(layer.paints).toBe(paints);
});

test("a highlight follows the page's picture also when its canvas was painted part by part", () => {
  const quads = [quadFromRect({ x1: 49, y1: 49, x2: 51, y2: 51 })];
  const highlight = createAnnotation("highlight", { page: 0, quads, colour: YELLOW });
  // Idle work runs at once and no paint is too short for holding back, which leaves the order of
  // the parts to the flushes below.
  const atOnce = { requestIdle: (work: () => void) => work(), zoomHoldMinPaintMs: 0 };
  const layer = new MarkupCanvasLayer({ annotationsOn: () => [highlight] }, { ...settings, ...atOnce });
  layer.setBackdrop(() => []);
  layer.mount(0, page, VIEW, REGION);
  layer.flush();
  // At zoom 8 the page is 1600 by 800 pixels, of which the region takes the left half. The
  // highlight lands at 392 to 408, inside it.
  layer.update(0, { ...VIEW, zoom: 8 }, { x1: 0, y1: 0, x2: 800, y2: 800 });
  layer.bitmapShown(0);
  const { paints } = layer;
  layer.flush();
  layer.flush();
  expect(layer.paints).toBe(paints + 2); // what is on screen, then the rest
  expect(layer.blendedPages).toEqual([0]);
});

test("one markup that can't be drawn doesn't hide the others, and pages without any have no canvas", () => {
  const onError = vi.fn();
  let markups = [square("a", 0), square("far", 5000), square("b", 100)];
  // Throws for the first markup, so that b shows whether painting went on after the failure.
  const pictures = vi.fn((markup: Annotation) => {
    if (markup.id === "a") throw new Error("broken");
    return undefined;
  });
  const layer = new MarkupCanvasLayer({ annotationsOn: () => markups }, { ...settings, onError });
  layer.setPictures(pictures);
  layer.mount(0, page, VIEW, REGION);
  layer.flush();
  expect(onError).toHaveBeenCalledOnce();
  expect(pixel(layer, 110, 50)).toEqual([0, 0, 0, 255]);
  expect(layer.culled).toBe(1);
  markups = [];
  layer.invalidate();
  layer.flush();
  // The canvas element remains, but with no width it holds no pixels.
  expect(layer.canvasOf(0)!.width).toBe(0);
});

test("text is laid out again once its font has come", async () => {
  const measure = canvasTextMeasurer()!;
  const width = () => measure("Wide", { family: "Late Font", size: 20 });
  document.fonts.add(new FontFace("Late Font", "url(/standard_fonts/LiberationSans-Bold.ttf)"));
  const widths: number[] = [];
  const draw = () => {
    widths.push(width());
    return [];
  };
  const layer = new MarkupCanvasLayer({ annotationsOn: () => [square("a", 0)] }, { devicePixelRatio: () => 1, draw });
  layer.mount(0, page, VIEW, REGION);
  await vi.waitFor(() => expect(widths).toHaveLength(2));
  expect(widths[1]).toBe(width());
});

test("highlights move between the layer that multiplies and the plain one", () => {
  const quads = [quadFromRect({ x1: 10, y1: 10, x2: 60, y2: 40 })];
  const colour = makeColour(255, 0, 0);
  const layer = new HighlightLayer(settings);
  const multiplied = layer.multiplied!;
  for (const part of [layer, multiplied]) part.mount(0, page, VIEW, REGION);
  const contents = () => [layer.hasContent(0), multiplied.hasContent(0)];

  layer.set(0, "search", quads, { colour, mode: "fill", blend: "multiply" });
  expect(contents()).toEqual([false, true]);
  multiplied.flush();
  // Plain red, as the canvas itself isn't blended: the darkening is left to the style of the
  // element.
  expect(pixel(multiplied, 30, 75)).toEqual([255, 0, 0, 255]);
  expect(multiplied.canvasOf(0)!.style.mixBlendMode).toBe("multiply");
  expect(layer.get(0, "search")).toEqual(quads);

  // The same name without `blend` takes the set off the multiplying layer; "selection" then fills
  // that one again.
  layer.set(0, "search", quads, { colour, mode: "outline", width: 2 });
  layer.set(0, "selection", quads, { colour, mode: "fill", blend: "multiply" });
  expect(contents()).toEqual([true, true]);
  layer.flush();
  // Row 60 is y = 40, the upper edge of the quad, where the outline runs; row 75 lies inside and
  // stays empty.
  expect(pixel(layer, 30, 60)).toEqual([255, 0, 0, 255]);
  expect(pixel(layer, 30, 75)).toEqual([0, 0, 0, 0]);
  layer.clear("search");
  expect(contents()).toEqual([false, true]);
  layer.clear();
  expect(contents()).toEqual([false, false]);
});
