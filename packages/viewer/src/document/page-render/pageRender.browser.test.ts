/*
 * Draws small made-up drawings in a real browser and checks the pictures by single pixels, by size
 * and by the counters that the document keeps. Each test opens its drawings through `open`, asks
 * for pictures with `request`, and reads them with `colourAt`. The expected colours follow from
 * the content: a red and a green square come last on most pages, so a red pixel proves that the
 * drawing ran to its end. After each test the documents are destroyed, and only then is it checked
 * that the workers have ended and that no error went uncaught.
 */
import { zlibSync } from "fflate";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { RenderRequest, RenderResult } from "../../rendering/planning/renderRequest";
import { cmapBaseUrl } from "../opening/dataFolders";
import type { DrawingSource, OpenDrawingOptions } from "../opening/openingOptions";
import { openPdfWithRenderer } from "../opening/openPdfWithRenderer";
import type { PdfDocument } from "../pdf-document/pdfDocument";
import { builtOperatorLists, rendererWorkerOf } from "../renderer/innerState";
import { loadRenderer, RENDERER_WORKER_SCRIPT } from "../renderer/loadRenderer";
import { newWorkerLike } from "../renderer/workerSwap";
import { testDrawing } from "../testDrawings";
import { expectAllEnded, recordWorkers } from "../testWorkers";
import { setImageAreaBudgeting } from "./imageAreas";

const opened: PdfDocument[] = [];
/**
 * Opens a drawing with the real worker script and notes it in `opened`, from where `afterEach`
 * destroys it. The options are spread last, so a test can override the settings given here.
 */
async function open(source: DrawingSource, options: OpenDrawingOptions = {}): Promise<PdfDocument> {
  const settings = { rendererSrc: RENDERER_WORKER_SCRIPT, cMapUrl: cmapBaseUrl(), ...options };
  const document = await openPdfWithRenderer(source, settings);
  opened.push(document);
  return document;
}

/** Every worker that a test starts, and whether it was ended. */
let workers: ReturnType<typeof recordWorkers>;
/** Errors that nobody caught. */
let errors: unknown[];
/**
 * One function for both events, kept under a name because `removeEventListener` needs the same
 * reference that was added.
 */
const noteError = (event: ErrorEvent | PromiseRejectionEvent) => errors.push(event);

beforeEach(() => {
  // Has to come before a test opens anything, or workers started earlier would be missing from the
  // record.
  workers = recordWorkers();
  errors = [];
  addEventListener("error", noteError);
  addEventListener("unhandledrejection", noteError);
});

afterEach(async () => {
  // `splice(0)` empties the list while handing over its documents, so the next test doesn't
  // destroy them a second time.
  await Promise.all(opened.splice(0).map((document) => document.destroy()));
  await expectAllEnded(workers);
  // Checked after the documents are destroyed and before the listeners go, so that errors noted
  // during the teardown fail the test too.
  expect(errors).toEqual([]);
  removeEventListener("error", noteError);
  removeEventListener("unhandledrejection", noteError);
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * The whole first page, unturned and at its own size; a test names just what differs.
 */
const request = (changes: Partial<RenderRequest> = {}): RenderRequest => ({
  page: 0,
  zoom: 1,
  rotation: 0,
  region: null,
  devicePixelRatio: 1,
  role: "page",
  ...changes,
});

/** The colour of a pixel as three digits of 0 or 1, so "100" is red. */
function colourAt({ pixels }: RenderResult, x: number, y: number): string {
  // The picture is shifted so that the wanted pixel lands on a canvas of one pixel. Rounding makes
  // 200 a 1 and 100 a 0, so slightly blended colours still count as the pure one. Alpha is
  // dropped: a spot outside the picture stays clear and gives "000", which matches none of the
  // colours below.
  const context = new OffscreenCanvas(1, 1).getContext("2d")!;
  context.drawImage(pixels as HTMLCanvasElement, -x, -y);
  return [...context.getImageData(0, 0, 1, 1).data.subarray(0, 3)].map((channel) => Math.round(channel / 255)).join("");
}

const RED = "100";
const GREEN = "010";
const BLUE = "001";
const WHITE = "111";

/** A red square at the lower left, a green one at the upper right. */
const SQUARES = "1 0 0 rg 0 0 50 50 re f 0 1 0 rg 150 50 50 50 re f";
/**
 * Two pages of 200 by 100: the squares on the first, and blue all over the second.
 */
const PLAN = testDrawing([SQUARES, "0 0 1 rg 0 0 200 100 re f"]);

describe("pictures of pages", () => {
  test("whole, turned, in part and blank", async () => {
    const document = await open(PLAN);
    const whole = await document.render(request({ zoom: 2 }));
    expect([whole.width, whole.height, whole.partial]).toEqual([400, 200, false]);
    // At zoom 2 the pixel (50, 150) is the point (25, 25), counted from the lower left, and so
    // within the red square; (50, 50) is the point (25, 75), where nothing is painted.
    expect([colourAt(whole, 50, 150), colourAt(whole, 350, 50), colourAt(whole, 50, 50)]).toEqual([RED, GREEN, WHITE]);

    const turned = await document.render(request({ rotation: 90, devicePixelRatio: 2 }));
    expect([turned.width, turned.height]).toEqual([200, 400]);
    // A quarter turn clockwise takes the lower left to the upper left, and the upper right to the
    // lower right. The ratio of 2 doubles the turned 100 by 200.
    expect([colourAt(turned, 50, 50), colourAt(turned, 150, 350)]).toEqual([RED, GREEN]);

    const part = await document.render(request({ zoom: 3, region: { x1: 140, y1: 40, x2: 200, y2: 100 } }));
    expect([part.width, part.height]).toEqual([180, 180]);
    // The region counts y from the bottom, as the page does. Row 140 at zoom 3 is 100 - 140 / 3,
    // about 53.3, just inside the green square that begins at 50; row 160 is about 46.7, just
    // below it. Column 20 is about 146.7, left of its edge at 150.
    expect([colourAt(part, 20, 20), colourAt(part, 40, 140), colourAt(part, 40, 160)]).toEqual([WHITE, GREEN, WHITE]);
    // The first picture comes from the page's thread; the part skips the red square.
    expect(document.renderStats).toMatchObject({ main: 1, worker: 2, started: 3, culled: 1 });
    expect(document.renderStats.opsSkipped).toBeGreaterThan(0);

    // The first page now shows what was the second, hence the blue below; null makes a blank page
    // of the given size.
    expect(document.remapPages([1, null], { width: 50, height: 20 })).toBe(true);
    const blank = await document.render(request({ page: 1 }));
    expect([blank.width, blank.height, colourAt(blank, 49, 19)]).toEqual([50, 20, WHITE]);
    expect(colourAt(await document.render(request()), 10, 10)).toBe(BLUE);
  });

  test("drawn ahead are for whoever asks for the same, and no hindrance to others", async () => {
    const room = { width: 408, height: 999 };
    const document = await open(PLAN);
    document.drawFirstPage(room, 4);
    const whole = await document.render(request({ zoom: 2 }));
    // A single start for two calls shows that the request took over the picture drawn ahead, which
    // the given room had brought to the same 400 pixels.
    expect([whole.width, colourAt(whole, 50, 150), document.renderStats.started]).toEqual([400, RED, 1]);

    const other = await open(PLAN);
    other.drawFirstPage(room, 4);
    // Zoom 1 has another region key than the picture drawn ahead, so `takeFor` aborts that one and
    // returns null, and this request is drawn by itself.
    const smaller = await other.render(request());
    expect([smaller.width, colourAt(smaller, 25, 75)]).toEqual([200, RED]);
    // The picture ahead was given up by the request before, so the size it had is drawn afresh
    // here.
    expect((await other.render(request({ zoom: 2 }))).width).toBe(400);

    const unseen = await open(HEAVY);
    unseen.drawFirstPage(room, 4);
    const aborter = new AbortController();
    // The request takes over the picture drawn ahead, so its abort has to be passed on to a
    // drawing that was started without this signal.
    const aborted = unseen.render(request({ zoom: 2 }), aborter.signal);
    aborter.abort();
    await expect(aborted).rejects.toMatchObject({ name: "AbortError" });
  });

  test("of parts leave out what lies elsewhere, once the sheet that the page began with was drawn again", async () => {
    const document = await open(PLAN);
    await document.drawFirstPage({ width: 408, height: 999 }, 4, true).picture;
    const part = request({ zoom: 3, region: { x1: 140, y1: 40, x2: 200, y2: 100 } });
    // The count is read right after each picture, as the array is filled in order: 0 parts culled
    // before the whole page was drawn again, 1 after it.
    const drawn = [await document.render(part), document.renderStats.culled];
    await document.render(request({ zoom: 0.5 }));
    drawn.push(await document.render(part), document.renderStats.culled);
    expect(drawn.map((one) => (typeof one === "number" ? one : colourAt(one, 40, 140)))).toEqual([GREEN, 0, GREEN, 1]);
  });

  test("of parts have large scans in the colour that is set for them", async () => {
    const [width, height] = [8000, 4200];
    // The small blue square lies outside the part drawn below, so there is something to skip. The
    // red is set before the scan and holds for it, so it must not be skipped along with the blue,
    // or the scan would come out in another colour.
    const bytes = testDrawing(["q 0 0 1 rg 9 9 1 1 re f Q 1 0 0 rg q 200 0 0 100 0 0 cm /X Do Q"], {
      pageEntries: "/Resources << /XObject << /X 100 0 R >> >>",
      more(file) {
        const entries = `/Type /XObject /Subtype /Image /Width ${width} /Height ${height} /ImageMask true`;
        // One bit for each pixel, so a row takes 8000 / 8 = 1000 bytes; the width has to stay a
        // multiple of 8. In an image mask a 0 bit is painted, so these zeros fill the whole scan
        // with the colour that is set.
        file.stream(100, `${entries} /Filter /FlateDecode`, zlibSync(new Uint8Array((width / 8) * height)));
      },
    });
    const document = await open(bytes);
    expect(colourAt(await document.render(request()), 100, 50)).toBe(RED);
    const part = request({ zoom: 3, region: { x1: 140, y1: 40, x2: 200, y2: 100 } });
    expect(colourAt(await document.render(part), 20, 20)).toBe(RED);
    expect(document.renderStats.opsSkipped).toBeGreaterThan(0);
  });

  test("show a layer that was hidden when the page was drawn last", async () => {
    const layers = "/Resources << /Properties << /L 100 0 R >> >>";
    const bytes = testDrawing([`/OC /L BDC ${SQUARES} EMC`], {
      pageEntries: layers,
      more(file) {
        file.object(100, "<< /Type /OCG /Name (Walls) >>");
        // Takes the place of the catalog, because a layer is switched off there and not in the
        // layer's own object.
        file.object(1, "<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [100 0 R] /D << /OFF [100 0 R] >> >> >>");
      },
    });
    const document = await open(bytes);
    expect(colourAt(await document.render(request()), 10, 90)).toBe(WHITE);
    const part = request({ region: { x1: 0, y1: 0, x2: 50, y2: 50 } });
    expect(colourAt(await document.render(part), 10, 10)).toBe(WHITE);
    const config = await document.rendererDocument.getOptionalContentConfig();
    // `boxKind` puts the hidden groups into the key of recorded boxes. What was recorded while the
    // layer was off, with its squares unpainted, must not serve the render that shows it;
    // otherwise they would be skipped and the part stay white.
    config.setVisibility("100R", true);
    document.optionalContentConfig = Promise.resolve(config);
    expect(colourAt(await document.render(part), 10, 10)).toBe(RED);
  });

  test.each([
    ["hides itself, but no automatic state lists it", "OFF", "", RED],
    [
      "hides itself as an automatic state tells",
      "OFF",
      "/AS [<< /Event /View /Category [/View] /OCGs [100 0 R] >>]",
      WHITE,
    ],
    [
      "is off, but shown by an automatic state",
      "ON",
      "/OFF [100 0 R] /AS [<< /Event /View /Category [/View] /OCGs [100 0 R] >>]",
      RED,
    ],
    [
      "is off, and only printing has an automatic state",
      "ON",
      "/OFF [100 0 R] /AS [<< /Event /Print /Category [/View] /OCGs [100 0 R] >>]",
      WHITE,
    ],
  ])("show a layer as the file does that %s", async (_, viewState, configuration, colour) => {
    const bytes = testDrawing([`/OC /L BDC ${SQUARES} EMC`], {
      pageEntries: "/Resources << /Properties << /L 100 0 R >> >>",
      more(file) {
        // The layer's own wish for viewing. By the cases above it counts only where the
        // configuration has an automatic state for the view event; otherwise the plain on or off
        // decides.
        file.object(100, `<< /Type /OCG /Name (Walls) /Usage << /View << /ViewState /${viewState} >> >> >>`);
        file.object(
          1,
          `<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [100 0 R] /D << ${configuration} >> >> >>`,
        );
      },
    });
    const document = await open(bytes);
    expect(colourAt(await document.render(request()), 10, 90)).toBe(colour);
  });

  test("fail for an abort before the start without reading anything", async () => {
    const document = await open(PLAN);
    // The signal is aborted before `render` is called, which throws before it reads the page.
    // That's why no page is held and no start is counted at the end.
    await expect(document.render(request(), AbortSignal.abort())).rejects.toMatchObject({
      name: "AbortError",
      message: "aborted",
    });
    await expect(document.render(request({ page: 2 }))).rejects.toThrow("page 2 out of range 0..1");
    expect([document.renderStats.started, document.heldPages]).toEqual([0, []]);
  });
});

/** A drawing that takes a while: so many crossing lines, told at length. */
function heavyDrawing(lines = 60_000): Uint8Array {
  // The ends of the lines run at different paces, so neighbours in the content cross. The squares
  // come after them, and the second page has the squares alone, which makes it a light one.
  const content = Array.from({ length: lines }, (_, i) => `${i % 200} 0 m ${(i * 7) % 200} 100 l S`).join("\n");
  return testDrawing([`0 0 1 RG 0.01 w\n${content}\n${SQUARES}`, SQUARES]);
}
const HEAVY = heavyDrawing();

/** Drawn for long too, though its content is short: the same lines again and again. */
const SLOW = testDrawing([`0.01 w ${"/X Do ".repeat(1500)} ${SQUARES}`], {
  pageEntries: "/Resources << /XObject << /X 100 0 R >> >>",
  more(file) {
    // 1500 uses of 80 lines make 120,000 lines. At height 10 line i passes x = 20 + 0.8 i, so the
    // spot near the left edge that `earlyColours` reads stays white until the red square is drawn.
    const lines = Array.from({ length: 80 }, (_, i) => `${i} 0 m ${200 - i} 100 l S`);
    file.stream(100, "/Type /XObject /Subtype /Form /BBox [0 0 200 100]", lines.join(" "));
  },
});

describe("long renders", () => {
  /** Draws the first page, and gives the colours that its early pictures have where the red square is drawn last. */
  async function earlyColours(document: PdfDocument, zoom: number, everyMs: number): Promise<string[]> {
    const partials: RenderResult[] = [];
    const onPartial = (result: RenderResult) => partials.push(result);
    const final = await document.render(request({ zoom }), undefined, { everyMs, onPartial });
    // Row 90 * zoom is the height 10 at any zoom, and column 10 lies at 2.5 for zoom 4, so the
    // spot is in the red square, which is painted after the lines.
    expect([final.partial, colourAt(final, 10, 90 * zoom)]).toEqual([false, RED]);
    return partials.map((result) => {
      expect([result.partial, result.width, result.height]).toEqual([true, 200 * zoom, 100 * zoom]);
      return colourAt(result, 10, 90 * zoom);
    });
  }

  test("show a coarse picture first", async () => {
    const document = await open(HEAVY);
    const worker = rendererWorkerOf(document.rendererDocument)!;
    await worker.promise;
    const handler = worker.messageHandler!;
    const send = handler.sendWithPromise;
    vi.spyOn(handler, "sendWithPromise").mockImplementation(async (name, data) => {
      // However busy the machine is, the drawing itself can't overtake the coarse picture.
      if (name === "ExecuteOperatorList") {
        // For the second render this holds at once, as the counter is already 1.
        await vi.waitUntil(() => document.renderStats.coarse > 0, { timeout: 50_000 });
      }
      return send(name, data);
    });
    // The first early picture is red already, so it shows the page to its end, if coarsely. Copies
    // of the progress are asked for only every 20 seconds, to keep them from coming first.
    expect((await earlyColours(document, 4, 20_000))[0]).toBe(RED);
    await earlyColours(document, 5, 20_000);
    expect(document.renderStats).toMatchObject({ coarse: 1, main: 0, worker: 2 });
  }, 60_000);

  test("show what is drawn so far, on the page's thread and in the worker", async () => {
    const document = await open(SLOW);
    // White in an early picture means that it was copied before the squares were reached.
    expect(await earlyColours(document, 4, 50)).toContain(WHITE);
    expect(await earlyColours(document, 5, 50)).toContain(WHITE);
    expect(document.renderStats).toMatchObject({ coarse: 0, main: 1, worker: 1 });
  }, 60_000);

  test("of a heavy page's backdrop wait for its sharp picture, unless they are aborted", async () => {
    const document = await open(HEAVY);
    const order: string[] = [];
    const aborter = new AbortController();
    // Both backdrops are asked for before the page's picture. `render` notes that picture in
    // `pagePictures`, where a heavy backdrop looks it up when its turn has come, so the later
    // request still goes first.
    const aborted = document.render(request({ zoom: 0.5, role: "backdrop" }), aborter.signal);
    const backdrop = document.render(request({ zoom: 0.6, role: "backdrop" })).then(() => order.push("backdrop"));
    const page = document.render(request({ zoom: 4 })).then(() => order.push("page"));
    setTimeout(() => aborter.abort(), 50);
    await expect(aborted).rejects.toMatchObject({ name: "AbortError" });
    // The aborted backdrop fails without waiting for the sharp picture, which isn't done yet.
    expect(order).toEqual([]);
    await Promise.all([backdrop, page]);
    expect(order).toEqual(["page", "backdrop"]);
  }, 60_000);

  const heavyPages = (count: number) => {
    const lines = Array.from({ length: 30_000 }, (_, i) => `${i % 200} 0 m ${(i * 7) % 200} 100 l S`).join("\n");
    return testDrawing(Array(count).fill(`0 0 1 RG 0.01 w\n${lines}\n${SQUARES}`));
  };

  test.each([
    ["held whole", (bytes: Uint8Array<ArrayBuffer>) => bytes],
    ["read by ranges", (bytes: Uint8Array<ArrayBuffer>) => new Blob([bytes])], // nobody knows which pages are heavy
  ])("of heavy pages %s are put off for the one the user has come to", { timeout: 60_000 }, async (_, sourceOf) => {
    const document = await open(sourceOf(heavyPages(3).slice()), { staysRanged: true });
    const order: number[] = [];
    const draw = async (page: number) => {
      expect(colourAt(await document.render(request({ page, zoom: 2 })), 10, 190)).toBe(RED);
      order.push(page);
    };
    const drawings: Promise<void>[] = [];
    for (const page of [0, 2, 1]) {
      document.setFocus(page);
      drawings.push(draw(page));
      // Gives each drawing time to begin before the user moves on, so the next one has something
      // to put off.
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
    await Promise.all(drawings);
    // Page 1 was asked for last, but has the focus, so it is done first; the ones put off are
    // drawn again without their callers noticing.
    expect(order).toEqual([1, 0, 2]);

    // Half a million paths with operands of their own would hold up the page's thread.
    const [{ argsArray }] = builtOperatorLists(await document.rendererDocument.getPage(3));
    // `getPage` counts from one, so this is the page that the requests call 2.
    expect(argsArray.filter(Array.isArray).length).toBeLessThan(100);
  });

  test("of heavy pages go on one at a time, and the two last ones alone stay parsed", async () => {
    // Fixes the memory that the browser reports, so that the number of pages kept doesn't depend
    // on the machine.
    vi.spyOn(navigator as { deviceMemory?: number }, "deviceMemory", "get").mockReturnValue(8);
    const document = await open(heavyPages(4));
    await document.render(request());
    // A page that isn't the one in focus counts as drawn ahead, and `renderInTurn` refuses that
    // for a heavy page.
    await expect(document.render(request({ page: 1, focusPage: 0 }))).rejects.toThrow("too heavy to be drawn ahead");

    const order: number[] = [];
    const draw = async (page: number) => {
      expect(colourAt(await document.render(request({ page, zoom: 2 })), 10, 190)).toBe(RED);
      order.push(page);
    };
    const aborter = new AbortController();
    // Page 3 is asked for twice. The abort of this request must not take the other one down with
    // it.
    const aborted = document.render(request({ page: 3 }), aborter.signal);
    const drawn = Promise.all([draw(2), draw(1), draw(3)]);
    setTimeout(() => aborter.abort(), 20);
    await expect(aborted).rejects.toMatchObject({ name: "AbortError" });
    await drawn;
    expect([order, document.drawingListPages()]).toEqual([
      [3, 2, 1], // the last page had its turn already
      [1, 2],
    ]);

    // Its operands are with the worker alone, so the page's thread has to have them parsed again.
    rendererWorkerOf(document.rendererDocument)!.destroy();
    await draw(1);
  }, 60_000);

  test("begin again on the page's thread when the worker fails", async () => {
    const document = await open(HEAVY);
    const drawing = document.render(request({ zoom: 4 }));
    await new Promise((resolve) => setTimeout(resolve, 100));
    // Ends the worker under the running drawing, whose caller still has to get a whole picture.
    rendererWorkerOf(document.rendererDocument)!.destroy();
    expect(colourAt(await drawing, 10, 390)).toBe(RED);
    expect(document.renderStats).toMatchObject({ main: 1, worker: 0 });
  }, 60_000);

  test("too wide for the worker wait until it has drawn the page", async () => {
    const document = await open(HEAVY);
    // 200 * 90 = 18,000 pixels wide, but only 0.5 * 90 = 45 high.
    const strip = request({ zoom: 90, region: { x1: 0, y1: 10, x2: 200, y2: 10.5 } });
    const pictures = await Promise.all([document.render(request({ zoom: 4 })), document.render(strip)]);
    expect(pictures.map((picture) => colourAt(picture, 10, picture.height - 10))).toEqual([RED, RED]);
  });

  test.each([0, 5, 100])("can be aborted after %i ms, and drawn again", async (ms) => {
    const document = await open(HEAVY);
    const aborter = new AbortController();
    const drawing = document.render(request({ zoom: 4 }), aborter.signal, { everyMs: 5, onPartial() {} });
    setTimeout(() => aborter.abort(), ms);
    await expect(drawing).rejects.toMatchObject({ name: "AbortError", message: "aborted" });
    const again = await document.render(request({ zoom: 4 }));
    expect([colourAt(again, 10, 390), colourAt(again, 790, 10)]).toEqual([RED, GREEN]);
    expect(document.renderStats.main).toBe(0); // the page's thread stays free
  });

  test.each([0, 40, 400])("leave nothing behind when the drawing closes after %i ms", async (ms) => {
    const document = await open(HEAVY);
    const progress = { everyMs: 5, onPartial() {} };
    const drawings = [
      document.render(request({ zoom: 4 }), undefined, progress),
      document.render(request({ zoom: 9 }), undefined, progress),
      document.render(request({ page: 1 })),
      document.textRuns(0),
    ];
    // Collected before the document is destroyed, so that a rejection during it already has a
    // handler and isn't noted as an uncaught error.
    const settled = Promise.allSettled(drawings);
    await new Promise((resolve) => setTimeout(resolve, ms));
    await document.destroy();
    for (const result of await settled) if (result.status === "rejected") expect(result.reason).toBeInstanceOf(Error);
    await expect(document.render(request())).rejects.toThrow("document destroyed");
  });
});

describe("replacing the renderer worker", () => {
  test("between renders changes no picture, and a render that takes too long for it is drawn again", async () => {
    const document = await open(HEAVY);
    await document.render(request({ page: 1 })); // the one of the page's thread
    const library = await loadRenderer();
    const makeWorker = vi.fn(newWorkerLike);
    document.useRendererRecycling((worker) => {
      library.GlobalWorkerOptions.rendererSrc = RENDERER_WORKER_SCRIPT;
      return makeWorker(worker);
    });
    // The first call switches the counting on, so it has to come before the renders that are to be
    // counted.
    expect(document.listTransferStats()).toMatchObject({ messages: 0 });
    for (const zoom of [1, 2, 3]) {
      const picture = await document.render(request({ page: 1, zoom }));
      expect([colourAt(picture, 5, 95 * zoom), colourAt(picture, 195 * zoom, 5)]).toEqual([RED, GREEN]);
    }
    await document.rendererRecycler!.settled();
    expect(makeWorker).toHaveBeenCalledTimes(3);
    expect(document.rendererRecycler).toMatchObject({ recycles: 3, failures: 0 });
    expect(document.listTransferStats()!.messages).toBeGreaterThan(0);
    // A swap clears the held pages, since what they had parsed came from the old worker.
    expect([document.heldPages, document.drawingListPages()]).toEqual([[], []]);

    // Without time to drain, the recycler cuts the running render instead of waiting for it.
    // `renderUncut` sees the cut and starts again, so the caller gets the picture all the same.
    document.useRendererRecycling(makeWorker, { drainMs: 0 });
    const long = document.render(request({ zoom: 6 }));
    await new Promise((resolve) => setTimeout(resolve, 50));
    document.rendererRecycler!.recycleSoon();
    expect(colourAt(await long, 10, 590)).toBe(RED);
    expect(document.rendererRecycler!.cuts).toBe(1);
    await document.rendererRecycler!.settled();
  });
});

test("it is known of which pages the file has more than can be read", async () => {
  const lines = Array.from({ length: 2000 }, (_, at) => `${(at * 37) % 199} 0 m ${(at * 61) % 197} 99 l S`).join("\n");
  const whole = zlibSync(new TextEncoder().encode(lines));
  const broken = whole.slice().fill(0x55, 0, 60);
  // Only the last four bytes differ, the checksum, so the whole content can still be read and the
  // page doesn't count as damaged.
  const otherChecksum = whole.slice().fill(0, -4);
  const unended = Uint8Array.of(
    ...whole.subarray(0, 2),
    0,
    5,
    0,
    250,
    255,
    ...new TextEncoder().encode("0 g\nf"),
    0,
    0,
    0,
    255,
    255,
  );
  const contents = [whole, broken, whole.subarray(0, 5000), otherChecksum, unended];
  const bytes = testDrawing([...contents.map(() => ""), "q 200 0 0 100 0 0 cm /X Do Q"], {
    pageEntries: "/Resources << /XObject << /X 100 0 R >> >>",
    more(file) {
      // The contents of the pages are the objects 5, 7, 9 and so on, which were made empty above
      // and are replaced here.
      for (const [index, data] of contents.entries()) file.stream(5 + index * 2, "/Filter /FlateDecode", data);
      const picture = "/Subtype /Image /Width 90 /Height 90 /ColorSpace /DeviceRGB /BitsPerComponent 8";
      file.stream(100, `/Type /XObject ${picture} /Filter /DCTDecode`, broken);
    },
  });
  const document = await open(bytes);
  // Only the page with the broken picture is drawn; the others are asked about without a render.
  await document.render(request({ page: contents.length }));
  const isDamaged = await Promise.all([0, 1, 2, 3, 4, 5].map((page) => document.isDamaged(page)));
  expect(isDamaged).toEqual([false, true, true, false, false, true]);
});

test("the parsing worker is told how large decoded pictures need to be", async () => {
  setImageAreaBudgeting();
  try {
    const document = await open(PLAN);
    expect(document.imageAreaSent).toBe(-1);
    await document.render(request({ zoom: 10 }));
    expect(document.imageAreaSent).toBe(2000 * 1000 * 4);
    await Promise.all([document.render(request()), document.render(request({ page: 1, zoom: 12 }))]);
    // Of two renders at once the larger decides: 2400 * 1200 * 4 = 11,520,000.
    expect(document.imageAreaSent).toBe(2400 * 1200 * 4);
  } finally {
    // The setting isn't tied to a document, so it would reach into later tests if a failure left
    // it on.
    setImageAreaBudgeting(false);
  }
});
