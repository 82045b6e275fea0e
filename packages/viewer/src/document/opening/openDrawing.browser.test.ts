/*
 * Runs `documentOpener` with the real renderer and its workers on bytes, picked files and a
 * simulated web address. `OpenDrawing` takes the place of the finished document and keeps what the
 * opener hands over: options, an adopted worker, the call for recycling. Workers are recorded anew
 * for each test, so that failed, aborted and closed openings can be checked for leftovers.
 * Drawings put in `opened` are destroyed after each test, before the globals are restored.
 */
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { rendererWorkerOf } from "../renderer/innerState";
import { loadRenderer, RENDERER_WORKER_SCRIPT } from "../renderer/loadRenderer";
import type { MainWorker, RendererDocument } from "../renderer/rendererLibrary";
import { testDrawing } from "../testDrawings";
import { expectAllEnded, recordWorkers } from "../testWorkers";
import { cmapBaseUrl } from "./dataFolders";
import { documentOpener } from "./openDrawing";
import type { DocumentOptions } from "./openingOptions";
import { startFirstWorker, useSharedPdfWorker } from "./spareWorker";

/** Stands in for the document that is made over the renderer. */
class OpenDrawing {
  /**
   * Kept for the test to end, since `destroy` below ends the loading task alone, and a task
   * doesn't end a worker that was passed to it.
   */
  adopted: MainWorker[] = [];
  recycling = vi.fn();
  constructor(
    readonly renderer: RendererDocument,
    readonly options: DocumentOptions,
  ) {}
  adoptWorker(worker: MainWorker) {
    this.adopted.push(worker);
  }
  /**
   * Fields are set in order, so `recycling` has to stand above this one.
   */
  useRendererRecycling = this.recycling;
  drawingListPages = () => [];
  listTransferStats = () => null;
  destroy = () => this.renderer.loadingTask.destroy();
}

const opened: OpenDrawing[] = [];
const open = documentOpener(async (renderer, options) => {
  const drawing = new OpenDrawing(renderer, options);
  opened.push(drawing);
  return drawing;
});

/** Every worker that a test starts, and whether it was ended. */
let workers: ReturnType<typeof recordWorkers>;

beforeEach(() => {
  workers = recordWorkers();
});

afterEach(async () => {
  await Promise.all(opened.splice(0).map((drawing) => drawing.destroy()));
  vi.unstubAllGlobals();
});

/**
 * A function, because `workers` is replaced before each test.
 */
const noWorkerLeft = () => expectAllEnded(workers);

const PLAN = testDrawing(["1 0 0 rg 0 0 100 100 re f", "0 0 50 50 re f"]);
/** Long enough to be read by ranges: its second page says little at length. */
const PADDED = testDrawing(["0 0 50 50 re f", `${"% a comment\n".repeat(20_000)}0 0 9 9 re f`]);

test("opens bytes, whole or by ranges, and leaves them to the caller", async () => {
  const onLocalRanges = vi.fn();
  const whole = await open(PLAN, { onLocalRanges, rendererSrc: RENDERER_WORKER_SCRIPT, cMapUrl: cmapBaseUrl() });
  expect(onLocalRanges).not.toHaveBeenCalled();
  expect(whole.renderer.numPages).toBe(2);
  expect(rendererWorkerOf(whole.renderer)).not.toBeNull();
  expect(whole.options.bytes).toBe(PLAN);
  // Bytes transferred to a worker would leave an empty array behind, so the length shows that the
  // caller's array wasn't given away.
  expect(PLAN.length).toBeGreaterThan(0);

  // The minimum equals the file's length, so the limit itself counts as long enough.
  const ranged = await open(PADDED, { onLocalRanges, localRangeMinBytes: PADDED.length });
  expect(rendererWorkerOf(ranged.renderer)).toBeNull();
  expect((await ranged.renderer.getPage(2)).view).toEqual([0, 0, 200, 100]);
  expect(onLocalRanges).toHaveBeenCalledOnce();

  const derived = await whole.options.derive!(PLAN);
  expect(derived.numPages).toBe(2);
  // Derived documents are opened with worker rendering turned off, even when the drawing itself
  // has a rendering worker.
  expect(rendererWorkerOf(derived)).toBeNull();
  // Not in `opened`, so nobody else would end it.
  await derived.loadingTask.destroy();
});

/** A drawing of 150 MB: after its objects come blank lines, and at the very end where its table stands. */
function hugeDrawing(): Blob {
  // One array of 1,048,576 line feeds, used 150 times as a part of the blob.
  const blankLines = new Uint8Array(1 << 20).fill(10);
  const text = new TextDecoder().decode(PLAN);
  // The original stands first in the blob, so its objects keep their offsets and the copied
  // `startxref` still points to the right table.
  const ending = text.slice(text.lastIndexOf("startxref"));
  return new Blob([PLAN as Uint8Array<ArrayBuffer>, ...Array<BlobPart>(150).fill(blankLines), ending]);
}

test("opens a picked file and a web address of 150 MB after a small part was read", async () => {
  const huge = hugeDrawing();
  const sources: { served: number }[] = [];
  const picked = await open(huge, { onBlobRanges: (source) => sources.push(source) });
  expect((await picked.renderer.getPage(2)).view).toEqual([0, 0, 200, 100]);
  expect(picked.options.blob).toBe(huge);
  expect(sources[0].served).toBeLessThan(500_000);

  let sent = 0;
  vi.stubGlobal("fetch", async (_url: unknown, { headers }: { headers: Headers }) => {
    // Both ends of a range header are inclusive while `slice` leaves out its end: `bytes=0-65535`
    // becomes `slice(0, 65536)`.
    const range = /bytes=(\d+)-(\d+)/.exec(new Headers(headers).get("Range") ?? "");
    const body = range ? huge.slice(Number(range[1]), Number(range[2]) + 1) : huge;
    // Counts what flows through rather than the body's size, since a whole reply that is dropped
    // early costs just the part that was read.
    const counter = new TransformStream<Uint8Array, Uint8Array>({
      transform(bytes, out) {
        sent += bytes.length;
        out.enqueue(bytes);
      },
    });
    // From these headers the renderer learns that it may ask for ranges, and how long the file is.
    const served = { "Accept-Ranges": "bytes", "Content-Length": String(body.size) };
    return new Response(body.stream().pipeThrough(counter), { status: range ? 206 : 200, headers: served });
  });
  const web = await open("https://drawings.example/plan.pdf", { rendererSrc: RENDERER_WORKER_SCRIPT });
  expect((await web.renderer.getPage(2)).view).toEqual([0, 0, 200, 100]);
  expect(web.options).toMatchObject({ fileLength: huge.size, ranged: { length: huge.size } });
  // Recycling depends on a renderer script, a large enough file and a user agent with `Chrome/`,
  // so this expectation needs a Chromium browser.
  expect(web.recycling).toHaveBeenCalledOnce();
  expect(sent).toBeLessThan(500_000);
});

test("asks for passwords until one fits, and gives up with the user", async () => {
  const locked = protectWithPasswords(PLAN, { openPassword: "site" });
  const questions: boolean[] = [];
  const getPassword = ({ incorrect }: { incorrect: boolean }) => {
    questions.push(incorrect);
    // The current question is counted already: the first gets the wrong password, later ones the
    // right one.
    return questions.length === 1 ? "wrong" : "site";
  };
  const drawing = await open(locked, { getPassword });
  expect(questions).toEqual([false, true]);
  expect(drawing.options.password).toBe("site");
  // No further question comes up, since the password that fitted is among the derived document's
  // options. The single worker shows that both documents share it.
  const derived = await drawing.options.derive!(locked);
  expect([derived.numPages, workers.length]).toEqual([2, 1]);
  await derived.loadingTask.destroy();
  // Ended here rather than after the test, because the check for leftover workers comes first.
  await drawing.destroy();

  await expect(open(locked, { getPassword: () => null })).rejects.toThrow("The drawing needs a password");
  await noWorkerLeft();
});

test.each([
  ["a damaged file", () => new Blob(["not a drawing"])],
  ["an empty file", () => new Blob([])],
  ["empty bytes", () => new Uint8Array(0)],
])("%s fails and leaves no worker", async (_name, source) => {
  await expect(open(source(), { rendererSrc: RENDERER_WORKER_SCRIPT })).rejects.toHaveProperty(
    "name",
    "InvalidPDFException",
  );
  // The opener rejects without waiting for its clean-up, so workers may still be ending at this
  // point.
  await noWorkerLeft();
});

// Different delays let the abort fall into different steps of the opening.
test.each([0, 1, 30, 150])("an abort after %i ms leaves no worker and no document", async (ms) => {
  const aborter = new AbortController();
  let letOn = () => {};
  // Holds back the making of the document, so the opening can't succeed before the abort, even
  // after 150 ms.
  const held = new Promise<void>((resolve) => {
    letOn = resolve;
  });
  const slowly = documentOpener(async (renderer, options) => {
    await held;
    return new OpenDrawing(renderer, options);
  });
  const opening = slowly(PLAN, { signal: aborter.signal, rendererSrc: RENDERER_WORKER_SCRIPT });
  setTimeout(() => aborter.abort(), ms);
  await expect(opening).rejects.toMatchObject({ name: "AbortError", message: "aborted" });
  // The document is now made after the opening has failed, and giving up must still destroy it.
  letOn();
  await noWorkerLeft();
});

test("a worker made ahead serves one drawing, which owns it then", async () => {
  const library = await loadRenderer();
  useSharedPdfWorker(library);
  useSharedPdfWorker(library);
  expect(workers).toHaveLength(1);
  // The openings run one after the other: the first takes the spare worker, the second finds none
  // and starts its own, which makes two.
  const [first, second] = [await open(PLAN, { spareWorker: true }), await open(PLAN, { spareWorker: true })];
  expect([first.adopted.length, second.adopted.length, workers.length]).toEqual([1, 0, 2]);
});

test("the page's first worker is there before the renderer, and ends with its drawing like any other", async () => {
  // `startFirstWorker()` is evaluated before its argument, so the worker starts before loading of
  // the renderer is asked for.
  await startFirstWorker()(await loadRenderer());
  const drawing = await open(PLAN, { spareWorker: true });
  expect([drawing.adopted.length, workers.length]).toEqual([1, 1]);
  await drawing.destroy();
  drawing.adopted[0].destroy();
  await noWorkerLeft();
});
