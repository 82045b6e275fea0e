/*
 * Drives the adapter in a real browser and checks what it leaves in the stores, the viewer, the
 * drawing and the pixels of a canvas. Before each test a new screen opens the same plan of three
 * pages, and afterwards it is ended. The expected places, hits and grey values follow from that
 * plan and from the shared `box`, so a change to either reaches many tests. Page numbers need care
 * throughout: some calls count from 0 and others from 1.
 */
import { toolStyleFor } from "@app/model/saved-tools/toolStyle";
import { appStore } from "@app/state/app-store/appStore";
import { newPageIds } from "@app/state/drawing/drawing";
import type { PageMoves } from "@app/state/engine-access/operations/paging";
import type { GuideLine } from "@app/state/engine-access/operations/selectionAndSearch";
import { applyToolColumns } from "@app/state/panel-stores/columnDefs";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { endTextEdit, startTextEdit } from "@app/state/textEditing";
import { MARKUP_DATA_KEYS, TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, DEFAULT_FLAGS } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { StyledCountTool } from "@quorvel/tools/drawing/placement/iconTools";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, beforeEach, expect, test } from "vitest";
import { TestScreen } from "../engine/testScreen";
import { scaleOf } from "../measuring/testMeasuring";
import { guideBands } from "./selection-and-search/selectionAndSearchOperations";

let screen: TestScreen;
/**
 * A filled rectangle in the lower left corner, black by default, and a text of size 20 whose
 * baseline starts at (100, 300). The tests of pictures and of `textInRect` rely on these places.
 */
const page = (text: string) => `0 0 100 50 re f BT /F1 20 Tf 100 300 Td (${text}) Tj ET`;
/**
 * "Door" stands once on the first page and twice on the third, there in two spellings; the second
 * page has none.
 */
const plan = testDrawing(["Door A", "Window", "Door B and door C"].map(page), { width: 400, height: 600 });
beforeEach(async () => {
  screen = await TestScreen.start();
  await screen.open(plan);
});
afterEach(() => screen.end());

const box = { x1: 100, y1: 100, x2: 200, y2: 150 };
/**
 * `index` counts from 0, so `square("third", 2)` lies on the last page.
 */
const square = (id: string, index = 0) => createAnnotation("square", { id, page: index, box, rotation: 0 });
const marker = (id: string, x: number, group = "doors") =>
  createAnnotation("text", {
    ...{ id, page: 0, position: { x, y: 100 }, icon: "Check", open: false, state: null, stateModel: null },
    count: { group },
  });

/** Puts markups into the drawing and selects them. */
function select(...markups: readonly Annotation[]): void {
  screen.adapter.annotationStore()?.add(markups);
  screen.adapter.select(markups.map(({ id }) => id));
}

test("what belongs to a page goes with it, and comes back with it", () => {
  const { adapter } = screen;
  const open = adapter.needDoc();
  const { drawing } = open;
  drawing.store.add([square("first"), square("second", 1), square("third", 2)]);
  // Scales, joins, the calibration and the pending viewport count pages from 1, markups and
  // viewports from 0. So the scale for 2 belongs to the page that is removed below, but the
  // viewport on 2 to the last page.
  adapter.setPageScale(2, customScale(1, "mm", 20, "mm"));
  adapter.setPageScale(3, customScale(1, "mm", 30, "mm"));
  adapter.currentTakeoff()?.addViewport(2, box, scaleOf(5), "Detail");
  const line = [
    { x: 0, y: 0 },
    { x: 0, y: 9 },
  ] as const;
  const join = (id: string, from: number, to: number) => ({ id, from, to, fromLine: line, toLine: line });
  // "goes" has one end on the second page and must vanish with it; "stays" links the first and
  // third, which become 1 and 2.
  measureStore.set({ joins: [join("stays", 1, 3), join("goes", 2, 3)] });
  // A function, so that the same picture can be taken before the removal, after it and once the
  // page is back.
  const state = () => ({
    pages: drawing.store.all().map(({ id, page: index }) => [id, index]),
    rows: appStore.get().markups.map(({ page: number }) => number),
    scales: Object.entries(appStore.get().scales).map(([number, { worldValue }]) => [number, worldValue]),
    viewports: open.mk?.takeoff.viewports.all().map((viewport) => viewport.page),
    joins: measureStore.get().joins.map(({ id, from, to }) => [id, from, to]),
  });
  const before = state();

  const [first, second, third] = drawing.pageIds;
  // The second page has no new place, and old index 2 becomes 1. `newToOld` has to say the same
  // from the other side: new 1 comes from old 2.
  const removal: PageMoves = { oldToNew: [0, null, 1], newToOld: [0, 2] };
  // Taken while the page still has its scale, joins and markups, because the return at the end
  // draws on it.
  const aside = adapter.setAsidePages([1]);
  const withoutSecond = testDrawing([page("Door A"), page("Door B")]);
  const ends = { start: { x: 0, y: 0 }, end: { x: 9, y: 0 } };
  appStore.set({ calibration: { page: 3, lengthPdf: 9, ...ends } });
  measureStore.set({ pendingViewport: { page: 2, box } });
  // The markups move first, then the pages are remapped, and the page ids are set last by the
  // caller. The way back keeps this order.
  adapter.moveMarkupPages(removal);
  // What is still asked for is about its own page, or about none.
  expect([appStore.get().calibration?.page, measureStore.get().pendingViewport]).toEqual([2, null]);
  expect(adapter.remapPagesInPlace(removal, withoutSecond)).toBe(true);
  drawing.pageIds = [first, third];
  expect(state()).toEqual({
    pages: [
      ["first", 0],
      ["third", 1],
    ],
    rows: [1, 2],
    scales: [["2", 30]],
    viewports: [1],
    joins: [["stays", 1, 2]],
  });
  expect([open.backend.pageCount, drawing.bytes, drawing.heldIds.has("second")]).toEqual([2, withoutSecond, false]);

  // The null in `newToOld` is a page without a predecessor; what belonged to it can only come from
  // `aside`.
  const back: PageMoves = { oldToNew: [0, 2], newToOld: [0, null, 1] };
  // An object that `setAsidePages` didn't make is refused, and the refusal must leave the drawing
  // fit for the proper call that follows.
  expect(adapter.remapPagesInPlace(back, plan, null, {} as never)).toBe(false);
  adapter.moveMarkupPages(back);
  expect(adapter.remapPagesInPlace(back, plan, null, aside)).toBe(true);
  drawing.pageIds = [first, second, third];
  const after = state();
  // Markups that come back may stand elsewhere in the list, so pages and rows are compared without
  // regard to order.
  expect({ ...after, pages: after.pages.toSorted(), rows: after.rows.toSorted() }).toEqual({
    ...before,
    pages: before.pages.toSorted(),
  });
  expect(drawing.heldIds.has("second")).toBe(true);
});

test("a map that contradicts itself and a drawing with a lock are refused", () => {
  const { adapter } = screen;
  const { drawing } = adapter.needDoc();
  // `oldToNew` drops old page 1, yet `newToOld` claims that new page 1 comes from it.
  expect(adapter.remapPagesInPlace({ oldToNew: [0, null, 1], newToOld: [0, 1] }, plan)).toBe(false);
  drawing.lock = {} as never;
  // The map itself is sound, a swap of the first two pages, so only the lock can be the reason for
  // the refusal.
  expect(adapter.remapPagesInPlace({ oldToNew: [1, 0, 2], newToOld: [1, 0, 2] }, plan)).toBe(false);
  drawing.lock = null;
  // New index 3 comes from no old page, and nothing was set aside: with a size given, it becomes
  // an additional page. The bytes are still those of three pages, so the count of 4 follows the
  // map.
  const blank = { oldToNew: [0, 1, 2], newToOld: [0, 1, 2, null] };
  expect(adapter.remapPagesInPlace(blank, plan, { width: 400, height: 600 })).toBe(true);
  drawing.pageIds = [...drawing.pageIds, ...newPageIds(1)];
  expect(adapter.needDoc().backend.pageCount).toBe(4);
});

test("points of the page and of the window lead to each other", () => {
  const { adapter } = screen;
  adapter.setZoom(100);
  // 100 is beyond the greatest zoom and is cut to 32.
  expect(adapter.state.viewer?.zoom).toBe(32);
  adapter.setZoom(1);
  adapter.goToPoint(2, 50, 400);
  // The same page is 2 for `goToPoint` and `clientToPdf`, but 1 for `pdfToClient`.
  const client = adapter.pdfToClient(1, 60, 390)!;
  expect(adapter.clientToPdf(client.x, client.y)).toMatchObject({
    page: 2,
    x: expect.closeTo(60),
    y: expect.closeTo(390),
  });
  const corner = screen.host.getBoundingClientRect();
  // Height 400 was brought to the top of the window, so at zoom 1 a point at 390 lies about 10
  // pixels below it.
  expect(client.y - corner.top).toBeLessThan(20);
  // The corners may come in any order: from x 60 to 10 the width is still 50.
  expect(adapter.pdfSpanClientRect(1, { x: 60, y: 390 }, { x: 10, y: 370 })).toMatchObject({ width: 50, height: 20 });

  // Where only a height is told, the line begins at the left of the sheet as it is turned now.
  adapter.rotate(180);
  adapter.setZoom(8);
  adapter.goToPoint(2, null, 400);
  // Turned by 180 degrees, the sheet has x = 400 at its left edge, so that is the point expected
  // near the left of the window.
  expect(adapter.pdfToClient(1, 400, 400)!.x - corner.left).toBeLessThan(100);
});

test("zooming in step by step keeps the text in sight that is being written", () => {
  const { adapter } = screen;
  adapter.annotationStore()?.add([square("note")]);
  adapter.setZoom(4);
  adapter.goToPoint(1, 90, 160);
  // The middle of the note's box, which runs from (100, 100) to (200, 150).
  const place = () => adapter.pdfToClient(0, 150, 125)!;
  const before = place();
  startTextEdit("note", false);
  for (let step = 0; step < 4; step++) adapter.zoomBy(1.25);
  endTextEdit();
  expect(Math.hypot(place().x - before.x, place().y - before.y)).toBeLessThan(5);
  // The counter-check: once the editing has ended, a single step of the same size moves the place
  // by more than 5 pixels.
  adapter.zoomBy(1.25);
  expect(Math.hypot(place().x - before.x, place().y - before.y)).toBeGreaterThan(5);
});

const choices = { caseSensitive: false, wholeWord: false, wildcard: false, tag: false };

test("text is found on all pages, and the words of a place are read", async () => {
  const { adapter } = screen;
  const hits = await adapter.search("door", choices);
  expect(hits.map(({ page: number, index, text }) => [number, index, text])).toEqual([
    [1, 0, "Door"],
    [3, 1, "Door"],
    [3, 2, "door"],
  ]);
  // A limit of 1 makes this a quick search. It must not replace the kept hits, or the `showHit`
  // below would look up `hits[2]` in the wrong list.
  expect(await adapter.search("window", choices, 1)).toMatchObject([{ page: 2, text: "Window" }]);
  // The words before the match reach back to the beginning of the page's text, so nothing is
  // clipped there.
  expect(hits[2].context).toMatchObject({ before: "Door B and ", match: "door", after: " C", clippedStart: false });
  adapter.showHit(hits[2], hits);
  const { highlights, currentPage } = adapter.state.viewer!;
  const marked = (layer: string) => [0, 1, 2].map((index) => highlights.get(index, layer).length);
  // The current hit is missing from the "search" layer, which leaves one mark on the first page
  // and one on the third. `currentPage` counts from 0, so 2 is the page that the hit calls 3.
  expect([currentPage, marked("search"), marked("active-result")]).toEqual([2, [1, 0, 1], [0, 0, 1]]);
  adapter.showHit(null, hits);
  expect(marked("search")).toEqual([0, 0, 0]);
  expect(await adapter.textInRect(3, { x1: 90, y1: 290, x2: 175, y2: 330 })).toBe("Door B");
});

test("a search finds words on the pages where they are once it ends, also when pages go while it runs", async () => {
  const { adapter } = screen;
  let isGone = false;
  const onPage = () => {
    // `||=` stops calling once the remap has succeeded, so the first page goes only once, although
    // `onPage` is called again for later pages.
    isGone ||= adapter.remapPagesInPlace({ oldToNew: [null, 0, 1], newToOld: [1, 2] }, plan);
  };
  const hits = await adapter.search("door", choices, undefined, { signal: new AbortController().signal, onPage });
  // The first "Door" went with its page, and both hits of the last page are now on page 2. This
  // needs the search to start over on the new pages.
  expect([isGone, hits.map(({ page: number }) => number)]).toEqual([true, [2, 2]]);
});

test("the selection tells where it stands and how it turns", () => {
  const { adapter } = screen;
  // `rect` equals `box`, so the selection can be compared directly with the span of the same two
  // corners.
  const plain = { ...square("a"), rect: box };
  select(plain);
  const span = adapter.pdfSpanClientRect(0, { x: 100, y: 100 }, { x: 200, y: 150 })!;
  const near = Object.fromEntries(Object.entries(span).map(([name, value]) => [name, expect.closeTo(value, 6)]));
  expect(adapter.selectionClientRect()).toEqual(near);
  expect(adapter.selectionHandlesClientRects().length).toBeGreaterThanOrEqual(8);
  expect([adapter.selectedMixed(), adapter.selectedCountSymbol()]).toEqual([null, null]);
  select(marker("b", 50), marker("c", 300));
  expect(adapter.selectedCountSymbol()).toMatchObject({ rotation: 0, size: expect.any(Number) });
  // A square and a marker together count as mixed; a single square didn't.
  adapter.select(["a", "b"]);
  expect(adapter.selectedMixed()?.size).toBeGreaterThan(8);
  // With a locked markup in the selection there is no mixed size to offer.
  select({ ...square("locked"), flags: { ...DEFAULT_FLAGS, locked: true } }, square("d"));
  expect(adapter.selectedMixed()).toBeNull();
});

test("a guide line is parted by a gap that lies within it", () => {
  const partsWith = (gap: GuideLine["gap"]) =>
    guideBands({ page: 0, start: { x: 0, y: 0 }, end: { x: 100, y: 0 }, gap }, 1).length;
  // A gap from 40 to 60 leaves a piece on either side. One that begins at the line's start leaves
  // only 60 to 100, and no gap leaves the whole line.
  expect([partsWith({ from: 40, to: 60 }), partsWith({ from: 0, to: 60 }), partsWith(null)]).toEqual([2, 1, 1]);
});

test("pictures of pages come with and without markups", async () => {
  const { adapter } = screen;
  const grey = await adapter.renderPageGray49(1, 1);
  expect([grey?.width, grey?.height]).toEqual([400, 600]);
  // Rows run down from the top, while y runs up from the bottom: y = 25 is row 575.
  const greyAt = (x: number, y: number) => grey?.data[(600 - y) * 400 + x];
  // The first point lies in the black rectangle that `page` draws, the second on empty paper.
  expect([greyAt(50, 25), greyAt(200, 500)]).toEqual([0, 255]);

  const canvas = document.createElement("canvas");
  const draw = () => adapter.renderThumbnail(1, canvas, 100, { markups: true, reusePage: true });
  const pixel = (x: number, y: number) => [...canvas.getContext("2d")!.getImageData(x, y, 1, 1).data];
  await draw();
  // The canvas may have more pixels than the 100 asked for, so places are scaled by this.
  const ratio = canvas.width / 100;
  // The page is 400 wide and the thumbnail 100, so (37, 118) stands for x = 148 and y = 600 - 472
  // = 128, which is inside `box`.
  const inSquare = () => pixel(37 * ratio, 118 * ratio);
  expect(inSquare()).toEqual([255, 255, 255, 255]);
  adapter.annotationStore()?.add({ ...square("red"), fillColour: { r: 255, g: 0, b: 0, a: 1 } });
  await draw();
  expect(inSquare()).toEqual([255, 0, 0, 255]);
});

test("markers that are added in bulk look like those of the count tool", async () => {
  const { adapter } = screen;
  const { toolStyles } = appStore.get();
  const style = { ...toolStyleFor(toolStyles, "count"), color: "#00aa44", opacity: 0.5 };
  appStore.set({ toolStyles: { ...toolStyles, count: style } });
  measureStore.set({ countStyle: { ...measureStore.get().countStyle, shape: "diamond", size: 20 } });
  adapter.addCountMarks49(1, [{ x: 100, y: 100 }], "Downlights");
  // The tool is taken up with the same style only to read from it what a marker placed by hand
  // would look like.
  adapter.setTool("count", style, adapter.state.toolOptions);
  const tool = adapter.needDoc().mk!.tools.active as StyledCountTool;
  expect(tool).toBeInstanceOf(StyledCountTool);
  const [marker] = adapter.annotationStore()!.all();
  expect(marker).toMatchObject({ colour: tool.style.colour, opacity: 0.5, strokeWidth: tool.style.strokeWidth });
  expect(adapter.currentTakeoff()!.quantities().items).toMatchObject([{ subject: "Downlights" }]);
  expect(marker!.data[TAKEOFF_KEYS.countStyle]).toMatchObject({ shape: "diamond", size: 20 });

  applyToolColumns([{ name: "Price", value: "85", type: "number" }]);
  adapter.addCountMarks49(1, [{ x: 200, y: 100 }], "Downlights");
  applyToolColumns(null);
  const priced = adapter.annotationStore()!.all()[1]!;
  // The column's value was given as the text "85"; its type turns it into a number on the marker.
  expect(Object.values(priced.data[MARKUP_DATA_KEYS.columns] ?? {})).toEqual([85]);
});

test("markers and notes are added in bulk, as one step each", () => {
  const { adapter } = screen;
  const points = Array.from({ length: 6000 }, (_, index) => ({ x: index / 20, y: 100, tag: `${index}` }));
  // Of 6000 points only 5000 are added, and the answer tells how many. The single undo below takes
  // them all away.
  expect(adapter.addCountMarks49(1, points, "valves")).toBe(5000);
  adapter.undo();
  expect(adapter.annotationStore()?.size).toBe(0);
  const row = { subject: "Row", contents: "text", status: "accepted" } as const;
  // Pages count from 1 here, so the rows for 0 and 9 match no page and are dropped. All rows share
  // an id: the first note that is added keeps it, and the second must get another.
  const rows = [0, 1, 2, 9].map((number, slot) => ({ ...row, id: "same", page: number, slot: slot + 22 }));
  const ids = adapter.addCsvNotes58(rows);
  expect(ids[0]).toBe("same");
  const notes = ids.map((id) => adapter.annotationStore()?.get(id));
  // Slot 23 is the last in its column and slot 24 starts the next: x goes from 24 to 52, and y
  // begins again at 576.
  expect(notes).toMatchObject([
    { page: 0, position: { x: 24, y: 600 - 24 - 23 * 28 } },
    { page: 1, position: { x: 52, y: 576 } },
  ]);
  expect(appStore.get().markups.map(({ status }) => status)).toEqual(["accepted", "accepted"]);
});
