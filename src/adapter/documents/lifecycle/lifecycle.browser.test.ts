import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { isUnsaved, noteChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { isPartlyShown } from "@app/state/partlyShown";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { type GeoMeasures, subscribeGeoMeasures } from "@quorvel/annotations/pdf/page-measures/currentGeoMeasures";
import type { GeoMeasure } from "@quorvel/measure/geo/regions/geoMeasure";
import { countingSource } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Adapter } from "../../engine/adapter";
import { makeAdapter } from "../../engine/makeAdapter";
import { startEngine } from "../../engine/startUp";
import { keepGeoMeasures } from "./geoMeasures";

vi.mock("@app/state/newDrawing", async (importOriginal) => {
  return { ...(await importOriginal<object>()), MOST_BEHIND_MS: 15_000 }; // a busy machine draws slowly
});

let adapter: Adapter;
let host: HTMLElement;
let plan: Uint8Array;
beforeEach(async () => {
  plan ??= new Uint8Array(await (await fetch("/samples/sample-plan.pdf")).arrayBuffer());
  host = document.createElement("div");
  host.style.cssText = "width:800px;height:600px;position:relative";
  document.body.append(host);
  const importPdfMarkups = vi.fn(async () => {
    adapter.needDoc().drawing.ownMarkups = "read";
    return 0;
  });
  adapter = Object.assign(makeAdapter(), { importPdfMarkups });
  await startEngine(adapter);
  adapter.mount(host);
});
afterEach(async () => {
  await inTurn((turn) => adapter.close(turn));
  host.remove();
});

const open = (name = "plan.pdf", bytes = plan) => inTurn((turn) => adapter.open(bytes, name, turn));
const show = (drawing: Drawing) => inTurn((turn) => adapter.showDrawing(drawing, turn));

test("a drawing comes back as it was left, with the same store", async () => {
  const drawing = await open();
  expect(appStore.get().doc).toMatchObject({ phase: "ready", name: "plan.pdf" });
  expect(drawing.pageIds).toHaveLength(appStore.get().doc.pages.length);
  await vi.waitFor(() => expect(drawing.ownMarkups).toBe("read"));

  const { store } = drawing;
  store.add([createAnnotation("square", { page: 0, box: { x1: 0, y1: 0, x2: 90, y2: 90 }, rotation: 0 })]);
  noteChange(drawing);
  const markups = store.all();
  const { viewer } = adapter.state;
  viewer?.setZoom(1.5);
  viewer?.goToPage(1);
  adapter.rotate(90);

  const other = await open("other.pdf");
  expect([viewer?.rotation, appStore.get().viewTurn]).toEqual([0, 0]);
  expect(frontDrawing()).toBe(other);
  expect(adapter.state.doc?.drawing).toBe(other);
  expect(appStore.get().dirty).toBe(false);
  await show(drawing);
  expect(frontDrawing()).toBe(drawing);
  expect(drawing.store).toBe(store);
  expect(store.all()).toBe(markups);
  expect(isUnsaved(drawing)).toBe(true);
  expect([viewer?.currentPage, viewer?.zoom, appStore.get().page]).toEqual([1, 1.5, 2]);
  expect([viewer?.rotation, appStore.get().viewTurn]).toEqual([90, 90]);
  expect(adapter.importPdfMarkups).toHaveBeenCalledTimes(1);
  await vi.waitFor(() => expect(viewer?.bitmapOf(1)?.main).toBeTruthy());
});

test("a drawing that is opened behind another takes nothing off the screen, and is whole once it is shown", async () => {
  const openBehind = (name: string) => inTurn((turn) => adapter.open(plan, name, turn, { isBehind: true }));
  const first = await openBehind("first.pdf");
  expect(frontDrawing()).toBe(first);
  const { doc } = adapter.state;
  const behind = await openBehind("behind.pdf");
  expect([frontDrawing(), adapter.state.doc, appStore.get().doc.name]).toEqual([first, doc, "first.pdf"]);
  expect(behind.pageIds).toHaveLength(first.pageIds.length);
  await show(behind);
  expect(appStore.get().doc).toMatchObject({ phase: "ready", name: "behind.pdf" });
  await vi.waitFor(() => expect(behind.ownMarkups).toBe("read"));
});

test("of quick changes between drawings only the last one counts", { timeout: 90_000 }, async () => {
  const drawings = [await open("a.pdf"), await open("b.pdf"), await open("c.pdf")];
  const { viewer } = adapter.state;
  for (const [index, drawing] of drawings.entries()) {
    await show(drawing);
    viewer?.setZoom(1 + index);
  }
  const destroyed = vi.spyOn(PdfDocument.prototype, "destroy");
  const showings: Promise<unknown>[] = [];
  let giveUp = new AbortController();
  for (const [press, wait] of [0, 30, 1, 120, 5, 250, 60, 0].entries()) {
    giveUp.abort();
    giveUp = new AbortController();
    const options = { signal: giveUp.signal };
    const showing = inTurn((turn) => adapter.showDrawing(drawings[press % 3], turn, options));
    showings.push(showing.catch(() => {}));
    await new Promise((resolve) => setTimeout(resolve, wait));
  }
  await Promise.all(showings);
  expect(frontDrawing()).toBe(drawings[1]);
  expect(appStore.get().doc).toMatchObject({ phase: "ready", name: "b.pdf" });
  expect(viewer?.document).toBe(adapter.state.doc?.backend);
  expect(destroyed.mock.contexts).not.toContain(viewer?.document);
  for (const [index, drawing] of drawings.entries()) {
    await show(drawing);
    expect(viewer?.zoom).toBe(1 + index);
  }
  destroyed.mockRestore();
});

test("an opening whose turn has ended touches nothing any more", async () => {
  const drawing = await open();
  let late: Promise<unknown> = Promise.resolve();
  await inTurn((turn) => {
    late = adapter.open(plan, "late.pdf", turn);
  });
  await Promise.allSettled([show(drawing), late]);
  await expect(late).rejects.toThrow("Something else was opened meanwhile.");
  expect(frontDrawing()).toBe(drawing);
  expect(adapter.state.viewer?.document).toBe(adapter.state.doc?.backend);
});

test("places on earth go with their drawing, and with its pages", async () => {
  let told: GeoMeasures = new Map();
  const stop = subscribeGeoMeasures((measures) => {
    told = measures;
  });
  const drawing = await open();
  const place = { name: "site" } as GeoMeasure;
  keepGeoMeasures(adapter.needDoc().drawing, new Map([[1, [place]]]));
  const left = adapter.needDoc();
  await open("other.pdf", plan.slice());
  expect(told.size).toBe(0);
  keepGeoMeasures(left.drawing, new Map([[1, [place]]])); // read late
  expect(told.size).toBe(0);
  await show(drawing);
  expect([...told]).toEqual([[1, [place]]]);
  drawing.pageIds = drawing.pageIds.toReversed();
  noteChange(drawing);
  expect([...told]).toEqual([[drawing.pageIds.length - 2, [place]]]);

  // A sheet that takes a page's place has its name, and after an undo the former one is there again.
  const { bytes, pageIds } = drawing;
  await open("other.pdf", plan.slice());
  Object.assign(drawing, { bytes: plan.slice() });
  await show(drawing);
  keepGeoMeasures(drawing, new Map());
  await open("other.pdf", plan.slice());
  Object.assign(drawing, { bytes, pageIds });
  await show(drawing);
  expect([...told]).toEqual([[pageIds.length - 2, [place]]]);
  stop();
});

test("a file that can't be opened takes the drawing in front off no screen", async () => {
  const drawing = await open();
  const backend = adapter.engineHandles()?.backend;
  await expect(open("torn.pdf", new TextEncoder().encode("%PDF-1.7 torn"))).rejects.toThrow("torn.pdf could not be");
  expect(frontDrawing()).toBe(drawing);
  expect(adapter.engineHandles()?.backend).toBe(backend);

  adapter.unmount();
  await expect(show(drawing)).rejects.toThrow("the drawing area is not on screen yet");
  expect(appStore.get().doc.phase).toBe("error");
});

test("a drawing whose page can't be drawn is known to be shown in part", async () => {
  const render = vi.spyOn(PdfDocument.prototype, "render").mockRejectedValue(new Error("broken"));
  await open();
  await vi.waitFor(() => expect(isPartlyShown(adapter.needDoc().backend)).toBe(true));
  render.mockRestore();
  await open("other.pdf");
  expect(isPartlyShown(adapter.needDoc().backend)).toBe(false);
});

test("a page that can't be read isn't taken for an empty one", async () => {
  const torn = (places: readonly number[]) =>
    testDrawing(
      places.map(() => ""),
      {
        more(file) {
          for (const place of places) file.stream(5 + 2 * place, "/Filter /FlateDecode", "no such data");
        },
      },
    );
  await open("torn.pdf", torn([0]));
  const told = () => appStore.get().toast?.text;
  await vi.waitFor(() => expect(told()).toBe("Page 1 of torn.pdf is damaged: parts of it can't be shown."));
  expect(isPartlyShown(adapter.needDoc().backend)).toBe(true);

  // Those that come while another message is there are told together.
  showToast("Busy", "info", { label: "Cancel", run() {}, lasts: true });
  await open("worse.pdf", torn([0, 1, 2]));
  const { viewer } = adapter.state;
  const isDamaged = vi.spyOn(adapter.needDoc().backend, "isDamaged");
  for (const page of [0, 1, 2]) viewer!.events.emit("page-shown", { page });
  await vi.waitFor(() => expect(new Set(isDamaged.mock.calls.flat()).size).toBe(3));
  await Promise.all(isDamaged.mock.results.map(({ value }) => value));
  await new Promise((done) => setTimeout(done));
  appStore.set({ toast: null });
  expect(told()).toBe("Pages 1-3 of worse.pdf are damaged: parts of them can't be shown.");
});

test("a preview becomes the drawing without leaving the screen", async () => {
  const file = new File([plan as Uint8Array<ArrayBuffer>], "plan.pdf");
  const preview = await inTurn((turn) => adapter.openFilePreview(file, "plan.pdf", turn));
  const previewed = adapter.state.preview?.backend;
  const drawing = await inTurn(async (turn) =>
    adapter.open(await preview.bytes(), "plan.pdf", turn, { adoptPreview: true }),
  );
  expect(adapter.state.doc?.backend).toBe(previewed);
  expect(drawing.disk?.bytes).toEqual(plan);
  await expect(preview.bytes()).rejects.toThrow("the preview was closed");

  const given = new AbortController();
  given.abort();
  const late = inTurn((turn) => adapter.open(plan, "late.pdf", turn, { signal: given.signal }));
  await expect(late).rejects.toThrow();
  expect(frontDrawing()).toBe(drawing);
});

test("one drawing stays on the screen until the next one is drawn, so that no frame shows an empty window", async () => {
  await open();
  expect(adapter.engineHandles()?.backend.labels?.[0]).toBe("A-101"); // the page bar tells it from the first frame on
  await vi.waitFor(() => expect(adapter.state.viewer?.bitmapOf(0)?.main).toBeTruthy());
  const frames = new Set<string>();
  let isOver = false;
  const look = () => {
    const { phase, name } = appStore.get().doc;
    const main = adapter.state.viewer?.bitmapOf(0)?.main;
    frames.add(`${phase} ${name} ${main ? "drawn" : "empty"}`);
    if (!isOver) requestAnimationFrame(() => setTimeout(look)); // after the frame was painted
  };
  look();
  await open("next.pdf", testDrawing(["1 0 0 rg 10 10 50 50 re f"]));
  await new Promise((done) => setTimeout(done, 100));
  isOver = true;
  expect([...frames]).toEqual(["ready plan.pdf drawn", "ready next.pdf drawn"]);
});

/** 150 MB: pages that lie far apart, and then blank lines. */
function bigDrawing(): Blob {
  const pages = testDrawing(Array.from({ length: 60 }, () => `0 0 50 50 re f ${"%".repeat(200_000)}`));
  const blankLines = new Uint8Array(1 << 20).fill(10);
  return new Blob([pages as Uint8Array<ArrayBuffer>, ...Array<BlobPart>(138).fill(blankLines), endOf(pages)]);
}

function endOf(pages: Uint8Array): Uint8Array<ArrayBuffer> {
  const text = new TextDecoder("latin1").decode(pages.subarray(-64));
  return new TextEncoder().encode(text.slice(text.indexOf("startxref")));
}

const openBig = (file: BlobLike) =>
  inTurn(async (turn) => {
    await adapter.openFilePreview(file, "big.pdf", turn);
    return adapter.openLazyFile(file, "big.pdf", turn);
  });

test("a big drawing is worked on without being read", async () => {
  const counting = countingSource(bigDrawing());
  const drawing = await openBig(counting.src);
  expect(frontDrawing()).toBe(drawing);
  expect([drawing?.bytes, adapter.documentFile(), drawing?.pageIds.length]).toEqual([null, counting.src, 60]);
  await inTurn((turn) => adapter.leaveDrawing(turn));
  if (drawing) await show(drawing);
  expect(frontDrawing()).toBe(drawing);
  expect(counting.read).toBeLessThan(4_000_000);
});

test("a big drawing opens behind the one that the person works on", async () => {
  const front = await openBig(bigDrawing());
  const file = bigDrawing();
  const behind = await inTurn((turn) => adapter.openLazyFile(file, "other.pdf", turn, { isBehind: true }));
  expect([frontDrawing(), behind?.bytes, behind?.pageIds.length]).toEqual([front, null, 60]);
  if (behind) await show(behind);
  expect(frontDrawing()).toBe(behind);
});

test("a file that is taken away while it opens is told of", async () => {
  const whole = bigDrawing();
  let reads = 0;
  const slice = (start: number, end: number) => {
    reads++;
    if (reads < 4) return whole.slice(start, end);
    return { size: end - start, arrayBuffer: () => Promise.reject(new Error("gone")) };
  };
  await expect(openBig({ size: whole.size, slice })).rejects.toThrow("big.pdf can't be read any more.");
  expect(adapter.state.preview).toBeNull();
});
