/*
 * Runs the attachment commands on PDFs made in memory, with a fake adapter in place of the engine,
 * and looks at the outcome in the carried files store, the panel store and the toast. The store is
 * filled some time after a drawing comes to the front or its bytes change, so its contents are
 * awaited with `vi.waitFor`. Before each test the undo timeline and the following of files are
 * started, and both are stopped after it.
 */
import { installTimeline } from "@app/drawings/undo-timeline/timeline";
import { undo } from "@app/drawings/undo-timeline/undoing";
import { appStore } from "@app/state/app-store/appStore";
import { type Drawing, makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { createPortfolio } from "@quorvel/editing/pages/files/portfolio";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
// Without workers the page reads the files itself. Loaded ahead, or the first test would wait for it.
import "@quorvel/editing/pages/workers/page-edits/handlePageEdits";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  addAttachments,
  carriedFilesStore,
  downloadAttachment,
  followCarriedFiles,
  removeAttachment,
  renamePortfolioItem,
  reorderPortfolioFiles,
  startPin,
} from "./attachments";

/**
 * Mock factories are moved above the imports, so the function they share has to be hoisted as
 * well.
 */
const downloadBlob = vi.hoisted(() => vi.fn(() => true));
vi.mock("@app/drawings/exporting/downloads", () => ({ downloadBlob }));
vi.mock("../tool-choice/chooseTool", () => ({ chooseTool: () => {} }));

const offs: (() => void)[] = [];
/**
 * Undefined until a reading has finished, which keeps "not read yet" apart from an empty list.
 */
const names = () => carriedFilesStore.get().items?.attachments.embedded.map(({ name }) => name);
const file = (name: string, size = 3) => new File([new Uint8Array(size)], name, { type: "text/plain" });

async function show(bytes: Uint8Array): Promise<Drawing> {
  const drawing = makeDrawing({ name: "plan.pdf", bytes, pageIds: newPageIds(1) });
  await inTurn(async (turn) => {
    setFrontDrawing(null, turn);
    setFrontDrawing(drawing, turn);
  });
  return drawing;
}

beforeEach(() => {
  const adapter = fakeAdapter();
  setCurrentAdapter(adapter);
  offs.push(installTimeline(), followCarriedFiles());
});
afterEach(() => {
  // Taking the functions out while calling them keeps the next test from stopping them a second
  // time.
  for (const off of offs.splice(0)) off();
  pagePanelStore.reset();
});

test("files are attached, given out again while another command runs, and removed", async () => {
  const drawing = await show(testPdf({ 3: testPage() }));
  await vi.waitFor(() => expect(names()).toEqual([]));
  // The second file is one byte over the limit of 26,214,400. It is left out, and the command
  // still succeeds with the first.
  expect(await addAttachments([file("notes.txt"), file("film.mov", 26_214_401)])).toBe(true);
  expect(appStore.get().toast?.text).toBe("Attached 1 file. film.mov was left out: over 25.0 MB.");
  await vi.waitFor(() => expect(names()).toEqual(["notes.txt"]));

  // Stands for another running command: the download goes through all the same, while the removal
  // is refused.
  pagePanelStore.set({ busy: "Something else" });
  expect(await downloadAttachment("notes.txt", "notes.txt", null)).toBe(true);
  // The type was given as null, so the general one is used.
  expect(downloadBlob).toHaveBeenLastCalledWith(new Uint8Array(3), "notes.txt", "application/octet-stream", drawing);
  expect(await removeAttachment("notes.txt")).toBe(false);
  pagePanelStore.set({ busy: null });

  expect(await removeAttachment("notes.txt")).toBe(true);
  await vi.waitFor(() => expect(names()).toEqual([]));
  await undo();
  await vi.waitFor(() => expect(names()).toEqual(["notes.txt"]));
  expect(await downloadAttachment("other", "other", null)).toBe(false);
  expect(appStore.get().toast?.text).toContain("That attachment is not in the document any more.");
});

test("the files of a portfolio change their order and names", async () => {
  const { bytes, keys } = await createPortfolio(["a.txt", "b.txt"].map((name) => ({ name, data: new Uint8Array(1) })));
  await show(bytes);
  expect(await reorderPortfolioFiles(keys.toReversed())).toBe(true);
  // The key still finds "a.txt" after the reordering, now in second place.
  expect(await renamePortfolioItem(keys[0], "last.txt")).toBe(true);
  const order = () => carriedFilesStore.get().items?.portfolio?.map(({ name }) => name);
  await vi.waitFor(() => expect(order()).toEqual(["b.txt", "last.txt"]));
});

test("files wait for their place on a page", async () => {
  expect(await startPin([file("huge.bin", 26_214_401)])).toBe(false);
  // No full stop at the end: with no file kept, the note is the error itself and does not pass
  // through `notesOn`.
  expect([appStore.get().toast?.text, pagePanelStore.get().box]).toEqual(["huge.bin was left out: over 25.0 MB", null]);
  expect(await startPin([file("photo.jpg")])).toBe(true);
  // The box only holds the files; nothing has been written into the drawing at this point.
  expect(pagePanelStore.get().box).toMatchObject({ purpose: "pin", pin: { names: ["photo.jpg"] } });
});
