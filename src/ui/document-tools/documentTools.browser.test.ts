/*
 * Runs the document commands and their dialogs against a real engine in the browser. Before each
 * test a two-page drawing with three squares, a foreign polygon and a script is opened, and
 * afterwards it is closed. The tests then call a command or press the buttons of a mounted dialog,
 * and compare the ids of the markups left, the last toast and the saved bytes. Undo is part of
 * many checks, since a command has to come back in one step. Tests that replace browser functions
 * or layers put them back themselves.
 */
import { readSheetTitleBlock } from "@app/adapter/documents/readers/sheetTitleBlock";
import type { Adapter } from "@app/adapter/engine/adapter";
import { setActionLists } from "@app/commands/document-tools/action-lists/actionLists";
import { runActionOnOpenDrawing } from "@app/commands/document-tools/batch-runner/runOnOpenDrawing";
import { pdfaOpenDrawing } from "@app/commands/document-tools/commands/archiving";
import { combineFiles, openFileForCombine } from "@app/commands/document-tools/commands/combining";
import { flattenOpenDrawing } from "@app/commands/document-tools/commands/flattening";
import { makePortfolio } from "@app/commands/document-tools/commands/portfolios";
import { sanitiseOpenDrawing } from "@app/commands/document-tools/commands/sanitising";
import { standardFonts } from "@app/commands/document-tools/commands/standardFonts";
import {
  docToolDialog,
  openDocToolDialog,
  openFileToolDialog,
  openPressDialog,
} from "@app/commands/document-tools/commands/toolDialogs";
import { encryptInWorker } from "@app/commands/document-tools/encryption";
import { newStep, type StepKind, type StepOptions, toolByKind } from "@app/commands/document-tools/steps/stepTools";
import { setMarkupLayers } from "@app/commands/markup-and-view/layers";
import { openDocumentIsSigned } from "@app/commands/pages/command-frame/changeDrawing";
import { openForCommands } from "@app/commands/pages/testCommands";
import { keepCopy } from "@app/drawings/exporting/keepCopy";
import { undo } from "@app/drawings/undo-timeline/undoing";
import { openSecurityDialog } from "@app/forms/document-security/securityDialog";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { answerPassword, pendingPassword } from "@app/state/engine-access/passwordPrompt";
import { setSessionPermissions } from "@app/state/engine-access/sessionPermissions";
import { columnDefsOfDrawing, setColumnDefs } from "@app/state/panel-stores/columnDefs";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { type PdfAReport, preflight } from "@quorvel/editing/pages/files/document-facts/preflight";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import type { StampKind } from "@quorvel/editing/pages/output/stamps/stampSpec";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { DEFAULT_PERMISSIONS } from "@quorvel/pdf/security/password-protection/permissions";
import { unzipSync } from "fflate";
import { createElement } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { DocumentToolDialogs } from "./menu/DocumentToolDialogs";
import { saveSplitCopy } from "./split/splitCopies";
import {
  addStampsCommand,
  lostStampsText,
  placedBates,
  placedHeader,
  placedWatermark,
  removeStampsCommand,
  stampedPages,
} from "./stamps/stampCommands";
import { stampDialog } from "./stamps/stampDialog";

let adapter: Adapter;
let host: HTMLElement;
/**
 * Asks the drawing for the pages that carry such a stamp, so it also notices what undo has taken
 * away.
 */
const hasStamps = async (kind: StampKind) => (await stampedPages(kind)).length > 0;
let drawing: Drawing;
let end: () => Promise<void>;
/** Another program's markup, without a look in its file. */
const THEIRS = "<< /Type /Annot /Subtype /Polygon /NM (theirs) /Rect [1 1 9 9] /Vertices [1 1 9 9 1 9] >>";
/**
 * Object 3 is the first page, with the foreign polygon, and object 4 the second. The script that
 * runs on opening is what the sanitising and print checks look for. Tests share these bytes, so
 * they must not be changed in place.
 */
const plan = testPdf({ 3: testPage(`/Annots [${THEIRS}]`), 4: testPage() }, "/OpenAction << /S /JavaScript /JS (1) >>");

beforeEach(async () => {
  ({ adapter, host, drawing, end } = await openForCommands(plan));
  // Page indices count from 0: "a" and "hidden" go on the first page next to the polygon, "b"
  // alone on the second. The ids are fixed so that the tests can name what is left.
  for (const [id, page] of [
    ["a", 0],
    ["hidden", 0],
    ["b", 1],
  ] as const) {
    const square = createAnnotation(
      "square",
      { page, box: { x1: 10, y1: 10, x2: 90, y2: 90 }, rotation: 0 },
      { idGenerator: () => id },
    );
    drawing.store.add([id === "hidden" ? { ...square, flags: { ...square.flags, hidden: true } } : square]);
  }
  // Closes the history entry for the squares. Otherwise a test's first undo could take the set-up
  // back along with the command.
  adapter.engineHandles()?.markup?.history.flush();
});
afterEach(() => end());

/**
 * Sorted, because the order in the store may change with undo and would make the comparisons
 * depend on it.
 */
const marks = () =>
  drawing.store
    .all()
    .map(({ id }) => id)
    .sort()
    .join(" ");
const toast = () => appStore.get().toast?.text;

test("flattening takes only the markups that it has drawn", async () => {
  const choice = { markups: true, fields: true, allowSigned: false };
  // On the first page the square "a" and the polygon are drawn, which makes the 2 items of the
  // message. The hidden square is kept and mentioned, and "b" is out of scope.
  expect(await flattenOpenDrawing({ ...choice, scope: "current" })).toBe(true);
  expect([marks(), toast()]).toEqual([
    "b hidden",
    "Flattened 2 items into 1 page. 1 hidden markup stayed, and others can show it",
  ]);
  expect(await flattenOpenDrawing({ ...choice, scope: "all" })).toBe(true);
  expect(marks()).toBe("hidden");
  // Having nothing to do still counts as success, so the dialog would close. It leaves no undo
  // step: the two undos below are enough to bring back both earlier flattenings.
  expect(await flattenOpenDrawing({ ...choice, scope: "all" })).toBe(true);
  expect(toast()).toBe("Nothing to flatten");
  await undo();
  await undo();
  expect(marks()).toBe("a b hidden theirs");

  // What is on a hidden layer stays there, out of sight.
  drawing.store.update("b", { data: { layer: "Internal" } });
  const { layers } = appStore.get();
  adapter.setLayers([...layers, { name: "Internal", visible: false, locked: false }]);
  expect(await flattenOpenDrawing({ ...choice, scope: "all" })).toBe(true);
  const { flags } = drawing.store.get("b")!;
  // The square itself must not become hidden. It was out of sight because of its layer, and
  // showing the layer has to bring it back.
  expect([marks(), flags.hidden]).toEqual(["b hidden", false]);
  adapter.setLayers(layers);
});

test("a custom tool changes the drawing in one step, takes only markups that it has drawn, and names what fails", async () => {
  const step = (kind: StepKind, options?: StepOptions) => newStep(toolByKind(kind)!, options);
  // The four lists cover a step that is skipped, a step that comes after another that clears the
  // drawing, a step that fails, and no steps at all.
  setActionLists([
    { id: "issue", name: "Issue", steps: [step("bates"), step("flatten"), step("replaceText")] },
    { id: "clean", name: "Clean", steps: [step("watermark"), step("sanitise")] },
    { id: "fails", name: "Fails", steps: [step("flatten"), step("replaceText", { find: "x".repeat(201) })] },
    { id: "none", name: "None", steps: [] },
  ]);
  // The text step has nothing to look for and is passed over, yet the action succeeds with 2 of 3
  // steps.
  expect(await runActionOnOpenDrawing("issue")).toBe(true);
  expect([marks(), toast()]).toEqual(["hidden", "Issue: 2 of 3 steps done. Change text: No text to find"]);
  expect(await hasStamps("Bates")).toBe(true);
  // One undo takes back both the numbers and the flattening, which shows that the action made a
  // single entry.
  await undo();
  expect(marks()).toBe("a b hidden theirs");
  expect(await hasStamps("Bates")).toBe(false);

  // The search text is 201 characters long, one over the limit. Flattening came before it in the
  // list, but its result isn't kept when a later step fails.
  expect(await runActionOnOpenDrawing("fails")).toBe(false);
  expect(toast()).toContain("Fails failed: Change text: At most 200 characters");
  expect(marks()).toBe("a b hidden theirs");
  expect(await runActionOnOpenDrawing("none")).toBe(false);
  expect(toast()).toBe("None has no steps");
  expect(await runActionOnOpenDrawing("clean")).toBe(true);
  // Sanitising takes the markups, the hidden one included, but the watermark from the step before
  // it stays, as it is page content and not a markup.
  expect([marks(), await hasStamps("Watermark")]).toEqual(["", true]);
  await undo();

  // Presses Cancel as soon as a toast offers it, which is while the action is running. The
  // subscription has to end before the next toast is read or other tests run.
  const stop = appStore.subscribe(() => {
    const action = appStore.get().toast?.action;
    if (action?.label === "Cancel" && "run" in action) action.run();
  });
  expect(await runActionOnOpenDrawing("issue")).toBe(false);
  stop();
  expect([marks(), toast()]).toEqual(["a b hidden theirs", "Issue was cancelled. The drawing is as it was."]);
  setActionLists([]);
});

test("a portfolio opens as a drawing that is not saved yet", async () => {
  const files = [{ name: "notes.txt", data: new Uint8Array(3), folder: "Office/Site" }];
  expect(await makePortfolio(files)).toBe(true);
  // A name alone doesn't make it a saved file: the result has to count as unsaved so that closing
  // it can warn.
  expect([frontDrawing()?.name, isUnsaved(frontDrawing()!)]).toEqual(["Portfolio.pdf", true]);
  expect(await makePortfolio([])).toBe(false);
  expect(toast()).toBe("PDF portfolio failed: Choose at least one file for the portfolio.");
});

const ALL = { metadata: true, markups: true, attachments: true, scripts: true, layers: true, hiddenText: true };
const CHOICES = { ...ALL, overlapping: true, outsidePage: true, forms: true, bookmarks: true, links: true };

test("hidden information is gone from what is saved next", async () => {
  // The constant stands for column settings, which are stored in the file along with the markups.
  // The checks below follow it through saving, undo and a second round.
  setColumnDefs({ columns: [], constants: [{ name: "Margin", value: 1.35 }], filters: [] });
  // With markups left out the script goes and the four markups stay. The second call then finds
  // all four, the hidden one among them.
  expect(await sanitiseOpenDrawing({ ...CHOICES, markups: false }, false)).toMatchObject({ removed: { scripts: 1 } });
  expect(marks()).toBe("a b hidden theirs");
  expect(await sanitiseOpenDrawing(CHOICES, false)).toMatchObject({ removed: { markups: 4 } });
  expect([marks(), drawing.disk]).toEqual(["", null]);
  // Looks into freshly saved bytes, because an empty store alone wouldn't prove that the
  // annotations and the column settings are out of the file.
  const saved = await loadPdf((await adapter.savePdfReport()).bytes);
  expect(saved.getPages().map(({ node }) => node.Annots()?.size() ?? 0)).toEqual([0, 0]);
  expect(`${saved.catalog}`).not.toContain("Margin");
  await undo();
  const constants = () => columnDefsOfDrawing().constants.length;
  expect(constants()).toBe(1);

  // The second round begins without markups in the store, to show that the constants follow the
  // choice about markups and not their number.
  drawing.store.clear();
  adapter.setDocumentBytes(plan); // with its script
  expect(await sanitiseOpenDrawing({ ...CHOICES, markups: false }, false)).toMatchObject({ removed: { scripts: 1 } });
  expect(constants()).toBe(1); // set up before the first markup is drawn
  expect(await sanitiseOpenDrawing(CHOICES, false)).not.toBeNull();
  expect(constants()).toBe(0);
});

test("a converted drawing keeps to the standard when it is saved, unless hidden markups break it again", async () => {
  // Reduces a report to the ids of the rules that failed, so that an expected fault can be named
  // exactly.
  const broken = ({ rules }: PdfAReport) => rules.filter(({ pass }) => !pass).map(({ id }) => id);
  // The polygon has no appearance stream, which PDF/A asks for. With it gone, the hidden square is
  // the one fault to expect.
  drawing.store.remove(["theirs"]);
  const outcome = await pdfaOpenDrawing("2b", false);
  // The conversion itself succeeds although the report still has a failed rule: the hidden flag on
  // a markup is not allowed by the standard, and the markup isn't thrown away for it.
  expect([outcome?.ok, outcome && broken(outcome.report)]).toEqual([true, ["annot-flags"]]);
  const savedFaults = async () => {
    const { bytes } = await adapter.savePdfReport();
    return broken(await preflight(bytes, "2b", { fonts: await standardFonts() }));
  };
  // Saving writes the hidden square again, and the file then loses its mark of conformance in the
  // metadata as well.
  expect(await savedFaults()).toEqual(["metadata", "annot-flags"]);
  drawing.store.remove(["hidden"]);

  drawing.store.update("b", { data: { layer: "Internal" } });
  const { layers } = appStore.get();
  setMarkupLayers([...layers, { name: "Internal", visible: false, locked: false }]);
  const onHiddenLayer = await pdfaOpenDrawing("2b", false);
  // A markup on a layer that is switched off breaks the same rule as one that is hidden by itself.
  expect(onHiddenLayer && broken(onHiddenLayer.report)).toEqual(["annot-flags"]);
  setMarkupLayers(layers);

  expect((await pdfaOpenDrawing("2b", false))?.report.pass).toBe(true);
  // With the layers back and the hidden square removed, a later save keeps to the standard, not
  // just the bytes made by the conversion.
  expect(await savedFaults()).toEqual([]);
});

test("after a conversion the print check speaks of the converted drawing", async () => {
  const root = createRoot(host.appendChild(document.createElement("div")));
  root.render(createElement(DocumentToolDialogs));
  openDocToolDialog("PdfA");
  const scripts = page.getByRole("list", { name: "Print check" }).getByText("No JavaScript");
  // Read anew at each call, as the list is drawn again after the conversion and an element kept
  // from before could be out of date.
  const mark = () => scripts.element().closest("li")?.className;
  await page.getByRole("button", { name: "Check", exact: true }).click();
  await vi.waitFor(() => expect(mark()).toBe("fail"));
  await page.getByRole("button", { name: "Convert", exact: true }).click();
  // The check isn't pressed a second time. The conversion has to refresh the list by itself, or it
  // would go on reporting the removed script.
  await vi.waitFor(() => expect(mark()).toBe("pass"));
  openDocToolDialog(null);
  root.unmount();
});

test.each([
  ["Cancel", "PDF/A", () => openDocToolDialog("PdfA")],
  ["Escape", "PDF/X-4", () => openPressDialog("x4")],
])("%s stops the conversion of the %s dialog, and the drawing is as it was", async (way, standard, open) => {
  const { bytes } = drawing;
  const root = createRoot(host.appendChild(document.createElement("div")));
  root.render(createElement(DocumentToolDialogs));
  open();
  const convert = page.getByRole("button", { name: "Convert", exact: true });
  await expect.element(convert).toBeEnabled();
  // A direct click on the element returns at once, so the way out follows while the conversion is
  // still running. A click through the page object would wait in between.
  (convert.element() as HTMLElement).click();
  if (way === "Escape") await userEvent.keyboard("{Escape}");
  else (page.getByRole("button", { name: way }).element() as HTMLElement).click();
  await vi.waitFor(() => expect(toast()).toBe(`${standard} was cancelled. The drawing is as it was.`));
  // Compares identity and not content: the drawing must still hold the very same array, which a
  // rebuilt copy with equal bytes would not satisfy.
  expect(drawing.bytes).toBe(bytes);
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  root.unmount();
});

test("stamps are added, replaced and removed", async () => {
  const watermark = { kind: "Watermark", text: "DRAFT", pages: { range: "2" } } as const;
  // Removing what isn't there succeeds and says so, and doesn't count as a failure.
  expect([await hasStamps("Watermark"), await removeStampsCommand("Watermark", false), toast()]).toEqual([
    ...[false, true],
    "No watermark to remove",
  ]);
  expect([await addStampsCommand(watermark, false), await hasStamps("Watermark"), marks()]).toEqual([
    ...[true, true],
    "a b hidden theirs",
  ]);
  // The stamp is on page 2. Moving it to page 1 loses one sheet, pages 1-2 still cover it, and
  // page 7 doesn't exist in a drawing of two pages, so that command does nothing to warn about.
  const lost = ["1", "1-2", "7"].map((range) => lostStampsText({ ...watermark, pages: { range } }, [2]));
  expect(lost).toEqual(["Watermark on 1 other sheet will be removed.", "", ""]);
  expect(await addStampsCommand({ ...watermark, pages: { range: "7" } }, false)).toBe(false);
  // One undo is enough, so the refused call for page 7 left no entry of its own.
  await undo();
  expect(await hasStamps("Watermark")).toBe(false);
});

test("the numbers of a drawing go on as they are when they are updated", async () => {
  const margins = { top: 36, bottom: 36, left: 36, right: 36 };
  const numbers = { kind: "Bates", prefix: "A-", digits: 3, start: 101, position: "top-left", margins } as const;
  // The numbers are put on page 2 alone, to see whether the update keeps the range or spreads to
  // the whole drawing.
  expect(await addStampsCommand({ ...numbers, pages: { range: "2" } }, false)).toBe(true);
  const root = createRoot(host.appendChild(document.createElement("div")));
  root.render(createElement(DocumentToolDialogs));
  stampDialog.show("Bates");
  const update = page.getByRole("button", { name: "Update" });
  // The button is enabled once the numbers in the drawing have been read into the fields. Typing
  // before that is a case for another test.
  await expect.element(update).toBeEnabled();
  await page.getByLabelText("Start number").fill("201");
  await update.click();
  await vi.waitFor(() => expect(stampDialog.get().open).toBeNull());
  // The start is the one value that was typed. Prefix, digits, position and page come from the
  // stamps themselves.
  expect(await placedBates()).toMatchObject({
    numbering: { prefix: "A-", digits: 3, start: 201 },
    position: "top-left",
    pages: [2],
  });
  root.unmount();
});

test("an update changes nothing of a header or a watermark but what the person changes", async () => {
  const margins = { top: 72, bottom: 72, left: 18, right: 18 };
  // Page and count codes have to come back as codes. If the dialog read the stamped text instead,
  // an update would freeze them as plain numbers.
  const texts = { "top-left": "Block A", "bottom-centre": "Page <<1>> of <<n>>" };
  const look = { font: "Times-Roman", size: 14, colour: [1, 0, 0], opacity: 0.5 } as const;
  const pages = { range: "2" };
  expect(await addStampsCommand({ kind: "Header", texts, margins, look, pages }, false)).toBe(true);
  const mark = { text: "AS BUILT", rotation: 30, behind: true };
  expect(await addStampsCommand({ kind: "Watermark", ...mark, look, pages }, false)).toBe(true);
  const root = createRoot(host.appendChild(document.createElement("div")));
  root.render(createElement(DocumentToolDialogs));
  // Goes through the dialog as a person would, changing one field. Waiting until the dialog is
  // closed makes sure that the new stamps are in place before they are read back.
  const update = async (kind: StampKind, label: string, value: string) => {
    stampDialog.show(kind);
    const button = page.getByRole("button", { name: "Update" });
    await expect.element(button).toBeEnabled();
    await page.getByLabelText(label).fill(value);
    await button.click();
    await vi.waitFor(() => expect(stampDialog.get().open).toBeNull());
  };
  await update("Header", "Footer right", "Rev 2");
  expect(await placedHeader()).toMatchObject({
    texts: { ...texts, "bottom-right": "Rev 2" },
    margins,
    look,
    pages: [2],
  });
  await update("Watermark", "Rotation", "60");
  // The option goes in as "behind" and is read back as "isBehind". Text, look and page were not
  // touched and must not fall back to the dialog's defaults.
  expect(await placedWatermark()).toMatchObject({ text: "AS BUILT", rotation: 60, isBehind: true, look, pages: [2] });
  root.unmount();
});

test("what is typed while a big drawing is still being read for its Bates numbers stays, and the rest is filled in", async () => {
  const margins = { top: 36, bottom: 36, left: 36, right: 36 };
  const numbers = { kind: "Bates", prefix: "A-", digits: 3, start: 101, position: "top-left", margins } as const;
  expect(await addStampsCommand(numbers, false)).toBe(true);
  let endReading = () => {};
  const reading = new Promise<void>((resolve) => {
    endReading = resolve;
  });
  // Holds the reading open until endReading is called, which imitates a big drawing without
  // needing one.
  vi.spyOn(adapter, "settleBackgroundWork").mockReturnValue(reading);
  const root = createRoot(host.appendChild(document.createElement("div")));
  root.render(createElement(DocumentToolDialogs));
  stampDialog.show("Bates");
  const prefix = page.getByLabelText("Prefix");
  await expect.element(prefix).toHaveFocus();
  // The fields can be used before the reading is over, as endReading hasn't been called yet. Keys
  // typed any sooner might not reach the prefix.
  await vi.waitFor(() => expect(document.querySelector("dialog[data-reading]")).toBeNull(), 5000);
  await userEvent.keyboard("B-");
  endReading();
  await expect.element(page.getByRole("button", { name: "Update" })).toBeEnabled();
  const fields = [page.getByLabelText("Position"), prefix, page.getByLabelText("Start number")];
  const values = fields.map((field) => (field.element() as HTMLInputElement).value);
  // The prefix was touched and keeps "B-", though the drawing has "A-". The other two were not
  // touched and take the values that were read.
  expect(values).toEqual(["top-left", "B-", "101"]);
  stampDialog.show(null);
  root.unmount();
});

test("a number that was stamped on a sheet isn't the sheet's own", async () => {
  const margins = { top: 9, bottom: 9, left: 9, right: 9 };
  // Gives "A-101" in the bottom right corner, which looks just like a sheet number in the place of
  // a title block.
  const numbers = { kind: "Bates", prefix: "A-", digits: 3, start: 101, position: "bottom-right", margins } as const;
  expect(await addStampsCommand(numbers, false)).toBe(true);
  const handles = adapter.engineHandles()!;
  // Proves first that the stamp is in the text of the page; without this, the null below could
  // simply mean that nothing was stamped.
  expect((await handles.text!.get(0)).text).toContain("A-101");
  expect((await readSheetTitleBlock(handles.backend, 0))?.number).toBeNull();
});

test("each part of a split copy is a file of its own", async () => {
  let saved: Promise<ArrayBuffer> | undefined;
  // A plain function and not an arrow, because "this" is the link that was clicked. The file is
  // fetched right here, as its address may be withdrawn after the click.
  const click = vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(function (this: HTMLAnchorElement) {
    expect(this.download).toBe("plan (split).zip");
    saved = fetch(this.href).then((file) => file.arrayBuffer());
  });
  const bates = { prefix: "P", start: 7, digits: 2 };
  expect(await saveSplitCopy({ kind: "pages", every: 1 }, { bates })).toEqual({ ok: true, parts: 2, oversize: 0 });
  click.mockRestore();
  const files = unzipSync(new Uint8Array((await saved)!));
  // The numbering starts at 7 with two digits and goes on from part to part, so the second page
  // becomes P08.
  expect(Object.keys(files)).toEqual(["P07.pdf", "P08.pdf"]);
  const annotations = (await loadPdf(files["P08.pdf"])).getPages().map(({ node }) => node.Annots()?.size());
  // Page 2 carries only the square "b". The markups of the first page must not travel along in the
  // other part.
  expect(annotations).toEqual([1]);
  // The drawing has no bookmarks, so there is nothing to split at, and the result is a refusal
  // instead of one whole part.
  expect(await saveSplitCopy({ kind: "bookmarks" })).toMatchObject({ ok: false });
});

test("a drawing that got its sheet index can be split again, with all its pages and what was typed", async () => {
  const counts: Promise<number>[] = [];
  const click = vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(function (this: HTMLAnchorElement) {
    counts.push(fetch(this.href).then(async (file) => pagesIn(new Uint8Array(await file.arrayBuffer()))));
  });
  // Looks the part up by the typed name, so the test also fails if that name is lost between the
  // two splits.
  const pagesIn = async (zip: Uint8Array) => (await loadPdf(unzipSync(zip)["All sheets.pdf"])).getPageCount();
  const root = createRoot(host.appendChild(document.createElement("div")));
  root.render(createElement(DocumentToolDialogs));
  openSecurityDialog("Split");
  await page.getByText("Discipline (from the title block)").click();
  const split = page.getByRole("button", { name: "Split", exact: true });
  await page.getByLabelText("File name for Unsorted").fill("All sheets");
  await page.getByText("Add the index page at the start of this set").click();
  await split.click();
  // The third page is the index, inserted after the files have been written. The second split must
  // wait for it.
  await vi.waitFor(() => expect(drawing.pageIds).toHaveLength(3));
  await split.click();
  await vi.waitFor(() => expect(counts).toHaveLength(2));
  click.mockRestore();
  // The first file was cut before the index went in and has 2 pages. The second has 3, so the
  // sheets were read again after the change of pages.
  expect(await Promise.all(counts)).toEqual([2, 3]);
  openSecurityDialog(null);
  root.unmount();
});

test("Return in the target size makes the file smaller", async () => {
  const root = createRoot(host.appendChild(document.createElement("div")));
  root.render(createElement(DocumentToolDialogs));
  openFileToolDialog({ kind: "reduce" });
  const target = page.getByLabelText("Target size (MB)");
  // A target of 0 can't be reached, and Return on it must leave the dialog open and the field
  // usable for the next value.
  await target.fill("0");
  await userEvent.keyboard("{Enter}");
  await target.fill("5");
  await userEvent.keyboard("{Enter}");
  await expect.element(page.getByRole("button", { name: "Close" }).last()).toBeVisible();
  // The offer to reduce gives way to Close when the work is done, so its absence shows that Return
  // has really started it.
  await expect.element(page.getByRole("button", { name: "Reduce" })).not.toBeInTheDocument();
  openFileToolDialog(null);
  root.unmount();
});

test("a split ends with its dialog, and says so", async () => {
  const click = vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(() => {});
  const root = createRoot(host.appendChild(document.createElement("div")));
  root.render(createElement(DocumentToolDialogs));
  openSecurityDialog("Split");
  const split = page.getByRole("button", { name: "Split", exact: true });
  await expect.element(split).toBeEnabled();
  // Both clicks happen in one go, so Cancel arrives while the split is still under way.
  for (const button of [split, page.getByRole("button", { name: "Cancel" })]) (button.element() as HTMLElement).click();
  await vi.waitFor(() => expect(toast()).toBe("Split was cancelled. Nothing was saved."));
  expect(click).not.toHaveBeenCalled();
  click.mockRestore();
  root.unmount();
});

test("files are joined to a drawing that is not saved yet, one of them with its password", async () => {
  const passwords = { openPassword: "key", permissionsPassword: "", permissions: DEFAULT_PERMISSIONS };
  // Hands over a copy, since the plan itself is opened again by this test and later ones.
  const locked = await encryptInWorker(plan.slice(), { kind: "passwords", ...passwords });
  const lockedFile = new File([locked as BlobPart], "locked.pdf");
  // Null is a person closing the prompt, which ends the matter at once. Wrong answers are allowed
  // three times.
  for (const [answers, reason] of [
    [[null], "locked.pdf needs a password, so it was not added."],
    [["a", "b", "c"], "locked.pdf was not added: the password was wrong three times."],
  ] as const) {
    // The expectation is attached before the answers are given, so that the rejection has a
    // handler when it comes.
    const refused = expect(openFileForCombine(lockedFile, 0)).rejects.toThrow(reason);
    for (const [wrong, answer] of answers.entries()) {
      // Tells the prompts apart: the first doesn't speak of a wrong password, those after it do.
      // Waiting for this keeps an answer from going to the previous prompt.
      await vi.waitFor(() => expect(pendingPassword()?.incorrect).toBe(wrong > 0));
      answerPassword(answer);
    }
    await refused;
  }
  const reading = openFileForCombine(lockedFile, 1);
  for (const password of ["no", "key"]) {
    await vi.waitFor(() => expect(pendingPassword()?.incorrect).toBe(password === "key"));
    answerPassword(password);
  }
  const sources = [await reading, await openFileForCombine(new File([plan as BlobPart], "plan.pdf"), 2)];
  expect(sources.map(({ pages }) => pages)).toEqual([2, 2]);
  // A proper PDF with an empty page tree, so it is refused for having no pages and not for being
  // unreadable.
  const empty = new TestFile();
  empty.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  empty.object(2, "<< /Type /Pages /Kids [] /Count 0 >>");
  const without = empty.table([1, 2], "/Size 3 /Root 1 0 R").bytes() as BlobPart;
  await expect(openFileForCombine(new File([without], "none.pdf"), 3)).rejects.toThrow("none.pdf has no pages");
  await expect(openFileForCombine(new File(["text"], "notes.txt"), 3)).rejects.toThrow(
    "notes.txt could not be read as a PDF.",
  );
  expect(await combineFiles(sources)).toBe(true);
  const combined = frontDrawing()!;
  // Two pages from each file make 4. The result has no place on the disk yet, and the message says
  // that the password of one source wasn't carried over.
  expect([combined.name, combined.pageIds.length, isUnsaved(combined), combined.disk, toast()]).toEqual([
    ...["Combined.pdf", 4, true, null],
    "Combined 2 files. The combined file has no password",
  ]);
});

test("in the desktop window a large result goes to the disk with its scales and all its markups", async () => {
  // Only page 2 gets a scale, so the joined file shows whether scales move along with their pages.
  adapter.setPageScale(2, customScale(1, "mm", 7, "mm"));
  const scaled = new File([(await adapter.savePlainPdf()) as BlobPart], "scaled.pdf");
  const parts: Uint8Array[] = [];
  const streamSave = {
    begin: async () => ({ id: "1", name: "All.pdf" }),
    // Collects the pieces in order and answers true, since push returns the new length, which is
    // at least 1.
    append: async (_: string, part: Uint8Array) => parts.push(part) > 0,
    end: async () => ({ name: "All.pdf" }),
  };
  vi.stubGlobal("quorvelDesktop", { streamSave, tokenOf: async () => null });
  // The size is made up. The file is small, but a large figure sends the result to the disk piece
  // by piece instead of opening it.
  const source = { ...(await openFileForCombine(scaled, 1)), size: 40_000_000 };
  expect([await combineFiles([source, source]), toast()]).toEqual([true, "Combined 2 files into All.pdf"]);
  vi.unstubAllGlobals();
  const whole = new Uint8Array(await new Blob(parts as BlobPart[]).arrayBuffer());
  drawing = await inTurn((turn) => adapter.open(whole, "All.pdf", turn));
  // The markups of the file are read after it has opened, so counting them sooner could give too
  // few.
  await vi.waitFor(() => expect(drawing.ownMarkups).toBe("read"));
  // The same source is joined twice: four markups become 8, and the scale of page 2 is found again
  // on page 4.
  expect([drawing.store.all().length, Object.keys(appStore.get().scales)]).toEqual([8, ["2", "4"]]);
});

test("the desktop window keeps no copy that the person doesn't save, or the session's owner forbids", async () => {
  // Null is what the desktop window answers when the person closes the save window without
  // choosing a place.
  const saveAs = vi.fn(async (): Promise<{ name: string } | null> => null);
  vi.stubGlobal("quorvelDesktop", { saveAs });
  expect(await saveSplitCopy({ kind: "pages", every: 1 })).toEqual({ ok: false, reason: "The parts were not saved." });
  expect(saveAs.mock.lastCall).toMatchObject([expect.any(Uint8Array), "plan (split).zip", "zip", null, false]);
  saveAs.mockReset().mockResolvedValue({ name: "copy.pdf" });
  setSessionPermissions(drawing, { saveCopy: false, print: true, markupAlert: false });
  // The empty list of calls matters as much as the null: with copies forbidden, the person isn't
  // even asked for a place. The reset above has cleared the calls from the split.
  expect([await keepCopy(drawing, plan, "copy.pdf"), saveAs.mock.calls]).toEqual([null, []]);
  setSessionPermissions(drawing, null);
  expect(await keepCopy(drawing, plan, "copy.pdf")).toMatchObject({ name: "copy.pdf" });
  vi.unstubAllGlobals();
});

test("what was chosen for one drawing isn't done to another that comes to front", async () => {
  const root = createRoot(host.appendChild(document.createElement("div")));
  root.render(createElement(DocumentToolDialogs));
  openDocToolDialog("Sanitise");
  await vi.waitFor(() => expect(document.querySelector("dialog")).not.toBeNull());
  expect(await addStampsCommand({ kind: "Watermark", text: "DRAFT" }, false)).toBe(true);
  // A change within the same drawing keeps the dialog open. The one that follows, another drawing
  // coming to front, has to close it.
  expect(docToolDialog.get().open).toBe("Sanitise");
  await inTurn((turn) => adapter.open(plan, "other.pdf", turn));
  expect(docToolDialog.get().open).toBeNull();
  root.unmount();
});

test("a signed drawing changes only when asked, and then nothing of it is left in the next save", async () => {
  // Object 4 is a signature here and not a second page. Its byte range and the word in the script
  // are the traces that the end of the test searches for.
  const signature = "<< /Type /Sig /ByteRange [0 1 2 3] /Contents <00> >>";
  const action = "/OpenAction << /S /JavaScript /JS (secret) >>";
  const signed = testPdf({ 3: testPage(), 4: signature }, action);
  drawing = await inTurn((turn) => adapter.open(signed, "signed.pdf", turn));
  await vi.waitFor(() => expect(drawing.ownMarkups).toBe("read"));
  expect(await openDocumentIsSigned()).toBe(true);
  // Without consent the command gives null, and the drawing still holds the same bytes as when it
  // was opened.
  expect([await sanitiseOpenDrawing(CHOICES, false), drawing.bytes]).toEqual([null, signed]);
  expect(await sanitiseOpenDrawing(CHOICES, true)).toMatchObject({ removed: { scripts: 1 } });
  const { bytes } = await adapter.savePdfReport();
  const texts = (await loadPdf(bytes)).context.enumerateIndirectObjects().map(([, object]) => String(object));
  expect(texts.filter((text) => /secret|ByteRange/.test(text))).toEqual([]);
  // Searches the raw bytes as well as the objects. A PDF can be saved by appending to the old
  // content, and what was removed would then still stand in the file although no object list shows
  // it.
  expect(new TextDecoder("latin1").decode(bytes)).not.toContain("secret");
});
