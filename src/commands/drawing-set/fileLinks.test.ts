/*
 * Runs followFileLink against a fake adapter and a stubbed desktop shell whose folder holds one
 * file, Details.PDF. The test's three links share one state in order: the first brings that
 * two-page drawing to the front, and the third relies on it still being there.
 */
import { appStore } from "@app/state/app-store/appStore";
import { rememberFile } from "@app/state/app-store/drawingNames";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { afterEach, expect, test, vi } from "vitest";
import { followFileLink } from "./fileLinks";

const adapter = fakeAdapter();
setCurrentAdapter(adapter);
const page = { width: 9, height: 9, label: "" };
const show = (name: string) =>
  inTurn(async (turn) => {
    const drawing = makeDrawing({ name, bytes: new Uint8Array(), pageIds: newPageIds(2), token: "token" as never });
    const pages = [1, 2].map((number) => ({ ...page, number }));
    // Set before the drawing comes to the front, since goToLinkedPage then checks the link against
    // these pages.
    appStore.set({ doc: { phase: "ready", name, error: null, pages }, page: 1 });
    await adapter.showDrawing(drawing, turn);
  });
afterEach(() => {
  vi.unstubAllGlobals();
  appStore.reset();
  viewerStore.set({ fileLink: null });
});

test("a linked file beside the drawing opens at its page; one that isn't there is asked for", async () => {
  // The timer shows the drawing only after open has returned, so isShown has to wait for the front
  // to change.
  const open = vi.fn((_: unknown, name: string) => void setTimeout(() => show(name)));
  vi.stubGlobal("window", { quorvelDesktop: { siblings: { list: async () => ["Details.PDF"], open } } });
  await show("plan.pdf");
  rememberFile(new File([], "details.pdf")); // it was picked in another folder
  viewerStore.set({ fileLink: { file: "sheets/details.pdf", page: 1, missing: false } });
  await followFileLink();
  // Link pages count from 0, so page 1 becomes goTo(2). The open call proves that the folder won
  // over the remembered file.
  expect([open.mock.calls, appStore.get().page]).toEqual([[["token", "Details.PDF"]], 2]);
  expect(viewerStore.get().fileLink).toBeNull();

  viewerStore.set({ fileLink: { file: "gone.pdf", page: 0, missing: false } });
  await followFileLink();
  expect(viewerStore.get().fileLink?.missing).toBe(true);
  // Page 7 is past the two pages, and the message counts from 1.
  viewerStore.set({ fileLink: { file: "details.pdf", page: 7, missing: false } });
  await followFileLink();
  expect(appStore.get().toast?.text).toBe("details.pdf has no page 8.");
});
