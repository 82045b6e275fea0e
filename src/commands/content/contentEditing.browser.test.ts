/*
 * Runs the content commands against small PDFs built in memory and reads the result back from the
 * reopened page, so what is checked is what was really written. Each test opens its drawing with
 * openForCommands, drives the stores and commands as the interface would, and finishes with end.
 * The helpers plan, textsOn, textBlock and type build a drawing, list its texts, find one and
 * replace one. The selection, the text editor, the busy mark and the text style live in the shared
 * pageEditStore, so a test that leaves one of them set puts it back itself.
 */
import { openForCommands } from "@app/commands/pages/testCommands";
import { activate } from "@app/drawings/tabs/drawingTabs";
import { undo } from "@app/drawings/undo-timeline/undoing";
import type { ToastChoice } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved, noteChange, tabOf } from "@app/state/drawing/changes";
import { inTurn } from "@app/state/drawing/turns";
import { setSessionPermissions } from "@app/state/engine-access/sessionPermissions";
import { keepTyped } from "@app/state/textEditing";
import { insertTab } from "@app/state/viewer-store/tabList";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { MarkupOf } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { type GeoMeasures, subscribeGeoMeasures } from "@quorvel/annotations/pdf/page-measures/currentGeoMeasures";
import { addPicture } from "@quorvel/editing/content/pictures/pagePictures";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import type { TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { expect, test, vi } from "vitest";
import { runContentCommand } from "./contentCommands";
import { loadPagePaths, openContentHandle, pageObjectsFor } from "./contentHandle";
import {
  arrangeSelected,
  deleteChosenLines,
  recolourChosenLines,
  restyleSelectedText,
} from "./edit-commands/chosenObjects";
import {
  bringBackTyping,
  closeTextEditor,
  followTextEditor,
  noteTyping,
  openNewTextBox,
  openTextEditor,
  typedOn,
} from "./edit-commands/textEditor";
import { commitTextEdit } from "./edit-commands/typedText";
import { saveSelectedImage } from "./picture-and-snip/pictureCommands";
import { copySnip, makePageFromSnip } from "./picture-and-snip/snips";
import { pageEditStore } from "./redaction-marks/pageEditStore";
import { NEW_TEXT_SIZE } from "./tools/draggedBoxes";

const BOX = "0 0 400 300";
const TITLE = "BT /F1 20 Tf 40 250 Td (Ground floor) Tj ET";
/**
 * Two texts, then two horizontal lines at y 100 and y 60. The blue stroke colour is set once and
 * holds for both lines, which loadPagePaths lists as places 0 and 1.
 */
const CONTENT = `${TITLE} BT /F1 12 Tf 40 200 Td (Scale 1:50) Tj ET 0 0 1 RG 40 100 m 200 100 l S 40 60 m 200 60 l S`;

interface PlanOptions {
  readonly content?: string;
  readonly signed?: boolean;
  /** It has a layer "L". */
  readonly layer?: boolean;
}

/** Two sheets. */
function plan({ content = CONTENT, signed = false, layer = false }: PlanOptions = {}): Uint8Array {
  // Both sheets share these resources, so /F1 is the same font object on each. Without the layer
  // there is no object 8, so /Properties must be left out as well.
  const resources = `<< /Font << /F1 6 0 R >> ${layer ? "/Properties << /L 8 0 R >>" : ""} >>`;
  const sheet = (contents: string) => testPage(`/Resources ${resources} /Contents ${contents}`, BOX);
  // The pairs in ByteRange are offset and length: bytes 0 to 4 and 9 to 13. This has the structure
  // of a signature, but its Contents is a single zero byte, so nothing can be verified with it.
  const signature = "/Filter /Adobe.PPKLite /SubFilter /adbe.pkcs7.detached /ByteRange [0 5 9 5] /Contents <00>";
  const objects = {
    3: sheet("5 0 R"),
    4: sheet("7 0 R"),
    5: testStream(content),
    6: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
    7: testStream("BT /F1 12 Tf 40 200 Td (Second sheet) Tj ET"),
  };
  // This branch returns first, so with layer set the signed option has no effect.
  if (layer) {
    const layers = "/OCProperties << /OCGs [8 0 R] /D << /Order [8 0 R] >> >>";
    return testPdf({ ...objects, 8: "<< /Type /OCG /Name (Pipes) >>" }, layers);
  }
  if (!signed) return testPdf(objects);
  // The field's /T is the name by which a save report lists the signature; /V points to the
  // signature dictionary itself.
  const signedField = { 20: "<< /FT /Sig /T (owner) /V 21 0 R >>", 21: `<< /Type /Sig ${signature} >>` };
  return testPdf({ ...objects, ...signedField }, "/AcroForm << /Fields [20 0 R] /SigFlags 3 >>");
}

/** What can be read on a page, from the top. */
async function textsOn(page = 0): Promise<string[]> {
  // The handle has to be open before pageObjectsFor can list anything. The list keeps the order of
  // the page's objects and isn't sorted by height: a text sent to the back comes first, even if it
  // stands lower on the sheet.
  await openContentHandle();
  return pageObjectsFor(page)!.flatMap((object) => (object.kind === "text" ? [object.text] : []));
}

/**
 * Finds a text of the first sheet by its exact content. It is looked up anew each time because a
 * change renumbers the objects, so a block kept from before an edit may no longer match. A missing
 * text comes back as undefined in spite of the type.
 */
async function textBlock(text: string): Promise<TextBlock> {
  await openContentHandle();
  return pageObjectsFor(0)!.find((object): object is TextBlock => object.kind === "text" && object.text === text)!;
}

/**
 * Replaces a text as a person would, keeping its style. The commit is given only the text and
 * style; which block they belong to comes from the editor opened just before. The result tells
 * whether anything was written.
 */
async function type(text: string, into = "Ground floor"): Promise<boolean> {
  const block = await textBlock(into);
  openTextEditor(0, block);
  return commitTextEdit({ text, style: block.style });
}

test("each edit of a text is one step back, and markups and other sheets stay", async () => {
  const { drawing, end } = await openForCommands(plan());
  // Markup pages count from 0, so this note lies on the second sheet, which the edits below don't
  // touch.
  const note = createAnnotation("square", { id: "note", page: 1, box: { x1: 9, y1: 9, x2: 50, y2: 50 }, rotation: 0 });
  drawing.store.add([note]);

  expect(await type("First floor")).toBe(true);
  // restyleSelectedText works on the selection, so the text just written must be chosen again by
  // now, with its new content.
  expect(pageEditStore.get().selected?.object).toMatchObject({ text: "First floor" });
  expect(await restyleSelectedText({ bold: true }, "Bold")).toBe(true);
  expect(pageEditStore.get().selected?.object).toMatchObject({ text: "First floor", style: { bold: true, size: 20 } });
  expect(await type("First floor", "First floor")).toBe(false); // nothing to change
  // Blank text in place of an existing one takes it off the page, and that counts as an edit.
  expect(await type(" ", "Scale 1:50")).toBe(true);
  expect(await textsOn()).toEqual(["First floor"]);

  // Three edits were made; the one that changed nothing added no step. Two undos take back the
  // removal and the bold, and the third the retyping.
  await undo();
  await undo();
  expect((await textBlock("First floor")).style.bold).toBe(false);
  await undo();
  expect(await textsOn()).toEqual(["Ground floor", "Scale 1:50"]);
  expect([drawing.store.get("note")?.page, await textsOn(1)]).toEqual([1, ["Second sheet"]]);
  await end();
});

test("new text stands where its box was drawn, and blank text adds nothing", async () => {
  const { end } = await openForCommands(plan());
  const { textStyle: style } = pageEditStore.get();
  const box = { x1: 220, y1: 120, x2: 380, y2: 180 };
  openNewTextBox(0, box);
  expect(await commitTextEdit({ text: " \n", style })).toBe(false);
  openNewTextBox(0, box);
  // An unusable link doesn't stop the text: it is written without the link, and the toast says so.
  expect(await commitTextEdit({ text: "Añadido Łódź", style: { ...style, link: "not a link" } })).toBe(true);
  expect(appStore.get().toast?.text).toMatch(/^The link was left off/);
  const { bounds } = await textBlock("Añadido Łódź");
  // The left edge must round to 220 exactly. A precision of -1 allows a difference below 5, so the
  // top of the letters may lie a little off the box's top at 180.
  expect([bounds.x1, bounds.y2].map(Math.round)).toEqual([220, expect.closeTo(180, -1)]);
  await end();
});

test("columns that begin with a click go on beside themselves before they leave the sheet", async () => {
  const { end } = await openForCommands(plan());
  const { width, height } = NEW_TEXT_SIZE;
  // A box of exactly the default size, with its top left corner at (200, 280), as a click gives
  // it.
  openNewTextBox(0, { x1: 200, y1: 280 - height, x2: 200 + width, y2: 280 });
  const { textStyle } = pageEditStore.get();
  const style = { ...textStyle, size: 12, vertical: true as const };
  // Thirty characters of size 12 need about 360 units in one column, but only 280 lie between the
  // box's top and the sheet's lower edge. They must therefore break into two columns.
  expect(await commitTextEdit({ text: "\u5b57".repeat(30), style })).toBe(true);
  const { bounds, verticalBox } = await textBlock("\u5b57".repeat(30));
  expect([bounds.y1 > 0, verticalBox?.columns]).toEqual([true, 2]);
  pageEditStore.set({ textStyle }); // the next new text would be vertical, too
  await end();
});

test("what could not be written is in the text field again", async () => {
  // The second text shares the title's baseline and begins at x 200, 160 units after the title's
  // start. The longer title is expected to be refused, not written over it.
  const { drawing, end } = await openForCommands(plan({ content: `${TITLE} BT /F1 20 Tf 200 250 Td (Hall) Tj ET` }));
  expect(await type("Ground floor with the hall")).toBe(false);
  expect(appStore.get().toast?.text).toBe("Not enough room below this paragraph. It was left as it was.");
  expect(pageEditStore.get().editing).toMatchObject({ text: "Ground floor with the hall" });

  // A busy mark set by hand plays the part of other work. The commit must give way, yet keep the
  // newest typing in the editor.
  pageEditStore.set({ busy: "Other work" });
  expect(await commitTextEdit({ text: "Ground", style: pageEditStore.get().editing!.style })).toBe(false);
  expect(pageEditStore.get().editing).toMatchObject({ text: "Ground" });
  // Freed first, or the next commit would be refused for being busy and never reach the lock.
  pageEditStore.set({ busy: null });
  // A lock that denies the "modify" right alone; the cast is needed because it has no other
  // members.
  drawing.lock = { allows: (right: string) => right !== "modify" } as unknown as typeof drawing.lock;
  expect(await commitTextEdit({ text: "Ground", style: pageEditStore.get().editing!.style })).toBe(false);
  expect(appStore.get().toast?.text).toContain("password does not allow changing what its pages show");
  drawing.lock = null;

  openNewTextBox(0, { x1: 20, y1: 20, x2: 220, y2: 60 });
  expect(await commitTextEdit({ text: "漏電", style: pageEditStore.get().textStyle })).toBe(false);
  expect(appStore.get().toast?.text).toMatch(/no face to draw it\). It was not added\.$/);
  expect(pageEditStore.get().editing).toMatchObject({ text: "漏電" });
  // A failed commit leaves its text in the editor, so it is cleared by hand. After four refusals
  // the page must still read as it did at the start.
  pageEditStore.set({ editing: null });
  expect(await textsOn()).toEqual(["Ground floor", "Hall"]);
  await end();
});

test("a drawing that is saved before a text has its turn counts as changed", async () => {
  const { drawing, end } = await openForCommands(plan());
  const block = await textBlock("Ground floor");
  openTextEditor(0, block);
  const writing = commitTextEdit({ text: "Roof", style: block.style });
  await Promise.resolve();
  keepTyped(); // as each save does
  // Read after keepTyped and compared one microtask later, before the writing is awaited: the
  // drawing must count as changed while the text is still waiting, not only once the new page is
  // there.
  const { changes } = drawing;
  await Promise.resolve();
  expect(drawing.changes).toBe(changes + 1);
  expect(await writing).toBe(true);
  await end();
});

test("whoever saves in the middle of a text goes on where they were", async () => {
  const { end } = await openForCommands(plan());
  const block = await textBlock("Ground floor");
  openTextEditor(0, block);
  // The second argument is the caret's place, with which the editor opens again after the write.
  expect(await commitTextEdit({ text: "Roof", style: block.style }, 2)).toBe(true);
  // The block reads "Roof" as well, so the editor is bound to the object as it is after the
  // change, not to the one it was opened on.
  expect(pageEditStore.get().editing).toMatchObject({ text: "Roof", caret: 2, block: { text: "Roof" } });
  pageEditStore.set({ editing: null });
  await end();
});

test("a new text that Escape dropped can be had back", async () => {
  const { drawing, end } = await openForCommands(plan());
  openNewTextBox(0, { x1: 50, y1: 50, x2: 250, y2: 90 });
  noteTyping("Six weeks", pageEditStore.get().textStyle);
  closeTextEditor();
  expect([pageEditStore.get().editing, isUnsaved(drawing)]).toEqual([null, false]);
  // The toast that reports the dropped text carries the action that brings it back.
  (appStore.get().toast!.action as ToastChoice).run();
  expect(pageEditStore.get().editing).toMatchObject({ text: "Six weeks", box: { x1: 50 } });
  // Typing that is still in the editor makes a drawing unsaved, before any commit.
  expect(isUnsaved(drawing)).toBe(true);
  closeTextEditor();
  await end();
});

test("a text that is typed and dropped leaves a saved drawing saved", async () => {
  const { drawing, end } = await openForCommands(plan());
  const block = await textBlock("Ground floor");
  // Gives two answers: whether the drawing is unsaved while text is being typed, and whether it
  // still is once that text is dropped.
  const typeAndDrop = () => {
    openTextEditor(0, block);
    for (const text of ["R", "Ro"]) noteTyping(text, block.style);
    const states = [isUnsaved(drawing)];
    closeTextEditor();
    return [...states, isUnsaved(drawing)];
  };
  expect(typeAndDrop()).toEqual([true, false]);
  // A real change from elsewhere. Dropping the typing may take back only its own mark, so the
  // drawing now stays unsaved: [true, true] instead of [true, false].
  noteChange(drawing);
  expect(typeAndDrop()).toEqual([true, true]);
  await end();
});

test("lines are recoloured and deleted, and texts sent behind them", async () => {
  const { drawing, end } = await openForCommands(plan());
  // Loads the paths again for each choice, since the change before it has renumbered them. The
  // first place becomes the chosen object, the others its extras.
  const choose = async (...places: readonly number[]) => {
    const paths = (await loadPagePaths(0))!;
    const [object, ...extra] = places.map((place) => paths[place]!);
    pageEditStore.set({ path: { page: 0, object: object!, extra } });
  };
  await choose(0);
  expect(await recolourChosenLines({ r: 255, g: 0, b: 0, a: 1 }, "stroke")).toBe(true);
  await choose(0, 1);
  expect(await deleteChosenLines()).toBe(true);
  expect(await loadPagePaths(0)).toEqual([]);
  // One undo brings both lines back, so deleting several is a single step.
  await undo();
  expect(await loadPagePaths(0)).toHaveLength(2);

  pageEditStore.set({ selected: { page: 0, object: await textBlock("Scale 1:50") } });
  expect(await arrangeSelected("back")).toBe(true);
  // What is painted first lies at the back, so the text that was sent there now leads the list.
  expect(await textsOn()).toEqual(["Scale 1:50", "Ground floor"]);
  expect(drawing.store.size).toBe(0);
  await end();
});

test("what stands on a hidden layer can't be chosen", async () => {
  // The second text and the line at y 100 stand between BDC and EMC, on the layer; the title and
  // the line at y 60 don't. Hiding the layer thus takes away one text and one line.
  const content = `${TITLE} /OC /L BDC BT /F1 12 Tf 40 200 Td (Pipes) Tj ET 40 100 m 200 100 l S EMC 40 60 m 200 60 l S`;
  const { end } = await openForCommands(plan({ content, layer: true }));
  const seen = async () => [...(await textsOn()), (await loadPagePaths(0))!.length];
  // The layers reach the store some time after the drawing has opened, so they are waited for.
  await expect.poll(() => appStore.get().pdfLayers.length).toBe(1);
  expect(await seen()).toEqual(["Ground floor", "Pipes", 2]);
  appStore.set(({ pdfLayers }) => ({ pdfLayers: pdfLayers.map((layer) => ({ ...layer, visible: false })) }));
  expect(await seen()).toEqual(["Ground floor", 1]);
  await end();
});

test("the markups of later sheets go along when a snip becomes a sheet, which has the scale of its own", async () => {
  const { adapter, drawing, end } = await openForCommands(plan());
  adapter.setPageScale([1], customScale(1, "cm", 7, "m")!);
  const box = { x1: 9, y1: 9, x2: 50, y2: 50 };
  drawing.store.add([createAnnotation("square", { id: "later", page: 1, box, rotation: 0 })]);
  pageEditStore.set({ snip: { page: 0, rect: { x1: 30, y1: 240, x2: 40, y2: 246 } } });
  expect(await makePageFromSnip()).toBe(true);
  // The new sheet goes in right after the one it was cut from, at index 1. The markup moves from
  // index 1 to 2, while the current page, counted from 1, is 2.
  expect([drawing.pageIds.length, drawing.store.get("later")?.page, appStore.get().page]).toEqual([3, 2, 2]);
  // The new second sheet takes over the 7 of the sheet it was cut from. The former second sheet,
  // now third, had no scale and still has none.
  expect([1, 2, 3].map((page) => appStore.get().scales[page]?.worldValue)).toEqual([7, 7, undefined]);
  await undo();
  expect([drawing.pageIds.length, drawing.store.get("later")?.page]).toEqual([2, 1]);
  await end();
});

test("a sheet that is made of a part of a map is a map, too", async () => {
  const map = "/Subtype /GEO /GPTS [51 0 51.1 0 51.1 0.2 51 0.2] /GCS << /Type /GEOGCS /EPSG 4326 >>";
  const entries = `/VP [<< /Type /Viewport /BBox [0 0 400 300] /Measure << ${map} >> >>]`;
  const { end } = await openForCommands(testDrawing([""], { width: 400, height: 300, pageEntries: entries }));
  const told = vi.fn<(maps: GeoMeasures) => void>();
  const stop = subscribeGeoMeasures(told);
  pageEditStore.set({ snip: { page: 0, rect: { x1: 30, y1: 140, x2: 140, y2: 246 } } });
  expect(await makePageFromSnip()).toBe(true);
  const boxes = Array.from(told.mock.lastCall![0], ([page, [{ bbox }]]) => [page, bbox]);
  // The new sheet's origin is the snip's lower left corner, (30, 140), so the map's box moves by
  // that much: 0 - 30 = -30, 0 - 140 = -140, 400 - 30 = 370 and 300 - 140 = 160. It keeps its full
  // size, though it reaches beyond the new sheet.
  expect(boxes).toEqual([
    [0, [0, 0, 400, 300]],
    [1, [-30, -140, 370, 160]],
  ]);
  stop();
  await end();
});

test("a snip is copied as the person has the sheet before them, turned or not", async () => {
  const { adapter, end } = await openForCommands(plan());
  // Catches what would go to the clipboard, so that the picture can be read back from the call.
  const write = vi.spyOn(navigator.clipboard, "write").mockResolvedValue();
  const copied = async (turn: number) => {
    adapter.engineHandles()!.viewer.setRotation(turn);
    // The snip is 100 wide and 30 high on the page, so a quarter turn of the viewer must make the
    // picture higher than wide.
    pageEditStore.set({ snip: { page: 0, rect: { x1: 30, y1: 240, x2: 130, y2: 270 } } });
    await copySnip();
    const [item] = write.mock.lastCall![0];
    const { width, height } = await createImageBitmap(await item!.getType("image/png"));
    return width > height ? "wide" : "high";
  };
  expect([await copied(0), await copied(90)]).toEqual(["wide", "high"]);
  adapter.engineHandles()!.viewer.setRotation(0);
  // Pasted, it is as large as what it shows is at the scale of the sheet.
  adapter.setPageScale(1, customScale(1, "mm", 50, "mm"));
  await copied(0);
  // Copied at 1:50, 100 units of paper show 5000 of the real thing, which take 5000 / 100 = 50 at
  // the new scale. The height goes from 30 to 15 in the same way.
  adapter.setPageScale(1, customScale(1, "mm", 100, "mm"));
  await adapter.placeImageAsStamp(await write.mock.lastCall![0][0]!.getType("image/png"));
  const [{ box }] = adapter.requireMarkupEngine().selection.annotations as MarkupOf<"stamp">[];
  expect([box.x2 - box.x1, box.y2 - box.y1]).toEqual([expect.closeTo(50), expect.closeTo(15)]);
  write.mockRestore();
  await end();
});

test("a picture of the page is saved as a file, unless the session's owner forbids copies", async () => {
  const { drawing, end } = await openForCommands(plan());
  const dot = new OffscreenCanvas(4, 2);
  dot.getContext("2d")!.fillRect(0, 0, 4, 2);
  const data = new Uint8Array(await (await dot.convertToBlob()).arrayBuffer());
  const place = { x1: 300, y1: 100, x2: 340, y2: 120 };
  // Puts the picture in through the same command frame as other edits, which reopens the drawing;
  // the handle is then opened again to list it.
  await runContentCommand("Add image", (document) => addPicture(document, 0, { type: "png", data }, place));
  await openContentHandle();
  const object = pageObjectsFor(0)!.find(({ kind }) => kind === "image")!;
  pageEditStore.set({ selected: { page: 0, object } });
  const saved = async () => {
    // Cleared first, so that a message from an earlier attempt can't pass for this one.
    appStore.set({ toast: null });
    await saveSelectedImage();
    return appStore.get().toast?.text.startsWith("Picture saved as a PNG file.") ?? false;
  };
  setSessionPermissions(drawing, { saveCopy: false, print: true, markupAlert: false });
  expect(await saved()).toBe(false);
  setSessionPermissions(drawing, null);
  expect(await saved()).toBe(true);
  await end();
});

test("a save tells which signatures an edit breaks, and keeps the signed file", async () => {
  const signed = plan({ signed: true });
  const { adapter, drawing, end } = await openForCommands(signed);
  // Makes the signed bytes the drawing's file on disk, so the save has an original to keep.
  drawing.disk = { bytes: signed, plain: signed, from: signed };
  expect(await type("First floor")).toBe(true);
  const { bytes, breaks } = await adapter.savePdfReport();
  expect(breaks).toEqual(["owner"]);
  // The saved file must begin with the signed one, byte for byte, so the edit can only have been
  // appended after it.
  expect(signed.every((byte, place) => byte === bytes[place])).toBe(true);
  await end();
});

test("a text that was half changed at a crash takes the place of the old one, though another drawing is in front", async () => {
  const { adapter, drawing, end } = await openForCommands(plan());
  const block = await textBlock("Ground floor");
  openTextEditor(0, block);
  noteTyping("Roof", block.style);
  // Taken before the editor closes, because closing drops the typing. It plays the part of what is
  // recovered after a crash.
  const typed = typedOn(drawing)!;
  closeTextEditor();
  const other = await inTurn((turn) => adapter.open(plan({ content: TITLE }), "other.pdf", turn));

  await bringBackTyping(drawing, typed);
  // With another drawing in front no editor may open; the typing waits on its own drawing.
  expect([pageEditStore.get().editing, typedOn(drawing)]).toEqual([null, typed]);
  const { tabs } = viewerStore.get();
  // Both drawings need a tab before one can be activated. The earlier tabs are kept and put back
  // at the end.
  viewerStore.set({ tabs: [drawing, other].reduce((list, one) => insertTab(list, tabOf(one)), tabs) });
  await activate(drawing.id);
  followTextEditor(drawing);
  await vi.waitFor(() => {
    // The editor holds the recovered text but is bound to the old block, so a commit would replace
    // that text and not add a second one.
    expect(pageEditStore.get().editing).toMatchObject({ text: "Roof", block: { text: "Ground floor" } });
  });
  closeTextEditor();
  viewerStore.set({ tabs });
  await end();
});
