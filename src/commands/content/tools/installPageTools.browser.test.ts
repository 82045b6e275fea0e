/*
 * Runs the installed page tools against small PDFs opened in a real viewer. Tools are taken as the
 * app does it, by setting the tool in `appStore` and then calling `applyToolToEngine`. The tests
 * follow what `watchMarkups` does to `pageEditStore` and to the page's overlay. Each one closes
 * its document and then ends the installation, so that hooks and subscriptions don't reach into
 * the next.
 */
import { movePages } from "@app/commands/pages/pageOrder";
import { openForCommands } from "@app/commands/pages/testCommands";
import { appStore } from "@app/state/app-store/appStore";
import { applyToolToEngine } from "@app/state/engine-access/engineCommands";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { RedactTool } from "@quorvel/tools/drawing/placement/redactTool";
import { expect, test, vi } from "vitest";
import { loadPagePaths } from "../contentHandle";
import { clearSnip } from "../picture-and-snip/snips";
import { pageEditStore } from "../redaction-marks/pageEditStore";
import { ContentEditTool } from "./contentEditTool";
import { installPageTools } from "./installPageTools";

test("the tools that change pages load when one is taken, and it is in hand then", async () => {
  const end = installPageTools();
  const { adapter, end: close } = await openForCommands(testPdf({ 3: testPage() }));
  const active = () => adapter.state.doc?.mk?.tools.active;
  appStore.set({ tool: "redact" });
  applyToolToEngine();
  // `makePageTool` hands out a `ComingTool` while the import runs, and applies the tool again once
  // it is there, hence the polling below.
  expect(active()).not.toBeInstanceOf(RedactTool);
  await expect.poll(active).toBeInstanceOf(RedactTool);
  appStore.set({ tool: "contentEdit" });
  applyToolToEngine();
  // Spied on after the tool was taken, so that only the redraw from putting it down counts.
  const redraw = vi.spyOn(adapter.state.viewer!.markup, "overlayChanged");
  appStore.set({ tool: "select" });
  applyToolToEngine();
  expect(redraw).toHaveBeenCalledWith(0); // its outlines go, too
  pageEditStore.set({ snip: { page: 0, rect: { x1: 10, y1: 10, x2: 50, y2: 50 } } });
  // The snip is set before this spy, so the call seen comes from clearing it. Its page is then
  // known only from the state before the change.
  const redrawSnip = vi.spyOn(adapter.state.viewer!.markup, "invalidate");
  clearSnip();
  expect(redrawSnip).toHaveBeenCalledWith(0);
  await close();
  end();
});

test("what is chosen on a page isn't taken for something on the page that comes to its place", async () => {
  const end = installPageTools();
  // Both pages draw the same line, so the drawing itself wouldn't tell that another page now has
  // number 0.
  const sheet = testPage("/Contents 5 0 R");
  const { end: close } = await openForCommands(testPdf({ 3: sheet, 4: sheet, 5: testStream("9 9 m 90 9 l S") }));
  const [line] = (await loadPagePaths(0))!;
  pageEditStore.set({
    path: { page: 0, object: line!, extra: [] },
    snip: { page: 0, rect: { x1: 10, y1: 10, x2: 50, y2: 50 } },
  });
  expect(await movePages([1], 3)).toBe(true);
  // The move gives the drawing new `pageIds`, and `followPages` drops whatever is chosen by page
  // number.
  expect([pageEditStore.get().path, pageEditStore.get().snip]).toEqual([null, null]);
  await close();
  end();
});

test("the Delete key takes a chosen line out of the page", async () => {
  const end = installPageTools();
  const file = testPdf({ 3: testPage("/Contents 5 0 R"), 5: testStream("9 9 m 90 9 l S") });
  const { adapter, end: close } = await openForCommands(file);
  appStore.set({ tool: "contentEdit" });
  applyToolToEngine();
  await expect.poll(() => adapter.state.doc?.mk?.tools.active).toBeInstanceOf(ContentEditTool);
  const [line] = (await loadPagePaths(0))!;
  // This has to follow the change of tool, which sets `path` to null in `watchMarkups`.
  pageEditStore.set({ path: { page: 0, object: line!, extra: [] } });
  adapter.state.viewer!.element.dispatchEvent(new KeyboardEvent("keydown", { key: "Delete", bubbles: true }));
  // The page is written anew in the background, so its paths are read again until the line is
  // gone.
  await expect.poll(() => loadPagePaths(0)).toEqual([]);
  await close();
  end();
});
