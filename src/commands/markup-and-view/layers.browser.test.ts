/*
 * Checks that hiding, showing and adding layers can be undone and that a layer's state goes with
 * its own drawing. The tests open drawings on a TestScreen, mark them up with its tools and call
 * the layer commands, then compare the app store with what is saved as PDF or exported as text.
 * The hooks put up a new screen and timeline before a test and take them down after it.
 */
import { TestScreen } from "@app/adapter/engine/testScreen";
import { recordsForExport } from "@app/drawings/exporting/hiddenMarkups";
import { installTimeline } from "@app/drawings/undo-timeline/timeline";
import { redo, undo } from "@app/drawings/undo-timeline/undoing";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved } from "@app/state/drawing/changes";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { addLayer, switchMarkupLayer } from "./layers";
import { selectPageMarkups } from "./markups";

let screen: TestScreen;
let off: () => void;
beforeEach(async () => {
  screen = await TestScreen.start();
  // The commands reach the engine through this shared access, so it has to point at the new
  // screen's adapter before a test calls one.
  setCurrentAdapter(screen.adapter);
  off = installTimeline();
});
afterEach(async () => {
  off();
  await screen.end();
});

test("a hidden layer comes back with one undo, and nothing on it is selected meanwhile", async () => {
  await screen.open(testDrawing([""]));
  screen.choose("rectangle");
  screen.drag([20, 20], [40, 40], [60, 60]);
  screen.choose("select");
  const shown = () => appStore.get().layers.map(({ visible }) => visible);

  // The layer is passed as it is now: its visible and locked values are what undo puts back.
  switchMarkupLayer(appStore.get().layers[0]!, { visible: false });
  selectPageMarkups();
  expect([shown(), appStore.get().selection]).toEqual([[false], []]);
  await undo();
  // The undo took back the switch and not the rectangle drawn before it, hence the one markup.
  expect([shown(), appStore.get().markups.length]).toEqual([[true], 1]);
  await redo();
  expect(shown()).toEqual([false]);
  await undo();
  selectPageMarkups();
  expect(appStore.get().selection).toHaveLength(1);
});

test("a layer that a person made comes back with its drawing before anything is on it", async () => {
  const { adapter } = screen;
  const plan = testDrawing([""]);
  const names = () => appStore.get().layers.map(({ name }) => name);
  const first = await screen.open(plan);
  await adapter.settleBackgroundWork();
  // Saved before the layer exists, to compare with the saves after undo and from another drawing.
  const untouched = await adapter.savePdf();
  addLayer("Alternate");
  expect(isUnsaved(first)).toBe(true);
  await undo();
  expect([names(), await adapter.savePdf()]).toEqual([["Markups"], untouched]);
  await redo();
  // The layer travels in two ways, in the PDF and in the XFDF text; the loop below tries one and
  // then the other.
  const [bytes, draft] = [await adapter.savePdf(), adapter.exportXfdf()];

  // The list outlives the drawing, but the layer isn't that of another one.
  await screen.open(plan, "other.pdf");
  await adapter.settleBackgroundWork();
  expect(await adapter.savePdf()).toEqual(untouched);
  for (const isDraft of [false, true]) {
    // Takes Alternate out of the app's list, so that it has to come from the file or the draft.
    appStore.set({ layers: appStore.get().layers.slice(0, 1) });
    await screen.open(isDraft ? plan : bytes, "again.pdf");
    await adapter.settleBackgroundWork();
    if (isDraft) await adapter.replaceMarkups(draft);
    expect(names()).toEqual(["Markups", "Alternate"]);
    // Hidden and shown again it is still the drawing's.
    switchMarkupLayer(appStore.get().layers[1]!, { visible: false });
    switchMarkupLayer(appStore.get().layers[1]!, { visible: true });
    expect(adapter.exportXfdf()).toContain("Alternate");
  }
});

test("what is counted on two layers is hidden one layer at a time", async () => {
  await screen.open(testDrawing([""]));
  addLayer("Alternate");
  screen.choose("count");
  screen.click(100, 100);
  // addLayer doesn't choose the new layer, so the first click stayed on the earlier one. The next
  // two go onto Alternate, and hiding that leaves a count of 1 out of 3.
  appStore.set({ layer: "Alternate" });
  for (const x of [200, 300]) screen.click(x, 100);
  switchMarkupLayer(appStore.get().layers[1]!, { visible: false });
  expect(recordsForExport().records.map(({ measurement }) => measurement?.value)).toEqual([1]);
});

/** A square of another program, which the file draws as a red field. */
function reviewedPlan(): Uint8Array {
  const file = new TestFile();
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 400 300] >>");
  file.object(3, "<< /Type /Page /Parent 2 0 R /Annots [10 0 R] >>");
  // The Rect is 50 by 30 (60 - 10 and 40 - 10), the size of the form's BBox, so the look is drawn
  // unscaled. F 4 is the print flag, and NM gives the name by which the test finds the markup.
  file.object(10, "<< /Type /Annot /Subtype /Square /Rect [10 10 60 40] /NM (a) /F 4 /AP << /N 20 0 R >> >>");
  file.stream(20, "/Type /XObject /Subtype /Form /BBox [0 0 50 30] /Resources << >>", "1 0 0 rg 0 0 50 30 re f");
  return file.table([...file.offsets.keys()], "/Size 21 /Root 1 0 R").bytes();
}

test("a saved drawing keeps its hidden layers, and other drawings have theirs", async () => {
  const { adapter } = screen;
  const first = await screen.open(reviewedPlan());
  await adapter.settleBackgroundWork();
  expect(isUnsaved(first)).toBe(false);
  const layer = () => appStore.get().layers.find(({ name }) => name === "Markups")!;
  switchMarkupLayer(layer(), { visible: false });
  expect([isUnsaved(first), adapter.drawnOnSheet("a")]).toEqual([true, false]);
  const bytes = await adapter.savePdf();
  const text = (file: Uint8Array) => new TextDecoder("latin1").decode(file);
  // The hidden flag, 2, has joined the print flag, 4.
  expect(text(bytes)).toContain("/F 6");
  // Tools that work on the drawing drop what is hidden.
  expect(text(await adapter.savePlainPdf())).not.toContain("/F 6");

  await screen.open(reviewedPlan(), "other.pdf");
  await adapter.settleBackgroundWork();
  expect([layer().visible, adapter.drawnOnSheet("a")]).toEqual([true, true]);

  const again = await screen.open(bytes, "again.pdf");
  await adapter.settleBackgroundWork();
  expect([layer().visible, adapter.drawnOnSheet("a"), isUnsaved(again)]).toEqual([false, false, false]);
  expect((await adapter.savePdfReport()).bytes).toEqual(bytes);
  switchMarkupLayer(layer(), { visible: true });
  const markup = again.store.get("a")!;
  const picture = () => adapter.state.doc?.ownLooks?.pictureFor(markup, 1)?.image;
  await vi.waitFor(() => expect(picture()).toBeTruthy());
  await undo();
  expect(adapter.drawnOnSheet("a")).toBe(false);
  await redo();
  const shown = text(await adapter.savePdf());
  // The decoder gives one character per byte, so the length of the opened file cuts the text where
  // that file ended; an earlier F 4 can't satisfy the check.
  expect(shown.slice(bytes.length)).toContain("/F 4");

  // The layer was shown again in the reopened copy, but in this drawing it was left hidden.
  await inTurn((turn) => adapter.showDrawing(first, turn));
  expect(layer().visible).toBe(false);

  // A text hides them as well, unless that would take other markups out of sight.
  const xfdf = adapter.exportXfdf();
  const isHiddenAfterImport = async (name: string) => {
    await screen.open(name === "a" ? reviewedPlan() : testDrawing([""]));
    // This leaves a markup of the drawing's own on the layer, which must then stay visible. The
    // rectangle tool has to be chosen before the call.
    if (name === "b") screen.drag([20, 20], [40, 40], [60, 60]);
    await adapter.importXfdf(xfdf);
    return !layer().visible;
  };
  expect(await isHiddenAfterImport("a")).toBe(true);
  screen.choose("rectangle");
  expect(await isHiddenAfterImport("b")).toBe(false);
});
