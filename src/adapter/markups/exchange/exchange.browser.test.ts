/*
 * Runs a started adapter in a browser page and checks how a PDF's own markups, XFDF texts and what
 * a person draws come together in one drawing. Opening a file resolves before its own markups are
 * in the store; settleBackgroundWork waits for them, so a test that needs the gap calls open alone
 * and the others go through openRead. Opening, closing and switching drawings run inside inTurn.
 * Results are read from the drawing's store, where order counts, and from appStore and
 * measureStore, which follow the drawing in front.
 */
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved } from "@app/state/drawing/changes";
import { inTurn } from "@app/state/drawing/turns";
import { currentColumnDefs, setColumnDefs } from "@app/state/panel-stores/columnDefs";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { makeElement, makeJsonElement } from "@quorvel/core/guardedXml";
import { loadPdfAsIs, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Adapter } from "../../engine/adapter";
import { makeAdapter } from "../../engine/makeAdapter";
import { startEngine } from "../../engine/startUp";

/**
 * The same numbers as the /Rect of annotation a in plan, so a square made here lies exactly over
 * that one.
 */
const box = { x1: 10, y1: 10, x2: 60, y2: 40 };
const square = (id: string, page = 0, more = {}) => createAnnotation("square", { id, page, box, rotation: 0, ...more });
const join = {
  from: 1,
  to: 2,
  fromLine: [
    { x: 0, y: 0 },
    { x: 9, y: 0 },
  ],
  toLine: [
    { x: 0, y: 0 },
    { x: 9, y: 0 },
  ],
};
/**
 * One millimetre on the page stands for 50 in the world, which is what the label 1:50 says. The
 * page isn't part of it: each use adds the page or the key.
 */
const SCALE = {
  pageValue: 1,
  pageUnit: "mm",
  worldValue: 50,
  worldUnit: "mm",
  label: "1:50",
  source: "preset",
} as const;

/** Two pages, with two squares of another program on the first. The second was accepted. */
function plan(damage = ""): Uint8Array {
  const file = new TestFile();
  // Both squares share form 20, whose box of 50 by 30 is the size of their rectangles (60 - 10 by
  // 40 - 10), so it is drawn unscaled.
  const look = "/AP << /N 20 0 R >>";
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 /MediaBox [0 0 400 300] >>");
  file.object(3, `<< /Type /Page /Parent 2 0 R /Annots [10 0 R 11 0 R 12 0 R] ${damage} >>`);
  file.object(4, "<< /Type /Page /Parent 2 0 R >>");
  file.object(10, `<< /Type /Annot /Subtype /Square /Rect [10 10 60 40] /NM (a) /F 4 ${look} >>`);
  file.object(11, `<< /Type /Annot /Subtype /Square /Rect [90 10 140 40] /NM (b) /F 4 ${look} >>`);
  // A reply that carries a review state, tied to b by /IRT. It must end up as the status of b and
  // not as a third markup, which the first test checks through the ids.
  file.object(
    12,
    "<< /Type /Annot /Subtype /Text /IRT 11 0 R /State (Accepted) /StateModel (Review) /Rect [0 0 9 9] >>",
  );
  file.stream(20, "/Type /XObject /Subtype /Form /BBox [0 0 50 30] /Resources << >>", "1 0 0 rg 0 0 50 30 re f");
  // /Size is one more than the highest object number, here 20.
  return file.table([...file.offsets.keys()], "/Size 21 /Root 1 0 R").bytes();
}

let adapter: Adapter;
let host: HTMLElement;
beforeEach(async () => {
  host = document.createElement("div");
  host.style.cssText = "width:800px;height:600px;position:relative";
  document.body.append(host);
  adapter = makeAdapter();
  await startEngine(adapter);
  adapter.mount(host);
  // appStore outlives a test, so a toast of the test before could otherwise satisfy or spoil an
  // expectation.
  appStore.set({ toast: null });
});
afterEach(async () => {
  await inTurn((turn) => adapter.close(turn));
  host.remove();
});

const open = (bytes = plan()) => inTurn((turn) => adapter.open(bytes, "plan.pdf", turn));
async function openRead() {
  const drawing = await open();
  await adapter.settleBackgroundWork();
  return drawing;
}
const idsIn = ({ store }: { store: { all(): readonly { id: string }[] } }) => store.all().map(({ id }) => id);

test("the file's own markups come under what was drawn meanwhile, and what was deleted stays away", async () => {
  const drawing = await open();
  // The id a is taken and given up again before the file is read. A removed id still counts as
  // held, so the file's a is passed over and b alone comes in, below mine.
  drawing.store.add([square("a"), square("mine")]);
  drawing.store.remove("a");
  await adapter.settleBackgroundWork();
  expect([drawing.ownMarkups, idsIn(drawing)]).toEqual(["read", ["b", "mine"]]);
  expect(isUnsaved(drawing)).toBe(true);
  expect(drawing.store.get("b")?.data["review.status"]).toBe("accepted");
});

test("unchanged markups look as in their file, also after a change of drawings", async () => {
  const drawing = await openRead();
  expect(isUnsaved(drawing)).toBe(false);
  const markup = drawing.store.get("a")!;
  const picture = () => adapter.state.doc?.ownLooks?.pictureFor(markup, 1);
  // The picture is made in the background, so the first calls may have none yet.
  await vi.waitFor(() => expect(picture()?.rect).toEqual({ x1: 10, y1: 10, x2: 60, y2: 40 }));
  expect(adapter.withoutOwnLooks([markup, square("new")])).toHaveLength(1);

  // A changed colour no longer fits the picture in the file, so a loses its own look while the
  // untouched b keeps it through leaving and coming back.
  drawing.store.update("a", { colour: { r: 0, g: 0, b: 255, a: 1 } });
  const other = await open();
  expect(adapter.state.doc?.drawing).toBe(other);
  await inTurn((turn) => adapter.showDrawing(drawing, turn));
  const looks = adapter.state.doc?.ownLooks;
  expect(["a", "b"].map((id) => looks?.drawsOwnLook(drawing.store.get(id)!))).toEqual([false, true]);
});

test("what can't be taken from a text is told in a sentence", async () => {
  const drawing = await openRead();
  const layers = Array.from({ length: 60 }, (_, index) =>
    square(`l${index}`, 0, { data: { layer: `Layer ${index}` } }),
  );
  // Two viewports without any fields and page scales that aren't JSON: each kind must get its own
  // sentence, and neither may stop the import.
  const other = [makeJsonElement("quorvel-viewports", [{}, {}]), makeElement("quorvel-page-scales", [], ["[broken"])];
  // 61 markups are written, but far has page index 8 and the PDF has two pages, so 60 come in. The
  // message counts pages from one and says Page 9.
  expect(await adapter.importXfdf(writeXfdf([...layers, square("far", 8)], { other }))).toBe(60);
  expect(appStore.get().toast).toMatchObject({
    kind: "error",
    text: "Page scales in the file could not be read. 2 viewports in the file could not be read. 1 markup was for pages this PDF does not have. Page 9: Rectangle.",
  });
  expect(drawing.store.has("far")).toBe(false);
  // All 60 markups came in, yet their 60 layer names made no more than 50 layers.
  expect(appStore.get().layers.filter(({ name }) => name.startsWith("Layer "))).toHaveLength(50);
  // People see one markup with an answer, and are told of one.
  expect(await adapter.importXfdf(writeXfdf([square("c"), square("answer", 0, { inReplyTo: "c" })]))).toBe(1);
});

test("what stands beside the markups is kept, and a text takes the place of all only where it is whole", async () => {
  const drawing = await openRead();
  // Page scales count pages from one, whereas the page of a markup counts from zero.
  const scales = makeJsonElement("quorvel-page-scales", [{ page: 2, ...SCALE }]);
  await adapter.importXfdf(
    writeXfdf([square("c")], { other: [scales, makeJsonElement("quorvel-matchlines", [join])] }),
  );
  // This text has nothing beside its markup. An import adds, so the scale and the join of the text
  // before must outlast it.
  await adapter.importXfdf(writeXfdf([square("d")]));
  expect(measureStore.get().joins).toHaveLength(1);
  expect(appStore.get().scales).toEqual({ 2: SCALE });
  const whole = adapter.exportXfdf();

  await inTurn((turn) => adapter.leaveDrawing(turn));
  await inTurn((turn) => adapter.showDrawing(drawing, turn));
  expect([appStore.get().scales, measureStore.get().joins.length]).toEqual([{ 2: SCALE }, 1]);

  // A set of thousands of sheets has a scale for each.
  const long = Array.from({ length: 4000 }, () => ({ page: 1, ...SCALE }));
  // All 4000 entries name page 1 and come down to one scale; page 2 keeps the one it had.
  await adapter.importXfdf(writeXfdf([], { other: [makeJsonElement("quorvel-page-scales", long)] }));
  expect(appStore.get().scales).toEqual({ 1: SCALE, 2: SCALE });

  const kept = drawing.store.get("b");
  // Replacing is stricter than importing: a, c and d go, and so do the scales and joins, because
  // this text has none.
  await adapter.replaceMarkups(writeXfdf([square("e"), kept!]));
  expect([idsIn(drawing), appStore.get().scales, measureStore.get().joins]).toEqual([["e", "b"], {}, []]);
  // Identity, not equality: a markup that the text repeats unchanged must stay the very same
  // record.
  expect(drawing.store.get("b")).toBe(kept);
  // Without the empty list the next opening would take the scales of the pages for the drawing's.
  expect(adapter.exportXfdf()).toContain("<quorvel-viewports>[]</quorvel-viewports>");
  await adapter.replaceMarkups(whole);
  expect([idsIn(drawing), appStore.get().scales]).toEqual([["a", "b", "c", "d"], { 2: SCALE }]);

  // A text written while the file's markups are unread is only a part. The state is set back
  // before the replacement, so that the outcome hangs on the text and not on the drawing's present
  // state; later, which the text lacks, must stay.
  drawing.ownMarkups = "failed";
  const part = adapter.exportXfdf();
  drawing.ownMarkups = "read";
  drawing.store.add(square("later"));
  await adapter.replaceMarkups(part);
  expect(drawing.store.has("later")).toBe(true);
});

test("what a person draws before the kept markups come stays, and stays selected", async () => {
  const drawing = await openRead();
  drawing.store.add(square("mine"));
  adapter.select(["mine"]);
  // What the person did meanwhile, by id: the markup as it is now, or null for a deleted one. So
  // the text's a stays away, and mine stays on top of kept.
  const touched = new Map([["mine", drawing.store.get("mine")!] as const, ["a", null] as const]);
  await adapter.replaceMarkups(writeXfdf([square("a"), square("kept")]), touched);
  expect([idsIn(drawing), appStore.get().selection]).toEqual([["kept", "mine"], ["mine"]]);
});

test("a page that lost its scale tells other programs of none", async () => {
  const reopen = async (file: Uint8Array) => {
    await inTurn((turn) => adapter.open(file, "plan.pdf", turn));
    await adapter.settleBackgroundWork("reading");
  };
  // A page without /VP gives the string "undefined" here, which also passes the check that no /RL,
  // the subtype of a rectilinear measure, is left.
  const viewportsOf = async (file: Uint8Array) => `${(await loadPdfAsIs(file)).getPage(0).node.get(PDFName.of("VP"))}`;
  await reopen(plan());
  adapter.setPageScale(1, SCALE);
  const scaled = await adapter.savePdf();
  expect(await viewportsOf(scaled)).toContain("/RL");
  await reopen(scaled);
  expect(appStore.get().scales[1]?.label).toBe("1:50");
  adapter.setPageScale(1, null);
  // Saved over a file that already holds the viewport, so saving has to take the old entry out and
  // not merely write no new one.
  const plain = await adapter.savePdf();
  expect(await viewportsOf(plain)).not.toContain("/RL");
  await reopen(plain);
  expect(appStore.get().scales).toEqual({});
});

test("the last column that a person deletes stays away, whatever the file has", async () => {
  await openRead();
  const columns = [{ id: "c1", name: "Trade", type: "text" }];
  await adapter.importXfdf(writeXfdf([], { other: [makeJsonElement("quorvel-columns", columns)] }));
  expect(currentColumnDefs().columns).toHaveLength(1);
  setColumnDefs({ columns: [], constants: [], filters: [] });
  const kept = adapter.elementsBesideMarkups();
  // An empty list differs from no element at all: it says that the columns were deleted, which has
  // to outweigh those in the file.
  expect(kept).toContainEqual(makeJsonElement("quorvel-columns", []));
  expect(adapter.exportXfdf()).toContain("<quorvel-columns>[]</quorvel-columns>");
});

test("somebody else's markups bring along what the drawing lacks, and change nothing that it has", async () => {
  const drawing = await openRead();
  const viewport = (id: string, scale: string) => ({ id, page: 0, name: id, box: [0, 0, 90, 90], scale });
  const columns = (...list: object[]) => ({ columns: list, constants: [], filters: [] });
  const text = { type: "text" } as const;
  const mine = [
    makeJsonElement("quorvel-page-scales", [{ page: 1, ...SCALE }]),
    makeJsonElement("quorvel-viewports", [viewport("detail", "1 mm = 5 mm")]),
    makeJsonElement("quorvel-columns", columns({ id: "c1", name: "Who", ...text })),
  ];
  await adapter.importXfdf(
    writeXfdf([square("c", 0, { data: { "quorvel.columns": { c1: "Miller" } } })], { other: mine }),
  );

  const otherScale = { ...SCALE, worldValue: 100, label: "1:100" };
  // Page 1 and the viewport detail clash with what the drawing has, while page 2 and stair are
  // new. Only the new ones may come in.
  const theirs = [
    makeJsonElement(
      "quorvel-page-scales",
      [1, 2].map((page) => ({ page, ...otherScale })),
    ),
    makeJsonElement("quorvel-viewports", [viewport("detail", "1 mm = 9 mm"), viewport("stair", "1 mm = 20 mm")]),
    makeJsonElement(
      "quorvel-columns",
      columns({ id: "x1", name: "who", ...text }, { id: "x2", name: "Trade", ...text }),
    ),
  ];
  // Column x1 is called who, and the drawing has c1 called Who. They match without regard to case,
  // so Bob moves under c1, while x2 comes in as a new column with its own id.
  const data = { "quorvel.columns": { x1: "Bob", x2: "Plaster" } };
  await adapter.importXfdf(writeXfdf([square("d", 0, { data })], { other: theirs }), { undoable: true });

  expect(appStore.get().scales).toEqual({ 1: SCALE, 2: otherScale });
  const viewports = adapter.state.doc?.mk?.takeoff.viewports.toJSON();
  expect(viewports?.map(({ id, scale }) => `${id} ${scale}`).sort()).toEqual([
    "detail 1 mm = 5 mm",
    "stair 1 mm = 20 mm",
  ]);
  expect(currentColumnDefs().columns.map(({ id, name }) => `${id} ${name}`)).toEqual(["c1 Who", "x2 Trade"]);
  const values = ["c", "d"].map((id) => drawing.store.get(id)?.data["quorvel.columns"]);
  expect(values).toEqual([{ c1: "Miller" }, { c1: "Bob", x2: "Plaster" }]);

  // Who has deleted their last column says so in their text: that is no word on the columns here.
  await adapter.importXfdf(writeXfdf([], { other: [makeJsonElement("quorvel-columns", [])] }));
  expect(currentColumnDefs().columns).toHaveLength(2);
});

test("another program's word on its own file doesn't become the drawing's, where it would break a signature", async () => {
  await openRead();
  const before = adapter.elementsBesideMarkups();
  const other = [makeElement("f", [["href", "contract.pdf"]]), makeElement("ids", [["original", "A1"]])];
  const fields = makeElement(
    "fields",
    [],
    [makeElement("field", [["name", "sum"]], [makeElement("value", [], ["9"])])],
  );
  const tell = vi.fn();
  await adapter.importXfdf(writeXfdf([square("c")], { other, fields }), { undoable: true, tell });
  // The href and the ids of the other program's file must leave no trace, though the markup beside
  // them is taken.
  expect(adapter.elementsBesideMarkups()).toEqual(before);
  expect(tell.mock.calls).toEqual([["Left out: 1 form value of another program."]]);
});

test("what a person loads over newer markups can be taken back", async () => {
  const drawing = await openRead();
  const older = adapter.exportXfdf();
  const newer = drawing.store.update("b", { contents: "Agreed by phone" });
  // Closes the undo step of the update, so that the one undo below takes back the import alone.
  drawing.history?.flush();
  const tell = vi.fn();
  await adapter.importXfdf(older, { undoable: true, tell });
  expect(drawing.store.get("b")?.contents).not.toBe("Agreed by phone");
  expect(tell.mock.calls).toEqual([["1 of them took the place of a newer one: undo brings it back."]]);
  drawing.history?.undo();
  expect(drawing.store.get("b")).toEqual(newer);
});

test("a text that comes before the file's own markups takes none of their looks away", async () => {
  await openRead();
  const text = adapter.exportXfdf();
  const drawing = await open();
  // Now a and b arrive from the text before the file's own reading is through. Their looks must
  // still be found and kept with the drawing.
  await adapter.importXfdf(text);
  await adapter.settleBackgroundWork();
  await vi.waitFor(() => expect(drawing.looks.has("a")).toBe(true));
  // Leaving and showing again builds the looks anew, so this passes only if the drawing itself
  // kept them.
  await inTurn((turn) => adapter.leaveDrawing(turn));
  await inTurn((turn) => adapter.showDrawing(drawing, turn));
  expect(adapter.state.doc?.ownLooks?.drawsOwnLook(drawing.store.get("a")!)).toBe(true);
});
