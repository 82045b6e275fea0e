/*
 * Checks an open drawing from outside, through `PdfDocument` alone, over a fake renderer that
 * answers with plain page records and counts how many reads overlap. A test may also pass real
 * bytes from `testDrawing`, so that what the renderer says and what the file says can agree or
 * differ on purpose. Reads done while opening and reads begun later are counted apart, which shows
 * when a page was read. Tests that need a read to hang swap the promise that `delay` hands out,
 * after `open` has returned.
 */
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { afterEach, describe, expect, test, vi } from "vitest";
import type { RendererDocument, RendererPage } from "../renderer/rendererLibrary";
import { testDrawing } from "../testDrawings";
import type { NewDocumentOptions } from "./firstPages";
import { PdfDocument } from "./pdfDocument";

const opened: PdfDocument[] = [];
// `splice(0)` empties the list as it hands it over, so no document is carried into the next test's
// clean-up. A test may have closed its document already, as a second `destroy` does no harm.
afterEach(() => Promise.all(opened.splice(0).map((document) => document.destroy())));

interface FakeRenderer {
  readonly pageCount: number;
  /** What the renderer says of a page, where that isn't 200 by 100. */
  readonly pages?: Readonly<Record<number, Partial<RendererPage>>>;
  /** Holds up the reading of pages. */
  readonly delay?: () => Promise<void>;
}

/** Opens a drawing whose renderer only tells of its pages. */
async function open({ pageCount, pages = {}, delay = async () => {} }: FakeRenderer, options: NewDocumentOptions = {}) {
  let reading = 0;
  // An object rather than a number, because `open` returns it early: reads that start after
  // opening still raise the value the test holds.
  const most = { readsAtOnce: 0 };
  // Page 0 gets object number 4, page 1 gets 6. `fileObjects` finds a page's dictionary in the
  // file by this number. The spread comes last, so that a test's own values win.
  const proxies = Array.from({ length: pageCount }, (_, index) => ({
    view: [0, 0, 200, 100],
    rotate: 0,
    userUnit: 1,
    ref: { num: 4 + index * 2, gen: 0 },
    cleanup: vi.fn(),
    ...pages[index],
  }));
  const destroy = vi.fn(async () => {});
  const renderer = {
    numPages: pageCount,
    getPageLabels: async () => null,
    loadingTask: { destroy },
    // Never settles, as a renderer may do. Opening still ends, because `create` doesn't wait for
    // the length of the file.
    getDownloadInfo: () => new Promise(() => {}),
    async getPage(number: number) {
      // Counted before the first `await`, so that calls made in one go are seen to overlap.
      most.readsAtOnce = Math.max(most.readsAtOnce, ++reading);
      await delay();
      reading--;
      // The renderer counts pages from 1, the array from 0.
      return proxies[number - 1];
    },
  };
  const document = await PdfDocument.create(renderer as unknown as RendererDocument, options);
  opened.push(document);
  return { document, proxies, most, destroy };
}

const drawing = (pageCount: number) => testDrawing(Array.from({ length: pageCount }, () => ""));
const widths = (document: PdfDocument) =>
  Array.from({ length: document.pageCount }, (_, page) => document.geometry(page).cropBox.x2);

describe("opening", () => {
  test("reads all pages in turns when the file's own page tree isn't at hand", async () => {
    const { document, most } = await open({ pageCount: 1200 });
    // Without the file's objects `create` waits for all 1200 pages, so none is left to be read
    // late; the peak of 512 shows that they aren't asked for all at once.
    expect([document.openReads, document.lateReads, most.readsAtOnce]).toEqual([1200, 0, 512]);
  });

  test("reads the pages of a file that stays ranged when they are looked at", async () => {
    const ranged = { length: 9, read: async () => new Uint8Array(9) };
    const wide = { view: [0, 0, 300, 100] };
    const pages = { 3: wide, 5: wide };
    const { document } = await open({ pageCount: 40, pages }, { ranged, staysRanged: true });
    // Pages 0 to 3 are read. Those not read yet borrow the look of page 3, the last one read, so
    // page 4 shows 300 although it is 200 wide.
    expect([document.openReads, document.lateReads, widths(document).slice(2, 8)]).toEqual([
      4,
      0,
      [200, 300, 300, 300, 300, 300],
    ]);
    // The small file says 200 for all pages. Page 3 keeps its 300 because it was read; page 5 goes
    // to 200 until its own reading puts it right.
    await document.takeGeometryFrom(PdfObjects.open(drawing(40)));
    expect(widths(document).slice(2, 8)).toEqual([200, 300, 200, 200, 200, 200]);
    await document.readAllPages();
    expect(widths(document).slice(2, 8)).toEqual([200, 300, 200, 300, 200, 200]);
  });

  test("reads the first pages, and the others when the browser is idle", async () => {
    const { document, most } = await open({ pageCount: 40 }, { bytes: drawing(40) });
    expect([document.openReads, document.pageCount]).toEqual([4, 40]);
    // 40 pages less the 4 read on opening leave 36. The wait is long because idle time may be slow
    // to come.
    await vi.waitFor(() => expect(document.lateReads).toBe(36), 20_000);
    expect(most.readsAtOnce).toBe(16);
  });

  // The last column is the number of pages in the file's bytes. The expected count is the
  // renderer's: with 7 pages against 6, all 7 are read on opening.
  test.each([
    ["another size of a first page", { pageCount: 6, pages: { 2: { view: [0, 0, 300, 100] } } }, 6],
    ["another number of pages", { pageCount: 7 }, 6],
    ["a single page", { pageCount: 1 }, 1],
  ])("doesn't rely on a page tree with %s", async (_name, renderer, pagesInFile) => {
    const { document } = await open(renderer, { bytes: drawing(pagesInFile) });
    expect(document.openReads).toBe(renderer.pageCount);
  });
});

test("a page's boxes come from the file, within the medium that holds the page", async () => {
  // The trim box is cut at the medium's left edge, from −50 to 0, and not at the crop box, which
  // starts at 10. The art box starts at 300, beyond the medium's 200, so the crop box stands in
  // for it, as it does for the bleed box that isn't given.
  const pageEntries = "/CropBox [10 10 90 90] /TrimBox [-50 20 80 80] /ArtBox [300 0 400 50]";
  const bytes = testDrawing([""], { pageEntries });
  // A turn of −90 comes out as 270, and a user unit of a million as 1.
  const page = { view: [10, 10, 90, 90], rotate: -90, userUnit: 1e6 };
  const { document } = await open({ pageCount: 1, pages: { 0: page } }, { bytes });
  const cropBox = { x1: 10, y1: 10, x2: 90, y2: 90 };
  expect(document.geometry(0)).toEqual({
    index: 0,
    mediaBox: { x1: 0, y1: 0, x2: 200, y2: 100 },
    cropBox,
    rotation: 270,
    userUnit: 1,
    bleedBox: cropBox,
    trimBox: { x1: 0, y1: 20, x2: 80, y2: 80 },
    artBox: cropBox,
  });
});

test("a late page that looks otherwise is told of, but keeps a turn that it was given", async () => {
  const wide = { view: [0, 0, 300, 100] };
  const { document } = await open({ pageCount: 8, pages: { 5: wide, 6: wide } }, { bytes: drawing(8) });
  const listener = vi.fn();
  // The first listener throws, to show that the second is told all the same.
  document.onGeometryChange(() => {
    throw new Error("a listener's own fault");
  });
  document.onGeometryChange(listener);
  // Has to come before the reading. Page 6 then keeps its whole assumed look, 200 wide and turned
  // by 90, and listeners hear of page 5 alone.
  document.setPageRotation(6, 90);
  await document.readAllPages();
  expect(listener.mock.calls).toEqual([[[5]]]);
  expect(widths(document)).toEqual([200, 200, 200, 200, 200, 300, 200, 200]);
  expect(document.geometry(6).rotation).toBe(90);
});

describe("new orders of pages", () => {
  /** Pages of 1, 2, 3 and 4 wide. */
  const open4 = (options?: NewDocumentOptions) =>
    open({ pageCount: 4, pages: [1, 2, 3, 4].map((width) => ({ view: [0, 0, width, 1] })) }, options);
  const SIZE = { width: 612, height: 792 };

  test("keep, insert, remove and bring back pages", async () => {
    const { document } = await open4();
    expect(document.remapPages([2, null, 0], SIZE)).toBe(true);
    expect(widths(document)).toEqual([3, 612, 1]);
    expect(document.geometry(1)).toMatchObject({ index: 1, rotation: 0, userUnit: 1 });
    const slot = document.pageSlot(2)!;
    expect(document.pageSlot(1)).toBeNull();
    expect(document.removePages([2])).toBe(true);
    // The slot stands at place 0, where the order says null, so that null isn't counted as a blank
    // page and no size is needed.
    expect(document.remapPages([null, 0, 1], null, new Map([[0, slot]]))).toBe(true);
    expect(widths(document)).toEqual([1, 3, 612]);
  });

  test("are refused as a whole", async () => {
    const { document } = await open4();
    const other = (await open4()).document;
    const slots = (...entries: [number, ReturnType<PdfDocument["pageSlot"]>][]) =>
      new Map(entries as [number, object][]);
    const slot = document.pageSlot(0);
    // Each entry breaks one rule: no pages, a page twice, a place that isn't there, a blank
    // without a usable size, more than 1000 blanks, a slot at a place that already names an old
    // page, or a slot this drawing never gave out.
    const refused: Parameters<PdfDocument["remapPages"]>[] = [
      [[]],
      [[0, 0]],
      [[4]],
      [[0.5]],
      [[0, null]],
      [[0, null], { width: 0, height: 5 }],
      [Array(1001).fill(null), SIZE],
      [[0, null], null, slots([1, slot])], // a page would stand twice
      [[null, null], null, slots([0, slot], [1, document.pageSlot(0)])],
      [[1, null], null, slots([0, slot])],
      [[null], null, slots([0, other.pageSlot(0)])],
      [[null], null, slots([0, {}])],
    ] as Parameters<PdfDocument["remapPages"]>[];
    // The filter keeps orders that were accepted, so an empty list means that all were refused.
    expect(refused.filter((order) => document.remapPages(...order))).toEqual([]);
    // Removing all four pages would leave an empty order, which is refused too.
    expect([[], [4], [0, 1, 2, 3]].filter((pages) => document.removePages(pages))).toEqual([]);
    expect(widths(document)).toEqual([1, 2, 3, 4]);
  });

  test("are refused while the file is read by ranges", async () => {
    const ranged = { length: 9, read: async () => new Uint8Array(9) };
    const { document } = await open4({ ranged, derive: () => Promise.reject(new Error("not in this test")) });
    expect(document.remapPages([0])).toBe(false);
  });

  test("a page that is being read goes to its new place", async () => {
    let letOn = () => {};
    let held = Promise.resolve();
    const { document } = await open({ pageCount: 8, delay: () => held }, { bytes: drawing(8) });
    // Set only after opening, so the first four reads got through and the later ones wait here.
    held = new Promise((resolve) => {
      letOn = resolve;
    });
    const reading = document.readAllPages();
    expect(document.remapPages([7, 0])).toBe(true);
    letOn();
    await reading;
    // Pages 4 to 7 were begun once each; moving page 7 to place 0 doesn't start another read.
    expect(document.lateReads).toBe(4);
  });
});

describe("closing", () => {
  test("fails what is under way and all that follows", async () => {
    let held = Promise.resolve();
    const never = () => new Promise<never>(() => {});
    const pages = { 0: { getTextContent: never, getAnnotations: never } };
    const { document, destroy } = await open({ pageCount: 8, delay: () => held, pages }, { bytes: drawing(8) });
    // From here on nothing under way can end by itself, so only closing can settle it.
    held = never();
    const worker = { destroyed: false, promise: Promise.resolve(), destroy: vi.fn() };
    document.adoptWorker(worker);
    // Gathered before `destroy` is called, so that each failure has somebody who waits for it.
    const underWay = Promise.allSettled([
      document.readAllPages(),
      document.textRuns(0),
      document.widgets(0),
      document.widgetAppearances(0, 1),
      document.buttonAppearances(0, 1),
    ]);
    const closing = document.destroy();
    for (const result of await underWay) expect(result).toMatchObject({ reason: new Error("document destroyed") });
    await Promise.all([closing, document.destroy()]);
    expect([destroy.mock.calls.length, worker.destroy.mock.calls.length]).toEqual([1, 1]);
    for (const use of [
      () => document.readAllPages(),
      () => document.textRuns(0),
      () => document.widgets(0),
      () => document.calculationOrder(),
    ]) {
      await expect(use()).rejects.toThrow("document destroyed");
    }
    // These answer null or false on a closed drawing instead of failing.
    expect([document.pageSlot(0), document.remapPages([0]), await document.adoptBytes(drawing(8))]).toEqual([
      null,
      false,
      false,
    ]);
    // A worker that arrives after closing is destroyed at once, hence the second call.
    document.adoptWorker(worker);
    expect(worker.destroy).toHaveBeenCalledTimes(2);
  });

  test("a page that there isn't", async () => {
    const { document } = await open({ pageCount: 3 });
    // `geometry` throws at once, while `textRuns` gives a promise that fails.
    expect(() => document.geometry(3)).toThrow(new RangeError("page 3 out of range 0..2"));
    await expect(document.textRuns(-1)).rejects.toThrow("page -1 out of range 0..2");
  });
});

test("a preview takes the whole file when it shows the same pages", async () => {
  const { document } = await open({ pageCount: 2 });
  expect(document.geometry(0).bleedBox).toBeUndefined();
  expect(await document.adoptBytes(drawing(2))).toBe(true);
  expect(document.geometry(0).bleedBox).toEqual({ x1: 0, y1: 0, x2: 200, y2: 100 });
  // The file can be taken once: the same pages are refused when the drawing already has its bytes.
  expect(await document.adoptBytes(drawing(2))).toBe(false);
});
