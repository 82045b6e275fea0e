import "@app/widgets/look";
import { checkEnginePackages } from "@app/adapter/engine/makeAdapter";
import { close } from "@app/drawings/tabs/drawingTabs";
import { appStore } from "@app/state/app-store/appStore";
import { noteSaved } from "@app/state/drawing/changes";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { createRoot } from "react-dom/client";
import { expect, vi } from "vitest";
import { page } from "vitest/browser";
import { AppShell } from "./AppShell";

/** For machines that are busy with other tests. */
export const soon = (check: () => unknown) => vi.waitFor(check);

/** For tests: puts the whole window over the engine on the page. Returns what takes it away again. */
export async function showFrame(): Promise<() => Promise<void>> {
  await page.viewport(1300, 900);
  appStore.reset();
  const host = document.createElement("div");
  host.id = "root";
  document.body.append(host);
  const root = createRoot(host);
  await checkEnginePackages();
  root.render(<AppShell />);
  await soon(() => expect(document.querySelector(".viewport")).not.toBeNull());
  return async () => {
    for (const { id } of viewerStore.get().tabs.tabs) await closeSaved(id);
    root.unmount();
    host.remove();
  };
}

/** Closes a drawing as if it were saved, so that nobody is asked. */
export async function closeSaved(id: string): Promise<void> {
  const { drawing } = viewerStore.get().tabs.tabs.find((tab) => tab.id === id)!;
  noteSaved(drawing, drawing.changes);
  await close(id);
}
