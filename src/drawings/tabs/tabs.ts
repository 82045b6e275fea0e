import { showToast } from "@app/state/app-store";
import { type Drawing, frontDrawing, inTurn, isUnsaved, noteChange, type Turn, tabOf } from "@app/state/drawing";
import { currentAdapter, documentHooks, reportEngineFailure } from "@app/state/engine-access";
import { insertTab, MAX_TABS, moveTab, neighbourTab, patchTab, removeTab, viewerStore } from "@app/state/viewer-store";
import { openBytes } from "../opening/openBytes";
import { dropPendingOpens } from "../opening/pendingOpens";
import { dropDrafts } from "../save-state";
import { activeDrawing, showActive, whileSwitching } from "./showing";

/**
 * Shows the drawing of this tab, and tells whether it is shown. The tab is marked at once; when the turn comes, whichever
 * is marked by then is shown.
 */
export async function activate(id: string, within?: Turn): Promise<boolean> {
  const { tabs } = viewerStore.get();
  if (!tabs.tabs.some((tab) => tab.id === id)) return false;
  if (!within) dropPendingOpens();
  if (tabs.active !== id) {
    viewerStore.set({ tabs: { ...tabs, active: id }, textSelection: null, menu: null, compare: null });
  }
  return inTurn(showActive, within);
}

/** Goes so many tabs on, and round at both ends. */
export function cycle(steps: number): void {
  const id = neighbourTab(viewerStore.get().tabs, steps);
  if (id) void activate(id);
}

export function move(from: number, to: number): void {
  viewerStore.set({ tabs: moveTab(viewerStore.get().tabs, from, to) });
}

/** Closes a tab, once the person agrees to lose what is unsaved. False when it stays. */
export async function close(id: string): Promise<boolean> {
  dropPendingOpens();
  return inTurn(async (turn) => {
    const tab = viewerStore.get().tabs.tabs.find((candidate) => candidate.id === id);
    const isClosed = tab !== undefined && (await closeDrawing(tab.drawing, turn));
    await showActive(turn);
    return isClosed;
  });
}

async function closeDrawing(drawing: Drawing, turn: Turn): Promise<boolean> {
  await drawing.writing;
  let answer = askToDiscard(drawing);
  if (answer === "keep") return false;
  if (frontDrawing() === drawing) {
    await currentAdapter().leaveDrawing(turn);
    // Leaving ends a text that is being typed, which is a change like any other.
    if (answer === "clean") answer = askToDiscard(drawing);
    if (answer === "keep") return false;
  }
  viewerStore.set({ tabs: removeTab(viewerStore.get().tabs, drawing.id) });
  if (answer === "discard") await dropDrafts(drawing);
  return true;
}

/** Without the question drafts stay: they come back when the drawing is opened again. */
function askToDiscard(drawing: Drawing): "clean" | "unasked" | "discard" | "keep" {
  if (!isUnsaved(drawing)) return "clean";
  if (!viewerStore.get().settings.confirmCloseTab) return "unasked";
  return confirm(`${drawing.name} has unsaved markups. Close it and discard them?`) ? "discard" : "keep";
}

export function openInNewTab(bytes: Uint8Array, name: string): Promise<Drawing | null> {
  return openBytes(bytes, name);
}

/**
 * Puts another drawing under the active tab, at the same page and zoom. It is unsaved: its file still holds the one of
 * before. When it can't be opened, the tab keeps what it has.
 */
export async function replaceActive(bytes: Uint8Array, name: string, within?: Turn): Promise<boolean> {
  if (!activeDrawing()) return (await openBytes(bytes, name, { within })) !== null;
  if (!within) dropPendingOpens();
  return inTurn(async (turn) => {
    const before = activeDrawing();
    if (!before) return false;
    await before.writing;
    const adapter = currentAdapter();
    try {
      await whileSwitching(async () => {
        await adapter.leaveDrawing(turn); // notes the page and zoom
        const { id, token, seen, page, zoom } = before;
        const drawing = await adapter.open(bytes, name, turn, { id, token, seen, page, zoom });
        drawing.disk = null;
        drawing.lock ??= before.lock;
        viewerStore.set({ tabs: patchTab(viewerStore.get().tabs, id, { drawing, name }) });
        noteChange(drawing);
      });
      return true;
    } catch (error) {
      reportEngineFailure("Opening the drawing", error);
      await showActive(turn);
      return false;
    }
  }, within);
}

let noteInstalled = () => {};
/** Done when the page has tabs: no drawing may be opened before. */
export const tabsInstalled = new Promise<void>((resolve) => {
  noteInstalled = resolve;
});

/** Gives every drawing that is opened a tab. The answer ends that. */
export function installTabs(): () => void {
  documentHooks.beforeOpen = () => {
    const hasRoom = viewerStore.get().tabs.tabs.length < MAX_TABS;
    if (!hasRoom) showToast(`Up to ${MAX_TABS} drawings can be open. Close one first.`, "error");
    return hasRoom;
  };
  documentHooks.afterOpen = (drawing) => {
    viewerStore.set({ tabs: insertTab(viewerStore.get().tabs, tabOf(drawing)) });
  };
  documentHooks.close = async () => {
    const { active } = viewerStore.get().tabs;
    if (active) await close(active);
    return active !== null;
  };
  noteInstalled();
  return () => {
    documentHooks.beforeOpen = undefined;
    documentHooks.afterOpen = undefined;
    documentHooks.close = undefined;
  };
}
