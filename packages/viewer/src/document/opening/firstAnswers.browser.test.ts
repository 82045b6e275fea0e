/*
 * Opens the same bytes twice, plainly and with answers computed ahead, and expects equal pixels
 * from both. The plain opening is the baseline and must ask a worker for one operator list; the
 * second shows how many requests the prepared answers spare. A subclass of `Worker` records each
 * message in `asked`, which `firstPicture` empties before it opens a drawing. Opened documents
 * gather in `opened` and are ended after each test.
 */
import { WorkerMessageHandler } from "pdfjs-dist/build/pdf.worker.min.mjs";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import type { WorkerMessage } from "../renderer/answers-ahead/answers";
import { askAhead } from "../renderer/answers-ahead/askAhead";
import { packAnswers } from "../renderer/answers-ahead/packing";
import { takePaths } from "../renderer/answers-ahead/pathTexts";
import { renderProgress } from "../renderer/innerState";
import { loadRenderer } from "../renderer/loadRenderer";
import { ANNOTATION_MODE, type RendererDocument } from "../renderer/rendererLibrary";
import { testDrawing } from "../testDrawings";
import { documentOpener } from "./openDrawing";
import type { OpenDrawingOptions } from "./openingOptions";
import { startFirstWorker } from "./spareWorker";

/** What the page sends the workers that parse files. */
const asked: WorkerMessage[] = [];
const opened: RendererDocument[] = [];

/**
 * The least that the opener needs from a document; the tests work with the renderer's own document
 * inside it.
 */
const open = documentOpener(async (document) => {
  opened.push(document);
  return {
    document,
    adoptWorker() {},
    useRendererRecycling() {},
    drawingListPages: () => [],
    listTransferStats: () => null,
    destroy: () => document.loadingTask.destroy(),
  };
});

beforeAll(() => {
  // With its parsing side in the page, the renderer would start no workers.
  Reflect.deleteProperty(globalThis, "pdfjsWorker");
  // Must be in place before the first drawing opens, since workers made earlier would go
  // unrecorded. Messages still reach the real worker.
  vi.stubGlobal(
    "Worker",
    class extends Worker {
      override postMessage(message: unknown, transfers?: Transferable[] | StructuredSerializeOptions) {
        // Transferring detaches the buffers in a message, but its `action`, which is counted
        // later, stays readable.
        asked.push(message as WorkerMessage);
        super.postMessage(message, transfers as Transferable[]);
      }
    },
  );
});

afterEach(async () => {
  await Promise.all(opened.splice(0).map((document) => document.loadingTask.destroy()));
});

/** The first page, drawn as the page's first picture is, and which lists a worker was asked for. */
async function firstPicture(bytes: Uint8Array, options: OpenDrawingOptions) {
  // Otherwise the requests of the plain opening would be counted for the second one, too.
  asked.length = 0;
  const { document } = await open(bytes, options);
  const page = await document.getPage(1);
  const viewport = page.getViewport({ scale: 0.4 });
  // A canvas needs whole pixels. A page of 200 by 100 units gives 80 by 40 at this scale;
  // fractions are rounded up so that no edge is cut.
  const canvas = new OffscreenCanvas(Math.ceil(viewport.width), Math.ceil(viewport.height));
  const canvasContext = canvas.getContext("2d")!;
  const task = page.render({ canvasContext, viewport, annotationMode: ANNOTATION_MODE.none });
  takePaths(page, task);
  await task.promise;
  // Read after the drawing is done, from the renderer's inner state. A list without a path cache
  // counts as having no long paths.
  const { pathCache } = renderProgress(task)!.operatorList as { readonly pathCache?: ReadonlyMap<number, unknown> };
  const lists = asked.filter(({ action }) => action === "GetOperatorList").length;
  const { data } = canvasContext.getImageData(0, 0, canvas.width, canvas.height);
  // Compares all pixels by 32 bytes, which keeps a failure message short.
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", data));
  return { digest, lists, longPaths: pathCache?.size ?? 0, document };
}

async function samplePlan(): Promise<Uint8Array> {
  const reply = await fetch("/samples/sample-plan.pdf");
  return new Uint8Array(await reply.arrayBuffer());
}

/** Numbers of every kind: below zero, with many decimals, and large. */
const LONG_PATH = `-3.5 1.23456 m ${"1.2345678 -2.5 3 4.25 70.125 60.0001 c 12345678 50 l ".repeat(9)} S`;
/** What the browser reads no path from: no first place, and a number that is too large. */
const ODD_PATHS = `${"20 30 l 70 90 l ".repeat(9)} S 5 5 m 1${"0".repeat(39)} 9 l ${"80 20 l 9 60 l ".repeat(9)} S`;
/**
 * Two by two samples of 8-bit gray take four bytes: 00, FF, 55 and 80. The matrix spreads them
 * over 90 by 90 units from (5, 5).
 */
const PICTURE = "q 90 0 0 90 5 5 cm BI /W 2 /H 2 /BPC 8 /CS /G /F /AHx ID 00FF5580> EI Q";

// The last two columns are the operator lists still asked of a worker and whether long paths are
// expected in the cache.
test.each([
  ["a sheet with fonts of its own, which no worker is asked for", samplePlan, 0, true],
  ["one with a picture", async () => testDrawing([`${PICTURE} ${LONG_PATH} ${ODD_PATHS}`, "0 0 9 9 re f"]), 0, true],
  ["one with a font of the system", async () => testDrawing(["BT /F1 40 Tf 20 30 Td (Plan) Tj ET", "f"]), 1, false],
])("answers given ahead show the same picture of %s", async (_name, drawing, lists, hasLongPaths) => {
  const bytes = await drawing();
  const plain = await firstPicture(bytes, {});
  expect(plain.lists).toBe(1);

  // Works on a copy, because `bytes` is opened once more below.
  const firstAnswers = packAnswers(await askAhead(bytes.slice(), WorkerMessageHandler));
  // The worker has to be ready to take before `open` runs: the opener gives answers ahead only
  // through the port of a spare worker.
  void startFirstWorker()(await loadRenderer());
  const answered = await firstPicture(bytes, { spareWorker: true, firstAnswers });
  expect(answered.digest).toEqual(plain.digest);
  expect([answered.lists, answered.longPaths > 0]).toEqual([lists, hasLongPaths]);

  // The worker has the file, too.
  const [text, plainText] = await Promise.all(
    [answered, plain].map(async ({ document }) => (await document.getPage(2)).getTextContent()),
  );
  // Items of marked content carry no `str`; they count as empty text, so both lists keep their
  // positions.
  expect(text.items.map((item) => ("str" in item ? item.str : ""))).toEqual(
    plainText.items.map((item) => ("str" in item ? item.str : "")),
  );
});
