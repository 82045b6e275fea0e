/*
 * Browser tests that run the page commands (insert, replace, extract, delete, move, turn, crop,
 * label, index, import as layer) against a real drawing and its PDF engine. Small PDFs written
 * object by object serve as drawings and as source files. A fresh three-page drawing is opened
 * before each test, and the shared adapter, drawing and end variables point at it until a test
 * closes it and opens another. Most checks go through marks(), which lists the markups by page and
 * also demands that a saved file holds the same ones. Undo and redo run between the steps, so the
 * order of the calls within a test matters.
 */
import type { Adapter } from "@app/adapter/engine/adapter";
import { toEngineScale } from "@app/adapter/engine/engineScale";
import { notePickedFile } from "@app/drawings/tabs/pickedFile";
import { redo, undo } from "@app/drawings/undo-timeline/undoing";
import { EMPTY_COLUMN_STORE } from "@app/model/custom-columns/columnCleaning";
import type { CustomColumn } from "@app/model/custom-columns/columnTypes";
import { appStore } from "@app/state/app-store/appStore";
import type { DialogQuestion } from "@app/state/dialogQuestion";
import type { Drawing } from "@app/state/drawing/drawing";
import { inTurn } from "@app/state/drawing/turns";
import { hiddenMarkupHooks } from "@app/state/engine-access/hooks/commandHooks";
import { answerPassword, pendingPassword } from "@app/state/engine-access/passwordPrompt";
import { columnDefsOfDrawing, setColumnDefs } from "@app/state/panel-stores/columnDefs";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { columnValuesKey } from "@quorvel/annotations/model/dataKeys";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { moveRect, rectCentre, rectFromCoords } from "@quorvel/core/geometry/rect";
import { readDocumentFacts } from "@quorvel/editing/pages/files/document-facts/documentFacts";
import { LayerStates } from "@quorvel/editing/pages/hidden-information/layerStates";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { DEFAULT_PERMISSIONS } from "@quorvel/pdf/security/password-protection/permissions";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { encryptInWorker } from "../document-tools/encryption";
import { setPdfLayerVisibility } from "../markup-and-view/layers";
import { cropPages, insertSheetIndex, setLabels } from "./cropLabelsSelection";
import { importAsLayer } from "./drawingLayers";
import { extractPages } from "./insert-replace-extract/extracting";
import { clipboardImage, insertFiles, insertFromFile, replacePages } from "./insert-replace-extract/inserting";
import { readSource, readSources } from "./insert-replace-extract/readSources";
import { pairBySheetNumbers } from "./insert-replace-extract/sheetOrder";
import { deletePages, movePages, rotatePages } from "./pageOrder";
import { openForCommands } from "./testCommands";
import { trimToContent } from "./trimToContent";

/**
 * Vitest moves vi.mock above the imports, so the function its factory uses has to be created by
 * vi.hoisted to exist by then. The tests choose through its result whether a file was kept, and
 * read the file's bytes and name from its calls.
 */
const keepCopy = vi.hoisted(() => vi.fn());
vi.mock("@app/drawings/exporting/keepCopy", () => ({ keepCopy }));
/**
 * Answers no unless a test says otherwise, so a command that asks the person something is called
 * off.
 */
const askInDialog = vi.hoisted(() => vi.fn<(question: DialogQuestion) => Promise<boolean>>(async () => false));
vi.mock("@app/state/dialogQuestion", () => ({ askInDialog }));

/** Three sheets; a colleague's stamp is on the second, with a look that only its file knows. */
function plan(sheet = "/MediaBox [0 0 400 300]"): Uint8Array {
  // The page size sits on the page tree node and is inherited by all three pages, so a caller can
  // change size, origin and rotation of every sheet with one string.
  const file = new TestFile();
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, `<< /Type /Pages /Kids [3 0 R 4 0 R 5 0 R] /Count 3 ${sheet} >>`);
  for (const page of [3, 4, 5]) {
    const marks = page === 4 ? "/Annots [10 0 R]" : "";
    file.object(page, `<< /Type /Page /Parent 2 0 R /Contents 21 0 R ${marks} >>`);
  }
  // The red look of the stamp exists only in the appearance stream, object 20. A command that
  // rebuilt the stamp from its type and rectangle alone would lose it, which the test of replaced
  // pages looks for.
  file.object(10, "<< /Type /Annot /Subtype /Stamp /Rect [10 10 60 40] /NM (seal) /F 4 /AP << /N 20 0 R >> >>");
  file.stream(20, "/Type /XObject /Subtype /Form /BBox [0 0 50 30] /Resources << >>", "1 0 0 rg 0 0 50 30 re f");
  // All three pages share this content, one filled rectangle from (100, 100) to (200, 150). It
  // holds no text, so a revision made from this plan gives nothing to compare by words.
  file.stream(21, "", "100 100 100 50 re f");
  return file.table([...file.offsets.keys()], "/Size 22 /Root 1 0 R").bytes();
}
const planFile = (name = "plan.pdf") => new File([plan() as BlobPart], name, { type: "application/pdf" });

/** `turned` sheets are stored upside down, and shown upright all the same. */
function sheetWithTexts(name: string, size = 1, turned = false, [right, up] = [0, 0]): File {
  // The shift is added before the size is applied, so it is given in units of the full-size sheet.
  // With size 0.5 and a shift of [20, 10], "Hall" starts at ((50 + 20) * 0.5, (200 + 10) * 0.5) =
  // (35, 105).
  const texts = ["Hall", "Kitchen", "Bath", "Store", "A-101"].map(
    (word, row) => `1 0 0 1 ${(50 + right) * size} ${(200 + up - 30 * row) * size} Tm (${word}) Tj`,
  );
  const file = new TestFile();
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  const way = turned ? "/Rotate 180" : "";
  file.object(2, `<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 ${400 * size} ${300 * size}] ${way} >>`);
  const font = "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>";
  file.object(3, `<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << /Font << /F ${font} >> >> >>`);
  // The matrix turns the content by 180 degrees about the middle of the sheet, and /Rotate 180
  // turns it back on screen. Both have to go together, or the sheet would show upside down.
  const turn = turned ? `-1 0 0 -1 ${400 * size} ${300 * size} cm` : "";
  file.stream(4, "", `${turn} BT /F ${12 * size} Tf ${texts.join(" ")} ET`);
  return new File([file.table([...file.offsets.keys()], "/Size 5 /Root 1 0 R").bytes() as BlobPart], name);
}

/**
 * Tests that need another drawing call end() themselves and then assign all three again, so that
 * afterEach closes the drawing that is open at that time.
 */
let adapter: Adapter;
let drawing: Drawing;
let end: () => Promise<void>;

beforeEach(async () => {
  // The tests pick calls of keepCopy by their position, so calls of earlier tests must be gone.
  // The default result stands for a file that was kept.
  keepCopy.mockReset().mockResolvedValue({ name: "copy.pdf" });
  ({ adapter, drawing, end } = await openForCommands(plan()));
});
afterEach(() => end());

/**
 * Adds a square of 90 by 90 in the lower left corner. The page counts from 0 here, whereas the
 * page commands and setPageScale count from 1.
 */
function draw(id: string, page: number): void {
  const box = { x1: 0, y1: 0, x2: 90, y2: 90 };
  drawing.store.add([createAnnotation("square", { page, box, rotation: 0 }, { idGenerator: () => id })]);
  // Closes the pending markup step, so that what a test does next is undone apart from this
  // square.
  adapter.engineHandles()?.markup?.history.flush();
}
const pageCount = () => appStore.get().doc.pages.length;
/** The kinds of markups by page, in the drawing and in the file that a save would write. */
async function marks(): Promise<string> {
  // Page changes leave work running behind them; the drawing and the file are compared only once
  // it has settled.
  await adapter.settleBackgroundWork();
  const shown = kinds(drawing.store.all());
  expect(kinds(await markupsIn(await adapter.savePlainPdf()))).toBe(shown);
  return shown;
}
/**
 * Turns the zero-based page into the number that people see and sorts the entries as text, so the
 * order in which markups were added has no influence. A square on page index 2 gives "square3".
 */
const kinds = (markups: readonly { readonly type: string; readonly page: number }[]) =>
  markups
    .map(({ type, page }) => `${type}${page + 1}`)
    .sort()
    .join(" ");
async function markupsIn(file: Uint8Array) {
  // A file without markups may give no XFDF at all, which counts as an empty list.
  const { xfdf } = await readPdfAnnotations(file);
  return xfdf ? readXfdf(xfdf).annotations : [];
}

// Pages 2 and 3 of the file go in front of page 1, so its stamp lands on page 1, and the drawing's
// own square and stamp move from pages 1 and 2 to pages 3 and 4.
test("pages of another state of the drawing bring their markups beside those that are there", async () => {
  draw("mine", 0);
  const source = await readSource(planFile());
  expect(await insertFromFile(source, [2, 3], 1)).toBe(true);
  expect(appStore.get().toast?.text).toMatch(/^Inserted 2 pages from plan.pdf/);
  expect([await marks(), pageCount(), pagePanelStore.get().selected]).toEqual(["square3 stamp1 stamp4", 5, [1, 2]]);
  const [stamp] = drawing.store.all().filter(({ page }) => page === 0);
  // The look has to travel with the markup, since the stamp's appearance was drawn only in the
  // source file.
  expect(drawing.looks.get(stamp!.id)?.appearance).not.toBeNull();
  drawing.store.remove(stamp!.id);
  adapter.engineHandles()?.markup?.history.flush();
  expect(await marks()).toBe("square3 stamp4");

  // The first undo brings the removed stamp back, the second takes the pages out. The square was
  // drawn before both and stays.
  await undo();
  await undo();
  expect([await marks(), pageCount()]).toEqual(["square1 stamp2", 3]);
  await redo();
  expect([await marks(), pageCount()]).toEqual(["square3 stamp1 stamp4", 5]);
});

// The source is saved while the layer is hidden, and the drawing shows the layer again before
// anything is inserted. Hidden and shown markups of the same layer name thus meet in one drawing,
// and neither may change the other.
test("what a markup layer hides in a file stays hidden when its pages join a drawing", async () => {
  const hidden = () => appStore.get().layers.flatMap(({ name, visible }) => (visible ? [] : [name]));
  draw("secret", 0);
  drawing.store.update("secret", { data: { layer: "Internal" } });
  const show = (visible: boolean) => {
    appStore.set({ layers: [{ name: "Internal", visible, locked: false }] });
    adapter.setLayers(appStore.get().layers);
  };
  show(false);
  const bytes = await adapter.savePlainPdf({ asSaved: true });
  const source = await readSource(new File([bytes as BlobPart], "secret.pdf"));
  show(true);
  // The hidden square is on page 1 of the source. Page 2 brings nothing hidden, so no extra layer
  // may appear.
  expect(await insertFromFile(source, [2], 1)).toBe(true);
  await adapter.settleBackgroundWork();
  expect(hidden()).toEqual([]); // nothing was hidden there
  // Now the page with the hidden square comes in. Its markup gets a layer of its own, "Internal
  // (hidden)", because putting it on the visible "Internal" would reveal it.
  expect(await insertFromFile(source, [1], 1)).toBe(true);
  await adapter.settleBackgroundWork();
  // The drawing's own markup on a layer of that name is seen as before.
  expect([hidden(), adapter.drawnOnSheet("secret")]).toEqual([["Internal (hidden)"], true]);
  const reread = await readPdfAnnotations(await adapter.savePlainPdf({ asSaved: true }));
  // The separation also has to survive saving: one markup is hidden by its layer in the file, and
  // both layer names are written.
  expect(reread.hiddenByLayer.size).toBe(1);
  expect(reread.xfdf).toMatch(/"layer":"Internal \(hidden\)".*"layer":"Internal"/s);
});

// Both files go in front of page 3, giving pages 1 and 2, then three of a.pdf, then three of
// scaled.pdf, then the old page 3. The second page of scaled.pdf is therefore page 7 and carries
// its scale there.
test("files that are dropped come in their order, as one step, with the scales of their pages", async () => {
  adapter.setPageScale(2, customScale(1, "mm", 7, "mm"));
  const scaled = new File([(await adapter.savePlainPdf()) as BlobPart], "scaled.pdf");
  expect(await insertFiles([planFile("a.pdf"), scaled], 3)).toBe(true);
  expect([await marks(), pageCount()]).toEqual(["stamp2 stamp4 stamp7", 9]);
  expect(Object.entries(appStore.get().scales).map(([page, { worldValue }]) => [page, worldValue])).toEqual([
    ["2", 7],
    ["7", 7],
  ]);
  // One undo is enough for both files, as they are joined into one source before they are
  // inserted.
  await undo();
  expect([await marks(), pageCount(), Object.keys(appStore.get().scales)]).toEqual(["stamp2", 3, ["2"]]);

  const { source } = await readSources([planFile("a.pdf"), scaled]);
  // Pages of joined files are numbered through: 2 is the second page of a.pdf, and 5 is the second
  // page of scaled.pdf. They become pages 1 and 2, which moves the drawing's own scale from page 2
  // to page 4.
  expect(await insertFromFile(source, [2, 5], 1)).toBe(true);
  expect([await marks(), Object.keys(appStore.get().scales)]).toEqual(["stamp1 stamp2 stamp4", ["2", "4"]]);
});

test("columns of the markup list come with pages of other files, and go with them", async () => {
  const columnOf = (name: string): CustomColumn => ({ id: name, name, type: "text" });
  const shown = () => columnDefsOfDrawing().columns.map(({ name }) => name);
  setColumnDefs({ ...EMPTY_COLUMN_STORE, columns: [columnOf("Rating")] });
  const rate = (id: string, page: number) => {
    draw(id, page);
    drawing.store.update(id, { data: { [columnValuesKey]: { Rating: "EI 30" } } });
    adapter.engineHandles()?.markup?.history.flush();
  };
  rate("door", 1);
  const rated = new File([(await adapter.savePlainPdf()) as BlobPart], "rated.pdf");
  drawing.store.remove(["door"]);
  // The drawing forgets the "Rating" column after the file was saved, so the column can come back
  // only with the inserted page.
  setColumnDefs({ ...EMPTY_COLUMN_STORE, columns: [columnOf("Load")] });
  expect(await insertFromFile(await readSource(rated), [2], 1)).toBe(true);
  expect(shown()).toEqual(["Load", "Rating"]);
  await undo();
  expect(shown()).toEqual(["Load"]);
  await redo();
  expect(shown()).toEqual(["Load", "Rating"]);

  rate("mine", 1);
  // With the markup history empty, the undo below reaches the insertion and leaves the new rating
  // in place. The column must then outlive the page that brought it, or the value on "mine" would
  // have no column to show in.
  adapter.engineHandles()?.markup?.history.clear();
  await undo();
  expect(shown()).toEqual(["Load", "Rating"]); // a markup of the drawing's own says something in it
});

test("marks for redaction go with their pages, and with no others", async () => {
  const quads = [quadFromRect({ x1: 100, y1: 100, x2: 200, y2: 150 })];
  drawing.store.add([0, 2].map((page) => createAnnotation("redact", { page, quads })));
  const marked = new File([(await adapter.savePlainPdf()) as BlobPart], "marked.pdf");
  // The drawing is opened again from the saved bytes, so the redaction marks under test are ones
  // that were read from a file, not ones just added in memory.
  await end();
  ({ adapter, drawing, end } = await openForCommands(await readSource(marked).then(({ bytes }) => bytes)));
  expect(await marks()).toBe("redact1 redact3 stamp2");
  // The second argument says whether markups go along, the third whether the pages leave the
  // drawing. Pages 2 and 3 become pages 1 and 2 of the new file, so the mark of page 3 is found on
  // page 2.
  expect(await extractPages([2, 3], true, false)).toBe(true);
  expect(kinds(await markupsIn(keepCopy.mock.calls[0]![1]))).toBe("redact2 stamp1");

  // After page 1 is gone, the mark of old page 3 is on page 2, and the blank page inserted in
  // front moves it to page 3. A mark that was still kept by page number would turn up on the new
  // page 1.
  await deletePages([1]);
  expect(await insertFromFile(await readSource(planFile()), [1], 1)).toBe(true);
  expect(await marks()).toBe("redact3 stamp2"); // none of the page that is gone
  expect(await insertFromFile(await readSource(marked), [1], 1)).toBe(true);
  expect(await marks()).toBe("redact1 redact4 stamp3");
  await undo();
  await redo();
  expect(await marks()).toBe("redact1 redact4 stamp3");
  // Joining the same file twice must not merge marks that are alike: the second copy's marks are
  // shifted by three pages, from 1 and 3 to 4 and 6.
  const { source } = await readSources([marked, marked]);
  expect(kinds(await markupsIn(source.bytes))).toBe("redact1 redact3 redact4 redact6 stamp2 stamp5");
});

// Pages 1 and 4 of the joined source are the first pages of the first two files. The third file
// gives no page and so gets no bookmark; the titles are the file names without their extension.
test("files that take the place of pages together have a bookmark each", async () => {
  const { source } = await readSources([planFile("A-101 rev B.pdf"), planFile("S-201.pdf"), planFile("S-202.pdf")]);
  expect(await replacePages([1, 2], source, [1, 4], false)).toBe(true);
  const { outline } = await readDocumentFacts(await adapter.savePlainPdf());
  expect(outline.map(({ title, dest }) => [title, dest?.page])).toEqual([
    ["A-101 rev B", 0],
    ["S-201", 1],
  ]);
});

test("a drawing that is dropped on itself comes as it stands, and nothing waits for ever", async () => {
  draw("mine", 0);
  const file = planFile();
  // Ties the file to the open drawing, which is also listed as an unsaved tab. Reading the file
  // must then give the drawing's present state: "square4" can't come from the file's bytes, which
  // hold only the stamp.
  notePickedFile(drawing, file);
  viewerStore.set({ tabs: { tabs: [{ id: drawing.id, name: file.name, dirty: true, drawing }], active: drawing.id } });
  // The tabs are shared by all tests, so they are emptied even when the insertion fails.
  const isDone = await insertFiles([file], 4).finally(() => viewerStore.set({ tabs: { tabs: [], active: null } }));
  expect([isDone, await marks(), pageCount()]).toEqual([true, "square1 square4 stamp2 stamp5", 6]);
});

test("a damaged file is inserted as it would be opened, and files that were left out are named", async () => {
  // Without its last 60 bytes the file has lost its end, yet its pages and the stamp can still be
  // recovered.
  const cut = new File([plan().subarray(0, -60) as BlobPart], "cut.pdf");
  const notes = new File(["x"], "notes.pdf");
  expect(await insertFiles([cut, notes], 4, ["photo.heic is not a PDF"])).toBe(true);
  expect([await marks(), pageCount()]).toEqual(["stamp2 stamp5", 6]);
  expect(appStore.get().toast?.text).toMatch(
    /^Inserted 3 pages\. The end of cut\.pdf is missing\. .* Left out: photo\.heic is not a PDF\. notes\.pdf could not be opened\./,
  );
});

test("whoever inserts pages of a protected file hears that the drawing has no password", async () => {
  const passwords = { openPassword: "key", permissionsPassword: "", permissions: DEFAULT_PERMISSIONS };
  const locked = await encryptInWorker(plan(), { kind: "passwords", ...passwords });
  // Reading can't finish before the password is given, so the promise is kept and awaited only
  // after the answer. Awaiting it here would block the test.
  const reading = readSource(new File([locked as BlobPart], "locked.pdf"));
  await vi.waitFor(() => expect(pendingPassword()?.name).toBe("locked.pdf"));
  answerPassword("key");
  expect(await insertFromFile(await reading, [1], 1)).toBe(true);
  expect(appStore.get().toast?.text).toBe("Inserted 1 page from locked.pdf. This drawing has no password");
});

test("a replaced page hands on what people put on it, or takes it along", async () => {
  draw("mine", 1);
  adapter.setPageScale(2, customScale(1, "mm", 7, "mm"));
  const { source, note } = await readSources([planFile("new.pdf"), new File(["x"], "x.txt")]);
  expect(note).toBe("x.txt is not a PDF or a PNG or JPEG picture");
  // With true as the last argument the new page takes over markups and scale of the old one. Page
  // 1 of the source has no markups, so the square and the stamp listed here are both the drawing's
  // own.
  expect(await replacePages([2], source, [1], true)).toBe(true);
  expect([await marks(), appStore.get().scales[2]?.worldValue]).toEqual(["square2 stamp2", 7]);
  // This decoding maps each byte to one character, so the drawing operators of the stamp can be
  // searched for in the raw file.
  const saved = new TextDecoder("latin1").decode(await adapter.savePlainPdf());
  expect(saved).toContain("1 0 0 rg 0 0 50 30 re f"); // only the file knew what the stamp looks like
  await undo();
  // With false the markups leave with their pages: two pages go, one comes, and nothing is left on
  // the two that remain.
  expect(await replacePages([2, 3], source, [1], false)).toBe(true);
  expect([await marks(), pageCount()]).toEqual(["", 2]);
  await undo();
  expect([await marks(), pageCount()]).toEqual(["square2 stamp2", 3]);
  // A list instead of true names, for each new page, the old page whose markups it takes over. The
  // one new page gets those of page 2, not those of page 1 which stands first.
  expect(await replacePages([1, 2], source, [1], [2])).toBe(true);
  expect([await marks(), pageCount()]).toEqual(["square1 stamp1", 2]);
});

/** A sheet for each number, which its title block tells. */
function numbered(...sheets: readonly string[]): Uint8Array {
  const file = new TestFile();
  // Each sheet takes two object numbers, the page and its content right after it: 10 and 11, 12
  // and 13, and so on. The table size is thus the last page's number plus 2.
  const pages = sheets.map((_, index) => 10 + 2 * index);
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  const fonts = "/Resources << /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >>";
  file.object(
    2,
    `<< /Type /Pages /Kids [${pages.map((page) => `${page} 0 R`).join(" ")}] /Count ${pages.length} ${fonts} >>`,
  );
  for (const [index, page] of pages.entries()) {
    file.object(page, `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 842 595] /Contents ${page + 1} 0 R >>`);
    // The number stands 15 units below its caption near the lower right corner, where it can be
    // read as part of a title block.
    file.stream(page + 1, "", `BT /F 9 Tf 700 40 Td (DRAWING NO.) Tj 0 -15 Td (${sheets[index]}) Tj ET`);
  }
  return file.table([...file.offsets.keys()], `/Size ${pages.at(-1)! + 2} /Root 1 0 R`).bytes();
}

test("sheets that stand in another order in a revision are told by their numbers", async () => {
  await end();
  ({ adapter, drawing, end } = await openForCommands(numbered("A-101", "A-102", "A-103", "A-104")));
  const pairsOf = async (replaced: readonly number[], ...sheets: readonly string[]) => {
    const source = await readSource(new File([numbered(...sheets) as BlobPart], "new.pdf"));
    const newPages = [...sheets.keys()].map((page) => page + 1);
    const { order, gone, formerPages } = await pairBySheetNumbers(replaced, source, newPages);
    // Gives the former page for each new one when the pairing needs it, otherwise the new order
    // and the replaced pages that have no successor. An order of null means the new pages fit as
    // they stand.
    return formerPages ?? [order, gone];
  };
  expect(await pairsOf([1, 2, 3], "A-103", "A-102", "A-101")).toEqual([[3, 2, 1], []]);
  // Pages 2 to 4 are A-102, A-103 and A-104. New page 3 is A-102 and goes first, new page 1 is
  // A-104 and goes last, and A-105 fills the place between. A-103 has no successor, so page 3 is
  // reported as gone.
  expect(await pairsOf([2, 3, 4], "A-104", "A-105", "A-102")).toEqual([[3, 2, 1], [3]]);
  expect(await pairsOf([1, 2], "A-101", "A-102")).toEqual([null, []]);
  expect(await pairsOf([1, 2], "A-101", "A-105")).toEqual([null, [2]]);
  // If no number matches at all, the sheets are not reordered, and no page is reported as gone.
  expect(await pairsOf([1, 2], "B-1", "B-2")).toEqual([null, []]);
  // Three sheets replace four, so an order alone can't tell what belongs together: the second new
  // sheet, A-103, follows page 3.
  expect(await pairsOf([1, 2, 3, 4], "A-101", "A-103", "A-104")).toEqual([1, 3, 4]);
  // A-101 is in the drawing, but its page 1 is not among the replaced ones, so that sheet has no
  // former page. Neither has the sheet without a number.
  expect(await pairsOf([2, 3], "A-101", "A-102", "", "A-103")).toEqual([null, 2, null, 3]);
  expect(await pairsOf([1, 2, 3], "A-101", "A-102")).toEqual([null, []]);
  // The drawing now reads A-102, A-103, A-104, A-101. The next pairing must go by the sheets as
  // they stand after the move.
  expect(await movePages([1], 5)).toBe(true);
  expect(await pairsOf([1, 2], "A-103", "A-102")).toEqual([[2, 1], []]);
});

test("a layer that is hidden stays so on the revision of its sheet", async () => {
  const file = new TestFile();
  file.object(1, "<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [8 0 R] /D << /Order [8 0 R] >> >> >>");
  file.object(2, "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 /MediaBox [0 0 400 300] >>");
  for (const page of [3, 4]) {
    file.object(page, "<< /Type /Page /Parent 2 0 R /Resources << /Properties << /L 8 0 R >> >> /Contents 9 0 R >>");
  }
  file.object(8, "<< /Type /OCG /Name (Furniture) >>");
  file.stream(9, "", "/OC /L BDC 0 0 9 9 re f EMC");
  const layered = file.table([...file.offsets.keys()], "/Size 10 /Root 1 0 R").bytes();
  await end();
  ({ adapter, drawing, end } = await openForCommands(layered));
  const shown = () => appStore.get().pdfLayers.map(({ name, visible }) => `${name} ${visible}`);
  // The layers of the file reach the store after the drawing has opened, so the test has to wait
  // before it can hide one.
  await vi.waitFor(() => expect(shown()).toEqual(["Furniture true"]));
  setPdfLayerVisibility(appStore.get().pdfLayers[0]!.id, false);
  const revision = await readSource(new File([layered as BlobPart], "revision.pdf"));
  expect(await replacePages([1], revision, [1], false)).toBe(true);
  // Page 2 still uses the old layer and the new page 1 brings its own, so there are two for a
  // while. The new one is visible in its file and must take over the hidden state.
  await vi.waitFor(() => expect(shown().filter((layer) => layer.startsWith("Furniture"))).toHaveLength(2));
  expect(shown().join()).not.toContain("Furniture true");

  // So it does where the drawing itself joins another: its file shows it.
  const own = new File([layered as BlobPart], "plan.pdf");
  notePickedFile(drawing, own);
  viewerStore.set({ tabs: { tabs: [{ id: drawing.id, name: own.name, dirty: true, drawing }], active: drawing.id } });
  const source = await readSource(own).finally(() => viewerStore.set({ tabs: { tabs: [], active: null } }));
  const { hidden } = new LayerStates(await loadPdfAsIs(source.bytes));
  // Both layers have to be hidden in the bytes themselves, since the file that was picked still
  // shows its layer.
  expect(hidden.size).toBe(2);

  // Once no page uses the old one, only the new one is left, until that is taken back.
  const [{ id }] = appStore.get().pdfLayers;
  await undo();
  expect(await replacePages([1, 2], revision, [1, 2], false)).toBe(true);
  const ids = () => appStore.get().pdfLayers.map((layer) => layer.id);
  const furniture = () => shown().filter((layer) => layer.startsWith("Furniture"));
  await vi.waitFor(() => expect([ids().includes(id), furniture()]).toEqual([false, ["Furniture false"]]));
  await undo();
  await vi.waitFor(() => expect(ids()).toEqual([id]));
  expect(shown()).toEqual(["Furniture false"]);
});

// The new sheet is stored upright with its origin at (20, 20), and is turned by 90 degrees to show
// at 400 by 300 like the old one. A shown point (x, y) is stored at (320 - y, 20 + x), so the
// stamp 10,10,60,40 becomes 280,30,310,80.
test("what lies on a replaced page stays where it shows when the new sheet is turned another way", async () => {
  draw("mine", 1);
  const places = async (markups = drawing.store.all()) => {
    await adapter.settleBackgroundWork();
    const saved = await markupsIn(await adapter.savePlainPdf());
    const rects = (list: typeof markups) =>
      list.map(({ type, rect }) => `${type} ${Object.values(rect).map(Math.trunc)}`).sort();
    // The rectangles in the saved file have to agree with the ones in memory, not only the count
    // of markups.
    expect(rects(saved)).toEqual(rects(markups));
    return rects(markups);
  };
  const before = ["square 0,0,90,90", "stamp 10,10,60,40"];
  const after = ["square 229,19,320,110", "stamp 280,30,310,80"];
  expect(await places()).toEqual(before);
  const turned = new File([plan("/MediaBox [20 20 320 420] /Rotate 90") as BlobPart], "turned.pdf");
  expect(await replacePages([2], await readSource(turned), [1], true)).toBe(true);
  expect(await places()).toEqual(after);
  await undo();
  expect(await places()).toEqual(before);
  await redo();
  expect(await places()).toEqual(after);
  expect(appStore.get().toast?.text).not.toContain("size");
  adapter.setPageScale(2, customScale(1, "mm", 50, "mm"));
  // This sheet is half as wide and half as high, so markups and scales are fitted to it and the
  // message has to say so.
  const small = new File([plan("/MediaBox [0 0 200 150]") as BlobPart], "small.pdf");
  await replacePages([2], await readSource(small), [1], true);
  expect(appStore.get().toast?.text).toBe(
    "Replaced 1 page from small.pdf. Its markups and scales were fitted to the new size of the sheet. " +
      "Check the scale and where the markups lie: the size of the sheet has changed",
  );
});

test("markups of a page that was turned by hand lie where they did on a revision that wasn't", async () => {
  const replace = async (file: File) => replacePages([2], await readSource(file), [1], true);
  const place = () => Object.values(drawing.store.get("mine")!.rect).map(Math.trunc).join();
  for (const [newSheet, file] of [
    ["with lines only", () => planFile()],
    ["with texts", () => sheetWithTexts("A1.pdf")],
  ] as const) {
    await replace(file());
    // The square is drawn once, after the first replacement, and then carried through both kinds
    // of sheet and all turns.
    if (!drawing.store.has("mine")) draw("mine", 1);
    for (const degrees of [90, 180, -90] as const) {
      // Each replacement puts an unturned sheet in place again, so every turn starts from zero.
      // The markup keeps its stored coordinates, as it belongs to the drawing on the sheet and not
      // to its place on screen.
      await rotatePages([2], degrees);
      await replace(file());
      expect(`${newSheet} ${degrees} ${place()}`).toBe(`${newSheet} ${degrees} 0,0,90,90`);
      expect(appStore.get().toast?.text).not.toContain("Check");
    }
  }
  // Its texts tell that a program has stored the same sheet upside down.
  await replace(sheetWithTexts("other program.pdf", 1, true));
  // The sheet is turned by 180 degrees, so the square spans about 310 to 400 and 210 to 300.
  // Math.trunc cuts off the fraction of lower edges that fall just short of 310 and 210.
  expect(place()).toBe("309,209,400,300");
  await rotatePages([2], 90);
  await replace(sheetWithTexts("A1.pdf"));
  expect(place()).toBe("0,0,90,90");
});

test("on a half-size print of its sheet the takeoff lies where it did and measures the same", async () => {
  await replacePages([2], await readSource(sheetWithTexts("A1.pdf")), [1], false);
  adapter.setPageScale(2, customScale(1, "mm", 50, "mm"));
  const settings = adapter.settingsForPage(1);
  const points = [
    { x: 0, y: 0 },
    { x: 100, y: 0 },
    { x: 100, y: 80 },
  ];
  const measure = { kind: "area", settings, label: "" } as const;
  const room = createAnnotation("polygon", { id: "room", page: 1, points, shape: "free", cloudArcs: "equal" });
  drawing.store.add({ ...room, measure });
  const { label } = drawing.store.get("room")!.measure!;
  await replacePages([2], await readSource(sheetWithTexts("A3.pdf", 0.5)), [1], true);
  // Lengths on the sheet are halved, so the scale doubles from 1:50 to 1:100. The room shrinks
  // from 100 by 80 to 50 by 40, and 50 * 100 equals 100 * 50, which leaves its measured area and
  // label as they were.
  expect(appStore.get().scales[2]?.label).toBe("1:100");
  expect(drawing.store.get("room")).toMatchObject({
    points: points.map(({ x, y }) => ({ x: x / 2, y: y / 2 })),
    measure: { label, settings: { scale: { world: { value: 100 } } } },
  });
  // The measurement already has the new scale in its settings, so nothing is left to be rescaled.
  expect(adapter.rescaleMeasurements(2, appStore.get().scales[2]!, false)).toBe(0);
  await undo();
  expect([appStore.get().scales[2]?.label, drawing.store.get("room")]).toMatchObject(["1:50", { points }]);
});

test("markups stay on their part of a plan that lies elsewhere on the sheet of its next revision", async () => {
  const place = () => {
    const { x, y } = rectCentre(drawing.store.get("mine")!.rect);
    return `${roundTo(x, 1)} ${roundTo(y, 1)}`;
  };
  const replace = async (file: File) => replacePages([2], await readSource(file), [1], true);
  await replace(sheetWithTexts("A1.pdf"));
  const detail = rectFromCoords(50, 50, 90, 90);
  // A viewport with a scale of its own has to move with the plan as well, or it would measure the
  // wrong part of it.
  adapter.currentTakeoff()?.addViewport(1, detail, toEngineScale(customScale(1, "mm", 7, "mm")), "Detail");
  await replace(sheetWithTexts("moved.pdf", 1, false, [20, 10]));
  expect(adapter.currentTakeoff()?.viewports.all()).toMatchObject([{ box: moveRect(detail, 20, 10) }]);
  await undo();
  draw("mine", 1);
  await replace(sheetWithTexts("moved.pdf", 1, false, [20, 10]));
  // The centre of the square was at (45, 45), and the texts of the new sheet lie 20 further right
  // and 10 higher, which gives (65, 55).
  expect(place()).toBe("65 55");
  expect(appStore.get().toast?.text).toMatch(/Its markups went along with the plan/);
  const mine = drawing.store.get("mine")!;
  // This markup arrives as an import while the revision is in place. The undo has to carry it back
  // with the sheet, although the replacement never moved it.
  drawing.store.put([{ ...mine, id: "colleague's" }], { origin: "import", keepDates: true });
  await undo();
  expect(place()).toBe("45 45");
  expect(drawing.store.get("colleague's")?.rect).toEqual(drawing.store.get("mine")!.rect);
  await replace(sheetWithTexts("a little.pdf", 1, false, [3, 0]));
  expect(place()).toBe("48 45");
  await undo();
  await replace(sheetWithTexts("moved half-size.pdf", 0.5, false, [20, 10]));
  // Shift and size work together: (45 + 20) / 2 = 32.5 and (45 + 10) / 2 = 27.5.
  expect(place()).toBe("32.5 27.5");
  expect(appStore.get().toast?.text).toMatch(/fitted to the new size/);
  await undo();

  // Without texts nobody can tell, but they don't vanish beside a sheet that is stored in another way.
  const small = new File([plan("/MediaBox [1000 1000 1150 1350] /Rotate 90") as BlobPart], "small.pdf");
  await replace(small);
  // The sheet shows at 350 by 150, with stored x running down the screen from 1150 at the lower
  // edge. The centre keeps its distance of 45 from the left and lower edges as shown: 1150 - 45 =
  // 1105 and 1000 + 45 = 1045.
  expect(place()).toBe("1105 1045");
  expect(appStore.get().toast?.text).toMatch(/Check where the markups lie/);
});

test("extracted pages go from the drawing only once their file is kept", async () => {
  draw("mine", 1);
  adapter.setPageScale(2, customScale(1, "mm", 7, "mm"));
  // A result of null stands for a file that was not kept. The pages must then stay, because they
  // would otherwise exist nowhere.
  keepCopy.mockResolvedValue(null);
  expect([await extractPages([2], true, true), pageCount()]).toEqual([false, 3]);
  keepCopy.mockResolvedValue({ name: "part.pdf" });
  const attached = { index: 0, name: "keys.txt", description: "", size: 9, isPdf: false };
  viewerStore.set(({ media }) => ({ media: { ...media, files: [attached] } }));
  expect([await extractPages([2], false, false), pageCount()]).toEqual([true, 3]);
  expect(appStore.get().toast?.text).toBe("The attached file went along.");
  expect([await extractPages([2], true, true), pageCount(), await marks()]).toEqual([true, 2, ""]);

  // The first call is the one that kept nothing and is skipped. The second file was made without
  // markups, the third with them.
  const [, [, bare], [, part, name]] = keepCopy.mock.calls;
  expect([name, kinds(await markupsIn(bare)), kinds(await markupsIn(part))]).toEqual([
    ...["plan (pages 2).pdf", "", "square1 stamp1"],
  ]);
  const opened = await inTurn((turn) => adapter.open(part, "part.pdf", turn));
  // Opening resolves before the markups of the file have been read; the scale, which page 2 had,
  // is checked on page 1 after that.
  await vi.waitFor(() => expect(opened.ownMarkups).toBe("read"));
  expect(appStore.get().scales[1]?.worldValue).toBe(7);
});

test("markups that nobody sees are lost with extracted pages only when the person was told so", async () => {
  draw("mine", 1);
  hiddenMarkupHooks.hideMarkups = () => true;
  // The square and the stamp on page 2 are both hidden. The mocked dialog answers no, so no file
  // is made and no page goes.
  expect([await extractPages([2], true, true), keepCopy.mock.calls.length, pageCount()]).toEqual([false, 0, 3]);
  expect(askInDialog.mock.calls[0]![0].text).toMatch(/^2 hidden markups on these pages are not in the new file/);
  // Page 3 has no markups, so there is nothing to ask and the extraction goes through.
  expect([await extractPages([3], true, true), pageCount()]).toEqual([true, 2]);
  // The hook is shared module state; later tests expect their markups to be visible.
  hiddenMarkupHooks.hideMarkups = undefined;
});

test("pages are cropped, trimmed and labelled, and all of it can be undone", async () => {
  // Takes the second and third property of a page entry as width and height, so it depends on the
  // order of the properties there.
  const size = (page = 0) => Object.values(appStore.get().doc.pages[page]!).slice(1, 3).map(Math.round);
  await cropPages([1], { kind: "margins", margins: { top: 10, right: 20, bottom: 30, left: 40 } });
  // 400 - 40 - 20 = 340 wide and 300 - 10 - 30 = 260 high.
  expect(size()).toEqual([340, 260]);
  await trimToContent([1, 2]);
  expect(size().every((side, index) => Math.abs(side - [103, 53][index]!) <= 2)).toBe(true);
  // Page 2 has to include the stamp that begins at (10, 10), so its content reaches from there to
  // (200, 150), 190 by 140 plus a narrow margin. On page 1 only the rectangle of 100 by 50 counts.
  expect(size(1).every((side, index) => Math.abs(side - [193, 143][index]!) <= 2)).toBe(true); // with the stamp
  expect(await cropPages([1], { kind: "margins", margins: { top: 900, right: 0, bottom: 0, left: 0 } })).toBe(false);
  expect(appStore.get().toast?.text).toBe("Crop pages failed: The crop leaves nothing of page 1.");
  // Two undos take back the trim and the first crop. The crop that failed left no step of its own.
  await undo();
  await undo();
  expect(size()).toEqual([400, 300]);

  const labels = () => appStore.get().doc.pages.map(({ label }) => label);
  await setLabels([{ start: 0, style: "decimal", prefix: "M-", first: 1 }]);
  await vi.waitFor(() => expect(labels()).toEqual(["M-1", "M-2", "M-3"]));
  await setLabels([], "Reset page labels");
  // An empty list removes the labels, and the pages fall back to "Sheet" and their number.
  await vi.waitFor(() => expect(labels()).toEqual(["Sheet 1", "Sheet 2", "Sheet 3"]));
  await undo();
  await vi.waitFor(() => expect(labels()).toEqual(["M-1", "M-2", "M-3"]));
});

test("an index comes first, and a page of another file becomes a layer", async () => {
  expect(await insertSheetIndex(plan())).toBe(true);
  // The index pages come from the plan too, so their stamp is on page 2 and the drawing's own
  // moves from 2 to 5.
  expect([appStore.get().toast?.text, await marks()]).toEqual([
    ...["Inserted 3 index pages at the start", "stamp2 stamp5"],
  ]);
  const placing = { position: "centre", size: "fit", copyLayers: false } as const;
  expect(await importAsLayer({ ...placing, file: planFile("old.pdf"), sourcePage: 3, name: "Old state" })).toBe(true);
  await vi.waitFor(() => expect(appStore.get().pdfLayers.map(({ name }) => name)).toEqual(["Old state"]));
  // The imported page is laid onto existing sheets, so the count stays at the 3 index pages plus
  // the 3 of the drawing.
  expect(pageCount()).toBe(6);
});

test.each([
  [["a.txt", "text/plain"], null],
  [["shot.PNG", "image/png"], "shot.PNG"],
  [["shot", "image/jpeg"], "Pasted image.jpg"],
])("of the pasted file %o comes the picture %s", async ([name, type], expected) => {
  const { items } = new DataTransfer();
  // A clipboard often holds text beside a picture; the text comes first here and has to be passed
  // over.
  items.add("some text", "text/plain");
  items.add(new File(["x"], name!, { type }));
  expect((await clipboardImage(items))?.name ?? null).toBe(expected);
});
