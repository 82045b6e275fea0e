/*
 * Drives the tagging commands and the reading order dialog in a browser against small PDFs built
 * in memory, then checks toasts, undo count and the tags read back. Each test starts with `open`,
 * which also sets the `end` that runs after it. One test takes an unsigned drawing through
 * tagging, reordering and two undos; the other has tagging refused for a signed one.
 */
import { openTagDialog } from "@app/commands/document-tools/commands/toolDialogs";
import { openForCommands } from "@app/commands/pages/testCommands";
import { undo } from "@app/drawings/undo-timeline/undoing";
import { appStore } from "@app/state/app-store/appStore";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { TagDialogs } from "./TagDialogs";
import { autoTagDocument, loadReadingOrder } from "./taggingCommands";

/**
 * PDF heights count from the bottom, so First at 80 stands above Second at 50.
 */
const text = (shown: string, y: number) => `BT /F1 10 Tf 9 ${y} Td (${shown}) Tj ET\n`;
const PAGE = {
  3: testPage(
    "/Contents 4 0 R /Resources << /Font << /F1 << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >>",
  ),
  4: testStream(text("First", 80) + text("Second", 50)),
};
const SIGNATURE = "<< /FT /Sig /T (s) /V << /Type /Sig /Contents <00> >> >>";

let end: () => Promise<void>;
// Wrapped in a function because `end` has no value until a test has called `open`.
afterEach(() => end());
const open = async (bytes: Uint8Array) => {
  ({ end } = await openForCommands(bytes));
};
const toast = () => appStore.get().toast?.text;
const undoSteps = () => pagePanelStore.get().undo.length;
/**
 * An `aria-label` wins over the text; the first match is taken, or undefined if there is none.
 */
const button = (name: string) =>
  [...document.querySelectorAll<HTMLElement>("dialog button")].find(
    (element) => (element.getAttribute("aria-label") ?? element.textContent) === name,
  );

test("a drawing is tagged once, put in order in its dialog, and both are undone", async () => {
  await open(testPdf(PAGE));
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  root.render(<TagDialogs />);
  openTagDialog("order");
  await vi.waitFor(() => expect(document.querySelector("dialog")?.textContent).toContain("This file has no tags yet."));
  button("Auto tag")!.click();
  await vi.waitFor(() => expect(toast()).toBe("Tagged: 2 blocks"));
  await vi.waitFor(() => expect(document.querySelector("dialog")).toBeNull());
  // The second run gives true because it had something to tell, yet the undo count stays at 1.
  expect([await autoTagDocument(), toast(), undoSteps()]).toEqual([
    true,
    "Already tagged. Use Reading order to change the tags.",
    1,
  ]);

  openTagDialog("order");
  await vi.waitFor(() => expect(document.querySelectorAll("dialog tr")).toHaveLength(2));
  button("Move down")!.click();
  await vi.waitFor(() => expect(document.querySelector("dialog tr")?.textContent).toContain("Second"));
  // The block that was moved stays the chosen one.
  expect(document.querySelector("dialog tr[aria-selected=true]")?.textContent).toContain("First");
  button("Save")!.click();
  await vi.waitFor(() => expect(toast()).toBe("Reading order saved"));
  expect((await loadReadingOrder())?.blocks.map((block) => block.text)).toEqual(["Second", "First"]);
  // The first undo takes back the saved order, the second the tagging, so null is read.
  await undo();
  await undo();
  expect(await loadReadingOrder()).toBeNull();
  root.unmount();
});

test("a signed drawing keeps its signature", async () => {
  await open(testPdf({ ...PAGE, 5: SIGNATURE }, "/AcroForm << /Fields [5 0 R] >>"));
  // Refused before `changeDrawing` is called, hence false and no undo step.
  expect([await autoTagDocument(), toast(), undoSteps()]).toEqual([
    false,
    "This drawing is signed. Tagging would break the signature, so use an unsigned copy.",
    0,
  ]);
});
