import type { Adapter } from "@app/adapter/engine/adapter";
import { joinIdOf } from "@app/adapter/measuring/matchlines/markers";
import { keeperOf } from "@app/drawings/save-state/draftKeeper";
import { installSaveWatch } from "@app/drawings/save-state/saveWatch";
import { redo, undo } from "@app/drawings/undo-timeline/undoing";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved, noteSaved } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { inTurn } from "@app/state/drawing/turns";
import { linkedPageOf } from "@quorvel/annotations/model/markupPages";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { makeLinkMarkup } from "../../markup-and-view/linkMarkup";
import { deletePages, insertBlank, movePages, rotatePages } from "../pageOrder";
import { openForCommands } from "../testCommands";
import * as worker from "../workerClient";

vi.mock("../workerClient", { spy: true });

let adapter: Adapter;
let drawing: Drawing;
let end: () => Promise<void>;

beforeEach(async () => {
  vi.mocked(worker.runPageEditJob).mockClear();
  ({ adapter, drawing, end } = await openForCommands(testDrawing(["", "", "", ""])));
  for (const page of [0, 1, 2, 3]) draw(`on ${page + 1}`, page);
  adapter.setPageScale(2, customScale(1, "mm", 7, "mm"));
});
afterEach(() => end());

function draw(id: string, page: number): void {
  const box = { x1: 0, y1: 0, x2: 90, y2: 90 };
  drawing.store.add([createAnnotation("square", { page, box, rotation: 0 }, { idGenerator: () => id })]);
  adapter.engineHandles()?.markup?.history.flush();
}
const shownBy = () => adapter.engineHandles()?.backend;
const marks = (markups: readonly { readonly id: string; readonly page: number }[]) =>
  markups.map(({ id, page }) => `${id} is on ${page + 1}`).sort();
/** The markups and the sizes of the pages, on the sheet and in the file that a save would write. */
async function state() {
  const rows = appStore.get().markups;
  adapter.publish();
  expect(rows).toEqual(appStore.get().markups);
  const bytes = await adapter.savePlainPdf();
  const sizes = (await loadPdfAsIs(bytes)).getPages().map((page) => {
    const size = [page.getWidth(), page.getHeight()];
    return (page.getRotation().angle % 180 === 0 ? size : size.reverse()).join();
  });
  expect(appStore.get().doc.pages.map(({ width, height }) => `${width},${height}`)).toEqual(sizes);
  const { xfdf } = await readPdfAnnotations(bytes);
  expect(marks(readXfdf(xfdf!).annotations)).toEqual(marks(drawing.store.all()));
  return { marks: marks(drawing.store.all()), sizes, scales: Object.keys(appStore.get().scales) };
}

test.each<[string, () => Promise<boolean>]>([
  ["a deletion", () => deletePages([2])],
  ["a move", () => movePages([2], 5)],
  ["a turn", () => rotatePages([2, 2, 3], 90)],
  ["blank pages", () => insertBlank([1], "before", 2, { width: 300, height: 400 })],
])("%s is shown by the open viewer, and so is its undo", async (name, change) => {
  drawing.store.transaction(() => {
    for (const id of ["on 2", "on 3"]) drawing.store.update(id, { inReplyTo: "on 1", replyType: "group" });
  });
  adapter.engineHandles()?.markup?.history.flush();
  const before = await state();
  const viewed = shownBy();
  expect(await change()).toBe(true);
  const after = await state();
  expect([shownBy() === viewed, after]).not.toEqual([true, before]);
  expect(shownBy()).toBe(viewed);
  await undo();
  expect([shownBy() === viewed, await state()]).toEqual([true, before]);
  await redo();
  expect([shownBy() === viewed, await state()]).toEqual([name !== "blank pages", after]);
  await undo();
  expect(await state()).toEqual(before);
});

test("an undo goes back to the sheet that was in view", async () => {
  adapter.goTo(3);
  await insertBlank([3], "before", 1, { width: 300, height: 400 });
  await undo();
  expect(appStore.get().page).toBe(3);
});

test.each([true, false])("links lead to the same sheets wherever those go (in place: %s)", async (isInPlace) => {
  const canMove = vi.spyOn(adapter, "canMovePagesInPlace");
  if (!isInPlace) canMove.mockReturnValue(false);
  const place = { page: 0, rect: { x1: 0, y1: 0, x2: 9, y2: 9 } };
  drawing.store.add([3, 1].map((page) => makeLinkMarkup(place, { kind: "page", page, at: null })));
  adapter.engineHandles()?.markup?.history.flush();
  const linked = () => drawing.store.all().flatMap((markup) => linkedPageOf(markup) ?? []);
  const inFile = async () => {
    const { xfdf } = await readPdfAnnotations(await adapter.savePlainPdf());
    return readXfdf(xfdf!).annotations.flatMap((markup) => linkedPageOf(markup) ?? []);
  };
  expect([linked(), await inFile()]).toEqual([
    [3, 1],
    [3, 1],
  ]);
  await deletePages([2]);
  expect([linked(), await inFile()]).toEqual([[2], [2]]);
  await undo();
  expect([linked().sort(), (await inFile()).sort()]).toEqual([
    [1, 3],
    [1, 3],
  ]);
  await movePages([4], 1);
  expect([linked().sort(), (await inFile()).sort()]).toEqual([
    [0, 2],
    [0, 2],
  ]);
  canMove.mockRestore();
});

test.each([true, false])(
  "markers of a matchline go and come with either of its sheets (in place: %s)",
  async (isInPlace) => {
    const line = [
      { x: 50, y: 0 },
      { x: 50, y: 90 },
    ] as const;
    const markers = async () => {
      const { xfdf } = await readPdfAnnotations(await adapter.savePlainPdf());
      const pagesOf = (markups: readonly Annotation[]) =>
        markups.flatMap((markup) => (joinIdOf(markup) === null ? [] : [markup.page])).sort();
      expect(pagesOf(readXfdf(xfdf!).annotations)).toEqual(pagesOf(drawing.store.all()));
      return pagesOf(drawing.store.all()).join("");
    };
    adapter.placeMatchlineMarkers({ id: "j", from: 2, to: 4, fromLine: line, toLine: line }, () => "", []);
    const file = await adapter.savePlainPdf();
    await end();
    ({ adapter, drawing, end } = await openForCommands(file));
    await vi.waitFor(() => expect(drawing.store.size).toBe(10));
    const canMove = vi.spyOn(adapter, "canMovePagesInPlace");
    if (!isInPlace) canMove.mockReturnValue(false);
    expect(await markers()).toBe("111333");
    await deletePages([1]);
    expect(await markers()).toBe("000222");
    await deletePages([3]);
    expect(await markers()).toBe("");
    if (isInPlace) await inTurn((turn) => adapter.showDrawing(drawing, turn)); // its pages don't wait any more
    await undo();
    expect(await markers()).toBe("000222");
    await undo();
    expect(await markers()).toBe("111333");
    canMove.mockRestore();
  },
);

/** The next file is made once the answer is called. */
function holdNextFile(): () => void {
  let resolve = () => {};
  const promise = new Promise<void>((done) => {
    resolve = done;
  });
  const run = vi.mocked(worker.runPageEditJob).getMockImplementation() ?? worker.runPageEditJobInPage;
  vi.mocked(worker.runPageEditJob).mockImplementationOnce(async (bytes, job) => {
    await promise;
    return run(bytes, job);
  });
  return resolve;
}

test("the page is there before its file, and what is drawn meanwhile stays", async () => {
  const resolve = holdNextFile();
  const deleting = deletePages([1]);
  await vi.waitFor(() => expect(appStore.get().doc.pages).toHaveLength(3));
  draw("later", 2);
  const saved = adapter.savePlainPdf();
  resolve();
  expect(await deleting).toBe(true);
  const { xfdf } = await readPdfAnnotations(await saved);
  expect(marks(readXfdf(xfdf!).annotations)).toEqual(["later is on 3", "on 2 is on 1", "on 3 is on 2", "on 4 is on 3"]);
  await undo();
  await undo();
  expect((await state()).marks).toEqual(["on 1 is on 1", "on 2 is on 2", "on 3 is on 3", "on 4 is on 4"]);
});

test("when the file can't be made, the pages are as they were, and what was drawn since is there", async () => {
  const before = await state();
  vi.mocked(worker.runPageEditJob).mockImplementationOnce(async () => {
    draw("since", 0);
    throw new Error("the disk is full");
  });
  expect(await deletePages([2])).toBe(false);
  expect(appStore.get().toast?.text).toContain("the disk is full");
  expect(await state()).toEqual({ ...before, marks: [...before.marks, "since is on 1"].sort() });
  expect(appStore.get().history.canUndo).toBe(false);
});

test("when the file can't be made nor the drawing shown again, no markup is left on another page", async () => {
  const before = await state();
  vi.mocked(worker.runPageEditJob).mockRejectedValueOnce(new Error("no memory"));
  const show = vi.spyOn(adapter, "showDrawing").mockRejectedValueOnce(new Error("no memory"));
  expect(await deletePages([2])).toBe(false);
  expect(show).toHaveBeenCalledOnce();
  await inTurn((turn) => adapter.showDrawing(drawing, turn));
  expect(await state()).toEqual(before);
});

test("a drawing with a turned page has something to save, until undo turns it back", async () => {
  installSaveWatch();
  noteSaved(drawing, drawing.changes);
  keeperOf(drawing).saved(null);
  const makeFile = holdNextFile();
  const turning = rotatePages([1], 90);
  await vi.waitFor(() => expect(isUnsaved(drawing)).toBe(true));
  draw("later", 2);
  await undo();
  expect(isUnsaved(drawing)).toBe(true);
  makeFile();
  expect([await turning, isUnsaved(drawing)]).toEqual([true, true]);
  await undo();
  expect(isUnsaved(drawing)).toBe(false);
});
