/*
 * Checks which file a link opens when two drawings share a name. The fake adapter and both stores
 * play the open application, a stubbed desktop bridge offers the neighbouring file, and tokens
 * tell the two files apart.
 */
import { appStore } from "@app/state/app-store/appStore";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { insertTab } from "@app/state/viewer-store/tabList";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { expect, test, vi } from "vitest";
import { followRemoteTarget } from "./following";

const adapter = fakeAdapter();

/**
 * Opens a two-page drawing as the front one. Tab, document state and adapter are set within one
 * turn, so that they agree on which drawing is in front.
 */
function open(name: string, token: string): Promise<void> {
  const drawing = makeDrawing({ name, bytes: new Uint8Array(), pageIds: newPageIds(2), token: token as never });
  const pages = [1, 2].map((number) => ({ number, width: 9, height: 9, label: "" }));
  return inTurn(async (turn) => {
    viewerStore.set(({ tabs }) => ({ tabs: insertTab(tabs, { id: drawing.id, name, dirty: false, drawing }) }));
    appStore.set({ doc: { phase: "ready", name, error: null, pages }, page: 1 });
    await adapter.showDrawing(drawing, turn);
  });
}

test("a link leads to the file beside its drawing, not to one of that name from another issue", async () => {
  setCurrentAdapter(adapter);
  const siblings = {
    list: async () => ["details.pdf"],
    // The file is opened from a timer, after this call has returned, so the code under test has to
    // wait for it.
    open: (_: unknown, name: string) => void setTimeout(() => open(name, "issue 2")),
  };
  vi.stubGlobal("window", { quorvelDesktop: { siblings } });
  await open("details.pdf", "issue 1");
  await open("plan.pdf", "plan of issue 2");
  // The target page counts from 0, so 1 is expected to end on page 2.
  followRemoteTarget("details.pdf", 1);
  await vi.waitFor(() => expect([frontDrawing()?.token, appStore.get().page]).toEqual(["issue 2", 2]));
  vi.unstubAllGlobals();
});
