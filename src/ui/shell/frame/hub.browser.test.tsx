/*
 * Opens a small form with one selected square, goes to the home area and sends it keys and a paste
 * that would change the drawing if it stood in front. The square and the tool must stay as they
 * were, while opening a file still works, also under a changed shortcut. Back at the drawing, the
 * selection made at the start must still be there for Delete.
 */
import { selectMarkups } from "@app/commands/markup-and-view/markups";
import { openBytes } from "@app/drawings/opening/openBytes";
import { appStore } from "@app/state/app-store/appStore";
import { frontDrawing } from "@app/state/drawing/front";
import { desktopHooks } from "@app/state/engine-access/hooks/commandHooks";
import { navigateHub } from "@app/state/hubStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { testForm } from "@quorvel/forms/fields/testForm";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { showFrame, soon } from "./testFrame";

test("the home area lies over the drawing, which no key and no paste changes meanwhile", async () => {
  const leave = await showFrame();
  await openBytes(new Uint8Array(testForm({ price: { entries: "/FT /Tx" } })), "plan.pdf");
  const { store } = frontDrawing()!;
  store.add(createAnnotation("square", { id: "a", page: 0, box: { x1: 9, y1: 9, x2: 50, y2: 50 }, rotation: 0 }));
  selectMarkups(["a"]);
  await soon(() => expect(appStore.get().selection).toEqual(["a"]));
  const tool = appStore.get().tool;

  await page.getByRole("button", { name: "Home", exact: true }).click();
  await expect.element(page.getByRole("main", { name: "Quorvel home" })).toBeVisible();
  expect(page.getByRole("toolbar").elements()).toEqual([]);
  await userEvent.keyboard("{F1}");
  await expect.element(page.getByRole("complementary", { name: "Help" })).toBeVisible();
  await userEvent.keyboard("{Escape}");
  // In the home area Delete, r and Control+d lead to no command there. Control+a is taken from the
  // browser without selecting anything, hence the empty selection below.
  await userEvent.keyboard("{Delete}r{Control>}da{/Control}");
  expect(String(getSelection())).toBe("");
  const data = new DataTransfer();
  data.setData("text/plain", "A note");
  document.body.dispatchEvent(new ClipboardEvent("paste", { clipboardData: data, bubbles: true, cancelable: true }));
  expect([store.all().map(({ id }) => id), appStore.get().tool]).toEqual([["a"], tool]);

  const openDialog = vi.fn(async () => {});
  // With this hook in place the open command can be counted.
  desktopHooks.openDialog = openDialog;
  await userEvent.keyboard("{Control>}o{/Control}");
  expect(openDialog).toHaveBeenCalledOnce();
  // The command has moved to F8, so Control+o must leave the count at one, and F8 brings it to
  // two.
  viewerStore.set({ shortcuts: { open: "F8" } });
  await userEvent.keyboard("{Control>}o{/Control}");
  expect(openDialog).toHaveBeenCalledOnce();
  await userEvent.keyboard("{F8}");
  expect(openDialog).toHaveBeenCalledTimes(2);
  viewerStore.set({ shortcuts: {} });
  desktopHooks.openDialog = undefined;

  await page.getByRole("button", { name: "Back to the drawing" }).click();
  // The same key that did nothing before now deletes the square, as it is still selected.
  await userEvent.keyboard("{Delete}");
  await soon(() => expect(store.all()).toEqual([]));
  navigateHub({ view: "viewer" });
  await leave();
});
