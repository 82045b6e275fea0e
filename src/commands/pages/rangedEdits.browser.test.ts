/*
 * Runs page and bookmark edits on a drawing that has a file but no bytes in memory, and checks
 * both what is shown and what a save would append. Before each test the plan is opened, switched
 * to reading from a blob, and given a scale and a square. `state()` joins the original bytes with
 * the pending update, reads the result back and sums it up in one string. The tests compare these
 * strings after edits, undo and redo.
 */
import type { Adapter } from "@app/adapter/engine/adapter";
import { redo, undo } from "@app/drawings/undo-timeline/undoing";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { inTurn } from "@app/state/drawing/turns";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { joinBytes } from "@quorvel/core/bytes";
import { makeOutlineItem } from "@quorvel/editing/pages/navigation/outlines/outlineItem";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { bytesAsBlob, readByteRange } from "@quorvel/pdf/files/byte-ranges/blobs";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { saveOutline } from "./bookmarks/bookmarks";
import { outlineStore, readOutlineNow } from "./bookmarks/outlineStore";
import { cropPages, setLabels } from "./cropLabelsSelection";
import { insertFromFile, replacePages } from "./insert-replace-extract/inserting";
import { readSource } from "./insert-replace-extract/readSources";
import { deletePages, insertBlank, movePages, rotatePages } from "./pageOrder";
import { openForCommands } from "./testCommands";

/** Three sheets, each with a note that has no name. */
const PLAN = planWithNotes();

/**
 * Pages are objects 3 to 5 and their notes 13 to 15. The third page also has a file attachment,
 * object 16, which does not show up in the mark lists that the tests compare.
 */
function planWithNotes(): Uint8Array {
  const file = new TestFile();
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, "<< /Type /Pages /Kids [3 0 R 4 0 R 5 0 R] /Count 3 /MediaBox [0 0 200 100] >>");
  for (const page of [3, 4, 5]) {
    const pinned = page === 5 ? "16 0 R" : "";
    file.object(page, `<< /Type /Page /Parent 2 0 R /Contents 6 0 R /Annots [${page + 10} 0 R ${pinned}] >>`);
    file.object(page + 10, "<< /Type /Annot /Subtype /Text /Contents (Check) /Rect [9 9 29 29] >>");
  }
  file.object(16, "<< /Type /Annot /Subtype /FileAttachment /Rect [10 20 30 40] >>");
  // All three pages share this stream. The percent signs are one long PDF comment: they draw
  // nothing but make the content over 400,000 bytes, so that a test can tell from the size whether
  // it was copied.
  file.stream(6, "", `10 10 50 50 re f ${"%".repeat(400_000)}`);
  return file.table([...file.offsets.keys()], "/Size 17 /Root 1 0 R").bytes();
}

let adapter: Adapter;
let drawing: Drawing;
let end: () => Promise<void>;

/** A big drawing is read by ranges; this one is only taken for one. */
beforeEach(async () => {
  ({ adapter, drawing, end } = await openForCommands(PLAN));
  Object.assign(drawing, { bytes: null, disk: null, file: bytesAsBlob(PLAN), seen: { size: PLAN.length, digest: "" } });
  // The drawing was opened from bytes, so it has to be shown again after the swap above for the
  // engine to take up the blob.
  await inTurn((turn) => adapter.showDrawing(drawing, turn));
  // Scales count pages from 1 and markups from 0: this scale is on the second sheet, the square
  // below on the third. Being on different sheets, they show separately where each page goes.
  adapter.setPageScale(2, customScale(1, "mm", 7, "mm"));
  const place = { page: 2, box: { x1: 0, y1: 0, x2: 90, y2: 90 }, rotation: 0 } as const;
  drawing.store.add([createAnnotation("square", place, { idGenerator: () => "mine" })]);
  adapter.engineHandles()?.markup?.history.flush();
});
afterEach(() => end());

/**
 * A square with page 2 gives "square3". Sorting makes the result independent of the order in which
 * the marks were stored.
 */
const marks = (markups: readonly { readonly type: string; readonly page: number }[]) =>
  markups
    .map(({ type, page }) => `${type}${page + 1}`)
    .sort()
    .join(" ");
/** The drawing as it is shown, after a look at what a save would put behind its file. */
async function state(): Promise<string> {
  const { baseSize, update } = (await adapter.savePdfAppend())!;
  // However many edits came before, the update is still counted from the end of the original file,
  // which is why it can be joined to PLAN here.
  expect(baseSize).toBe(PLAN.length);
  const saved = joinBytes([PLAN, update]);
  const { xfdf } = await readPdfAnnotations(saved);
  expect(marks(readXfdf(xfdf!).annotations)).toBe(marks(drawing.store.all()));
  const pages = (await loadPdfAsIs(saved)).getPages();
  expect(pages).toHaveLength(appStore.get().doc.pages.length);
  const turns = pages.map((page) => page.getRotation().angle).join(",");
  // The inner array of scale keys turns into text with commas, so the last part lists the page
  // numbers that have a scale.
  return [marks(drawing.store.all()), turns, Object.keys(appStore.get().scales)].join(" / ");
}

test("pages of a big drawing are changed behind its file, which stays on the disk", async () => {
  const before = await state();
  expect(before).toBe("square3 text1 text2 text3 / 0,0,0 / 2");
  // Each expected state builds on the one before. Deleting page 1 moves the square from 3 to 2 and
  // the scale from 2 to 1; moving page 1 to the end then puts the square on 1 and the scale on 2.
  const edits: readonly (readonly [() => Promise<boolean>, string])[] = [
    [() => deletePages([1]), "square2 text1 text2 / 0,0 / 1"],
    [() => movePages([1], 3), "square1 text1 text2 / 0,0 / 2"],
    [() => rotatePages([1], 90), "square1 text1 text2 / 90,0 / 2"],
    [() => insertBlank([1], "before", 1, { width: 300, height: 400 }), "square2 text2 text3 / 0,90,0 / 3"],
    [() => setLabels([{ start: 0, style: "none", prefix: "X", first: 1 }]), "square2 text2 text3 / 0,90,0 / 3"],
    [() => cropPages([2], { kind: "box", box: { x1: 0, y1: 0, x2: 50, y2: 60 } }), "square2 text2 text3 / 0,90,0 / 3"],
  ];
  for (const [edit, after] of edits) expect([await edit(), await state()]).toEqual([true, after]);
  await vi.waitFor(() => expect(pagePanelStore.get().facts?.labels).toEqual(["X", "X", "X"]));
  // The crop is 50 by 60 in the page's own space; the page is turned by 90 degrees, so it shows as
  // 60 by 50.
  expect(appStore.get().doc.pages[1]).toMatchObject({ width: 60, height: 50 });
  expect(drawing.bytes).toBeNull();

  // The last state is the current one, so it is skipped: the first undo must give the state after
  // the fifth edit. The sixth undo, below, leads back to the start.
  for (const [, after] of edits.toReversed().slice(1)) expect([await undo(), await state()]).toEqual([true, after]);
  expect([await undo(), await state()]).toEqual([true, before]);
  await redo();
  expect(await state()).toBe(edits[0][1]);
});

test("pages of another file join a big drawing with their marks and scales", async () => {
  const source = await readSource(new File([PLAN as BlobPart], "other.pdf"));
  expect(await insertFromFile(source, [3, 1], 2)).toBe(true);
  await adapter.settleBackgroundWork();
  // Two pages go in before page 2, so the square moves from 3 to 5 and the scale from 2 to 4. The
  // inserted pages bring their own notes.
  expect(await state()).toBe("square5 text1 text2 text3 text4 text5 / 0,0,0,0,0 / 4");
  // What lies past the old end of the file is what the insertion added. It must hold the long
  // content stream, too.
  const added = await readByteRange(drawing.file!, PLAN.length, drawing.file!.size);
  expect(added.length).toBeGreaterThan(400_000);
  await undo();
  expect(await state()).toBe("square3 text1 text2 text3 / 0,0,0 / 2");
});

test("what is on a page of a big drawing stays where it shows on a revision that is turned", async () => {
  const turned = new TestFile();
  turned.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  // With its turn this page shows as 200 by 100, like the sheet it replaces, although its own
  // space is 100 by 200.
  turned.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 100 200] /Rotate 90 >>");
  turned.object(3, "<< /Type /Page /Parent 2 0 R >>");
  const revision = new File([turned.table([1, 2, 3], "/Size 4 /Root 1 0 R").bytes() as BlobPart], "revision.pdf");
  expect(await replacePages([3], await readSource(revision), [1], true)).toBe(true);
  await adapter.settleBackgroundWork();
  // A point (x, y) of the old sheet lands at (100 - y, x) in the turned page. The square's lower
  // edge at y = 0 therefore becomes x2 = 100, and the line adds 0.5.
  expect(drawing.store.get("mine")!.rect).toMatchObject({ x2: 100.5 }); // with its line
  const page = await adapter.engineHandles()!.backend.readPage(2);
  const pins = (await page!.getAnnotations({ intent: "display" })).filter(
    ({ subtype }) => subtype === "FileAttachment",
  );
  // By the same rule the rectangle 10, 20, 30, 40 gives x from 100 - 40 = 60 to 100 - 20 = 80, and
  // y from 10 to 30.
  expect(pins.map(({ rect }) => [...rect])).toEqual([[60, 10, 80, 30]]);
});

test("bookmarks of a big drawing are read and changed without the rest of it", async () => {
  // The spy lets calls through and records them; an empty list below shows that the whole file was
  // not asked for.
  const whole = vi.spyOn(adapter, "readDocumentBytes");
  const titles = () => outlineStore.get().items?.map(({ title, dest }) => `${title} ${dest?.page}`);
  const bookmark = (title: string, page: number) =>
    makeOutlineItem(title, { page, left: null, top: null, zoom: null, fit: "Fit" });
  await readOutlineNow(true);
  expect(await saveOutline([bookmark("Plan", 1)], "Add bookmark")).toBe(true);
  // Saving takes the complete list, so the existing items are passed along with the new one.
  expect(await saveOutline([...outlineStore.get().items!, bookmark("Roof", 2)], "Add bookmark")).toBe(true);
  expect([titles(), drawing.bytes, whole.mock.calls]).toEqual([["Plan 1", "Roof 2"], null, []]);
  // No string is compared here: the checks inside make sure that the file with the bookmark
  // updates behind it can still be read.
  await state();
  await undo();
  await readOutlineNow(true);
  expect(titles()).toEqual(["Plan 1"]);
});
