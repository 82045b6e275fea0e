/*
 * Drives the OCR dialog in a browser, from reading a drawn scan to correcting the text saved from
 * it. Each test starts with a freshly opened two-page drawing and renders the dialog itself if it
 * needs one. The tests click buttons where the dialog matters and otherwise set the stores or call
 * the commands directly. Results are checked in the toast, the stores and the text that the engine
 * finds on the first page.
 */
import "@app/widgets/look";
import { pageEditStore } from "@app/commands/content/redaction-marks/pageEditStore";
import { runOcr } from "@app/commands/ocr/ocrRun";
import { ocrStore } from "@app/commands/ocr/ocrStore";
import { deletePages } from "@app/commands/pages/pageOrder";
import { openForCommands } from "@app/commands/pages/testCommands";
import { undo } from "@app/drawings/undo-timeline/undoing";
import { appStore } from "@app/state/app-store/appStore";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { closeTable, startTableSnip } from "../table-extraction/readTable";
import { tableStore } from "../table-extraction/tableStore";
import { OcrDialog } from "./OcrDialog";
import { openOcrDialog, pickOcrArea } from "./openOcrDialog";

/** Two pages: a picture of a few words, which lies a little askew, and a blank one. */
async function scan(): Promise<Uint8Array> {
  // The picture has 1600 by 800 pixels and the page 400 by 200 points, so four pixels make a point
  // and the 56 px font comes out at 14 points.
  const canvas = new OffscreenCanvas(1600, 800);
  const context = canvas.getContext("2d")!;
  context.fillStyle = "#fff";
  context.fillRect(0, 0, 1600, 800);
  // In radians, a little over half a degree. The white ground is filled before the turn; filled
  // after it, the ground would leave part of the canvas bare.
  context.rotate(0.01);
  context.fillStyle = "#000";
  context.font = "56px 'Liberation Sans', Arial, sans-serif";
  // Four words here and five in the next line make the nine that the tests count. "recieve" is the
  // one that gets corrected.
  context.fillText("The contractor shall recieve", 100, 200);
  context.fillText("the drawings before work begins", 100, 300);
  // convertToBlob gives a PNG unless told otherwise, which embedPng needs.
  const picture = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
  const document = await PDFDocument.create();
  const image = await document.embedPng(picture);
  document.addPage([400, 200]).drawImage(image, { x: 0, y: 0, width: 400, height: 200 });
  document.addPage([400, 200]);
  return document.save();
}

let end: () => Promise<void>;
let root: Root;
beforeEach(async () => {
  ({ end } = await openForCommands(await scan()));
  const host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
});
// The dialog goes first, so that it no longer follows the stores while the drawing is closed.
afterEach(async () => {
  root.unmount();
  await end();
});

const toast = () => appStore.get().toast?.text;
const textOfPage = async () => (await engineInFront().engineHandles()!.text!.get(0)).text;
const button = (name: string) => page.getByRole("button", { name, exact: true });

test("a scan is read, its words are checked, and its saved text is corrected later", async () => {
  openOcrDialog();
  root.render(<OcrDialog />);
  await userEvent.click(page.getByRole("checkbox", { name: "Check words" }));
  await button("Run").click();
  await button("Save text").click();
  // The blank page adds no words, so the toast counts one page although two were read.
  await vi.waitFor(() => expect(toast()).toBe("Text added: 9 words on 1 page."));
  expect(await textOfPage()).toBe("The contractor shall recieve\nthe drawings before work begins");

  await button("Check saved text").click();
  await button("Use receive").click();
  await button("Save corrections").click();
  await vi.waitFor(() => expect(toast()).toBe("Corrected 1 word in the saved text."));
  expect(await textOfPage()).toContain("shall receive");
  // One undo takes back the correction and the other the added text, which leaves the page without
  // any.
  await undo();
  await undo();
  expect(await textOfPage()).toBe("");
}, 120_000); // the engine's data are large

test("words wait for their check until the person drops them, and are not written once the pages changed", async () => {
  ocrStore.set({ choice: "current", review: true });
  await runOcr();
  expect(ocrStore.get().listed).toHaveLength(9);
  root.render(<OcrDialog />);
  await expect.element(button("Save text")).toBeVisible();
  // Escape closes the dialog but keeps the list, so opening it again finds the same nine words.
  await userEvent.keyboard("{Escape}");
  expect(ocrStore.get().open).toBe(false);
  openOcrDialog();
  expect(ocrStore.get()).toMatchObject({ open: true, listed: { length: 9 } });
  // The words were read from a drawing that still had this page. Saving now has to refuse them,
  // write nothing and drop the list.
  await deletePages([2]);
  await button("Save text").click();
  await expect
    .element(page.getByRole("alert"))
    .toHaveTextContent("The drawing changed while OCR was reading it. Run OCR again.");
  expect([await textOfPage(), ocrStore.get().listed]).toEqual(["", null]);

  ocrStore.set({ listed: [] });
  await button("Cancel").click();
  expect(ocrStore.get()).toMatchObject({ open: false, listed: null });
});

test("what another drawing lacks doesn't choose the pages", () => {
  // The finding belongs to other bytes than those of the open drawing, so it must not count as
  // knowledge about this one.
  ocrStore.set({ noText: [1], scannedFor: new Uint8Array() });
  openOcrDialog();
  expect(ocrStore.get().choice).toBe("all");
});

test("an area has to be large enough, and a run can be cancelled", async () => {
  // The area is 80 points high but only 4 wide, so one short side is enough to refuse it.
  ocrStore.set({ choice: "area", review: false, area: { page: 0, x1: 10, y1: 10, x2: 14, y2: 90 } });
  await runOcr();
  expect(ocrStore.get().error).toBe("OCR failed: The area is too small or off the page.");
  expect(ocrStore.get().progress).toEqual([{ page: 1, state: "failed" }]);

  ocrStore.set({ choice: "all" });
  root.render(<OcrDialog />);
  // Not awaited yet: the run has to be under way when Cancel is clicked.
  const run = runOcr();
  await vi.waitFor(() => expect(ocrStore.get().progress).toHaveLength(2));
  await button("Cancel").click();
  await run;
  expect(ocrStore.get().progress.map(({ state }) => state)).toEqual(["cancelled", "cancelled"]);
  expect([ocrStore.get().running, await textOfPage()]).toEqual([false, ""]);
});

test("a box that is asked for while OCR waits for its area goes to whoever asked last", async () => {
  const picking = pickOcrArea();
  // The second request replaces the first, so pickOcrArea returns without opening its dialog
  // again. The box set below then reaches the table alone.
  const table = startTableSnip();
  await picking;
  pageEditStore.set({ snip: { page: 0, rect: { x1: 10, y1: 10, x2: 90, y2: 90 } } });
  await vi.waitFor(() => expect([tableStore.get().open, ocrStore.get().open]).toEqual([true, false]));
  closeTable();
  await table;
});
