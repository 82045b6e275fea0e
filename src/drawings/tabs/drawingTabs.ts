import { textTools, toolStyleFor } from "@app/model/saved-tools/toolStyle";
import type { Toast } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { isUnsaved, tabOf } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { tellOfWait } from "@app/state/drawing/drawingToast";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurn, inTurnOf, type Turn } from "@app/state/drawing/turns";
import { currentAdapter, engineFor } from "@app/state/engine-access/adapterAccess";
import { applyToolToEngine } from "@app/state/engine-access/engineCommands";
import { documentHooks } from "@app/state/engine-access/hooks/commandHooks";
import { viewHooks } from "@app/state/engine-access/hooks/interfaceHooks";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { askToSave } from "@app/state/saveQuestion";
import { endTextEdit } from "@app/state/textEditing";
import { insertTab, MAX_TABS, moveTab, neighbourTab, removeTab } from "@app/state/viewer-store/tabList";
import { hasTab, shownName, viewerStore } from "@app/state/viewer-store/viewerStore";
import { wait } from "@quorvel/core/events/wait";
import { saveToClose } from "../exporting/saveMarkups";
import { openBytes } from "../opening/openBytes";
import { dropPendingOpens } from "../opening/pendingOpens";
import { dropDrafts, leaveDrafts } from "../save-state/saveWatch";
import { activeDrawing, showActive } from "./showing";

/**
 * Shows the drawing of this tab, and tells whether it is shown. The tab is marked at once; when the turn comes, whichever
 * is marked by then is shown.
 */
export async function activate(id: string, within?: Turn): Promise<boolean> {
  const { tabs } = viewerStore.get();
  if (!tabs.tabs.some((tab) => tab.id === id)) return false;
  if (!within) dropPendingOpens();
  const isOther = tabs.active !== id;
  if (isOther) {
    putTextToolAway();
    viewerStore.set({ tabs: { ...tabs, active: id }, textSelection: null, menu: null, compare: null });
  }
  return isOther && !within ? showChosen() : inTurn(showActive, within);
}

/** The drawing that is still in front gets nothing more from the person, who has left it. */
async function showChosen(): Promise<boolean> {
  let isAtOnce = false;
  const showing = inTurn((turn) => {
    isAtOnce = true;
    return showActive(turn);
  });
  await Promise.resolve();
  if (!isAtOnce) tellOfTurn();
  const giveInput = await viewHooks.holdForNext?.(isAtOnce);
  return showing.finally(() => giveInput?.());
}

/** The change of a drawing's pages keeps its turn. One that can be cancelled says so itself. */
function tellOfTurn(): void {
  const { busy } = pagePanelStore.get();
  if (busy !== null && !appStore.get().toast?.action) showToast(`This drawing comes when "${busy}" has ended.`);
}

const TEXT_KINDS: readonly string[] = ["freeText", "callout"];

/** Who leaves a drawing in the middle of a text is done with it: the first press on the next one begins no other text. */
function putTextToolAway(): void {
  const { tool, toolStyles, selection, markups } = appStore.get();
  const isText = (id: string) => markups.some((row) => row.id === id && TEXT_KINDS.includes(row.kind));
  if (!textTools.includes(tool) || !selection.some(isText)) return;
  endTextEdit();
  appStore.set({ tool: "select", style: toolStyleFor(toolStyles, "select"), activeSavedTool: null });
  applyToolToEngine();
}

/** Goes so many tabs on, and round at both ends. */
export function cycle(steps: number): void {
  const id = neighbourTab(viewerStore.get().tabs, steps);
  if (id) void activate(id);
}

export function move(from: number, to: number): void {
  viewerStore.set({ tabs: moveTab(viewerStore.get().tabs, from, to) });
}

/** Tabs that are about to close: pressing twice asks once. */
const closing = new Map<string, Promise<boolean>>();

/** Closes a tab for the person, once its changes are saved or they agree to lose them. False when it stays. */
export function close(id: string): Promise<boolean> {
  dropPendingOpens();
  return closeToMakeRoom(id);
}

/** As `close`, for a tab that another drawing takes the place of: what is being opened goes on. */
export function closeToMakeRoom(id: string): Promise<boolean> {
  const drawing = viewerStore.get().tabs.tabs.find((tab) => tab.id === id)?.drawing;
  const closed = closing.get(id) ?? (drawing ? closeInTurn(drawing) : Promise.resolve(false));
  closing.set(id, closed);
  return closed.finally(() => closing.delete(id));
}

async function closeInTurn(drawing: Drawing): Promise<boolean> {
  tellOfWait(drawing, `${shownName(drawing)} will close`);
  await drawing.writing; // not inside the turn: when a share hangs, the person can still go on to another tab
  return inTurnOf(drawing, async (turn) => {
    const fate = hasTab(drawing) ? await closeDrawing(drawing, turn) : "kept";
    // Nobody looks at an empty window until the drafts are gone.
    await Promise.all([showActive(turn), fate === "discarded" && dropDrafts(drawing)]);
    return fate !== "kept";
  });
}

/** Tells what became of its changes. The tab stays when they are kept. */
async function closeDrawing(drawing: Drawing, turn: Turn): Promise<Fate> {
  const before = viewerStore.get().tabs.active;
  if (currentAdapter().isHalfDrawn(drawing)) await activate(drawing.id, turn);
  if (frontDrawing() === drawing) {
    // What is being typed or drawn is a change like any other.
    endTextEdit();
    engineFor(drawing).finishHalfDrawn();
  }
  let fate = await fateOfChanges(drawing, turn);
  if (fate !== "kept") await openNext(drawing, before, turn);
  while (fate !== "kept" && frontDrawing() === drawing) {
    await currentAdapter().leaveDrawing(turn);
    // Leaving may bring further changes.
    if (fate === "none") fate = await fateOfChanges(drawing, turn);
  }
  if (fate === "kept") return fate;
  viewerStore.set({ tabs: tabsWithout(drawing, before) });
  if (fate !== "discarded") leaveDrafts(drawing);
  return fate;
}

/** To be saved, a drawing from behind may have come to the front: then the tab of before returns. */
function tabsWithout({ id }: Drawing, before: string | null): ReturnType<typeof removeTab> {
  const { tabs } = viewerStore.get();
  const left = removeTab(tabs, id);
  const returns = tabs.active === id && left.tabs.some((tab) => tab.id === before);
  return returns ? { ...left, active: before } : left;
}

/** Whoever closes a drawing sees it go soon, also when the next one takes longer. */
const MOST_CLOSING_MS = 300;

/** Opens the drawing that takes the place of this one behind it: so the window changes in one step. */
async function openNext(drawing: Drawing, before: string | null, turn: Turn): Promise<void> {
  const { tabs, active } = tabsWithout(drawing, before);
  const next = tabs.find(({ id }) => id === active)?.drawing;
  if (!next || frontDrawing() !== drawing) return;
  await Promise.race([currentAdapter().prepareDrawing(next, turn), wait(MOST_CLOSING_MS)]);
}

/**
 * What becomes of a drawing's changes when it is closed: there are none, or none any more; they stay as drafts, which come
 * back when it is opened again; they are given up; or they keep it open.
 */
type Fate = "none" | "drafts" | "discarded" | "kept";

async function fateOfChanges(drawing: Drawing, turn: Turn): Promise<Fate> {
  await drawing.writing;
  if (!isUnsaved(drawing)) return "none";
  if (!viewerStore.get().settings.confirmCloseTab && draftsHoldAll(drawing)) return "drafts";
  const answer = await askToSave(drawing.name);
  if (answer === "discard") return "discarded";
  return answer === "save" && (await saveAndClose(drawing, turn)) ? "none" : "kept";
}

/** Changed pages are kept some time after the markups, and not those of every drawing. */
const draftsHoldAll = ({ bytes, disk }: Drawing) => bytes !== null && disk?.from === bytes;

/** True when everything is saved. Whoever saves tells what went wrong. */
async function saveAndClose(drawing: Drawing, turn: Turn): Promise<boolean> {
  const { savedChanges } = drawing;
  // The person may have gone on to another tab while this one was shown.
  if (!(await activate(drawing.id, turn)) || activeDrawing() !== drawing) return false;
  await saveToClose(turn);
  if (!isUnsaved(drawing)) return true;
  if (drawing.savedChanges !== savedChanges) {
    showToast(`${drawing.name} stays open: it was changed while it was being saved.`);
  }
  return false;
}

export function openInNewTab(bytes: Uint8Array, name: string): Promise<Drawing | null> {
  return openBytes(bytes, name);
}

/** The files that found no room, for as long as the message about them is there. */
let refused: { readonly names: ReadonlySet<string>; readonly toast: Toast | null } = { names: new Set(), toast: null };

/** Many files can come at once: the person has to learn how many of them aren't open. */
function refuse(name: string): void {
  const { toast } = appStore.get();
  const names = new Set([...(toast && toast === refused.toast ? refused.names : []), name]);
  const what = names.size > 1 ? `${names.size} files were left out: close others first.` : "Close one first.";
  showToast(`Up to ${MAX_TABS} drawings can be open. ${what}`, "error");
  refused = { names, toast: appStore.get().toast };
}

let noteInstalled = () => {};
/** Done when the page has tabs: no drawing may be opened before. */
export const tabsInstalled = new Promise<void>((resolve) => {
  noteInstalled = resolve;
});

/** Gives every drawing that is opened a tab. The answer ends that. */
export function installTabs(): () => void {
  documentHooks.beforeOpen = (name) => {
    const hasRoom = viewerStore.get().tabs.tabs.length < MAX_TABS;
    if (!hasRoom) refuse(name);
    return hasRoom;
  };
  documentHooks.afterOpen = (drawing) => {
    const { tabs } = viewerStore.get();
    const isBehind = frontDrawing() !== null && frontDrawing() !== drawing;
    viewerStore.set({
      tabs: isBehind ? { ...tabs, tabs: [...tabs.tabs, tabOf(drawing)] } : insertTab(tabs, tabOf(drawing)),
    });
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
