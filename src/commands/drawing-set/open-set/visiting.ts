import { activate, closeToMakeRoom } from "@app/drawings/tabs/drawingTabs";
import { RecentList } from "@app/model/drawing-set/set-file/recentList";
import { findSheet, setPageAt } from "@app/model/drawing-set/set-file/setPages";
import { findSetEntryByLink } from "@app/model/drawing-set/set-file/setPaths";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { isUnsaved } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { goTo } from "@app/state/engine-access/engineCommands";
import { desktopHooks, liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import { viewHooks } from "@app/state/engine-access/hooks/interfaceHooks";
import { reviewHooks } from "@app/state/reviewFolder";
import type { DrawingTab } from "@app/state/viewer-store/tabList";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { WorkQueue } from "@quorvel/core/events/workQueue";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import {
  activeEntry,
  currentSetPage,
  drawingSetState,
  knownMarkups,
  pathOfMember,
  type SetMember,
  setEntryPaths,
  showDrawingSet,
  tabOfMember,
  tellOfMembers,
} from "./openSet";
import { findTabOfSetDrawing, isGone, openSetDrawing } from "./setDrawings";

/** How many drawings of a set stay open, beside those with changes. */
const MAX_OPEN = 3;
const MAX_TEXT = 40;
const MAX_PATH = 80;

const recent = new RecentList<SetMember>(MAX_OPEN);
/** The drawing to which a visit of others returns. */
let startOfVisit: SetMember | null = null;

/** Two quick clicks open their drawings one after the other, and nothing comes between the saves of a set. */
export const { run: afterOthers } = new WorkQueue();

/** Brings a drawing of the set to the front, and gives it; null when it isn't there. The person hears why not. */
async function showMember(member: SetMember): Promise<Drawing | null> {
  forgetClosedTabs();
  if (member.tabId !== null) {
    if (!(await activate(member.tabId))) return null;
  } else {
    const drawing = await openMember(member);
    if (!drawing) return null;
    member.tabId = drawing.id;
    tellOfMembers();
  }
  const drawing = frontDrawing();
  if (!drawing || drawing.id !== member.tabId) return null; // the person went elsewhere meanwhile
  correctPageCount(member, drawing);
  await closeOldest(member);
  return frontDrawing() === drawing ? drawing : null;
}

/** Gives the function that ends it. */
export function followTabs(): () => void {
  let { active, tabs } = viewerStore.get().tabs;
  return viewerStore.subscribe(() => {
    const before = { active, count: tabs.length };
    ({ active, tabs } = viewerStore.get().tabs);
    // Some open behind the one in front, or take the place of a tab that closes after them.
    if (active === before.active && tabs.length === before.count) return;
    // Nobody asked for it: at worst the set finds the drawing when somebody goes to one of its sheets.
    afterOthers(takeInTabs).catch((error) => console.warn("The drawings of the set could not be looked for:", error));
  });
}

/** Also what was opened by other ways than the set's belongs to it. */
export async function takeInTabs(): Promise<void> {
  for (const member of drawingSetState().members) {
    const { file } = member;
    const mayBeOpen = viewerStore.get().tabs.tabs.some((tab) => isFree(tab) && tab.name === file?.name);
    const tab = file && mayBeOpen && !tabOfMember(member) ? await findTabOfSetDrawing(file, isFree) : null;
    if (!tab) continue;
    member.tabId = tab.id;
    tellOfMembers();
  }
}

/** Whether the tab is that of no drawing of the set. */
function isFree({ id }: Pick<DrawingTab, "id">): boolean {
  return !drawingSetState().members.some(({ tabId }) => tabId === id);
}

async function openMember(member: SetMember): Promise<Drawing | null> {
  const { file } = member;
  if (file) {
    let drawing: Drawing | null = null;
    try {
      drawing = await openSetDrawing(file, isFree);
    } finally {
      if (!drawing && (await isGone(file))) await forgetGoneFiles();
    }
    return drawing;
  }
  const name = pathOfMember(member) ?? "That file";
  showToast(`${name} was not picked. Use Find files in the sheet list.`, "error");
  return null;
}

/** They were moved or deleted, mostly several at once: the person can pick them where they are now. */
async function forgetGoneFiles(): Promise<void> {
  const { members } = drawingSetState();
  const gone = await Promise.all(members.map(({ file }) => file !== null && isGone(file)));
  for (const [index, member] of members.entries()) if (gone[index] && !tabOfMember(member)) member.file = null;
  const { set } = drawingSetState();
  if (set) showDrawingSet(set);
}

function forgetClosedTabs(): void {
  for (const member of [...drawingSetState().members, ...recent.keys()]) {
    if (member.tabId === null || tabOfMember(member)) continue;
    member.tabId = null;
    recent.remove(member);
  }
}

/** The count of files that keep their page tree compressed is known only now. */
export function correctPageCount(member: SetMember, { pageIds }: Drawing): void {
  const { set, members } = drawingSetState();
  const index = members.indexOf(member);
  const entry = set?.entries[index];
  if (!set || !entry || entry.pages === pageIds.length) return;
  showDrawingSet({ ...set, entries: set.entries.with(index, { ...entry, pages: pageIds.length }) });
}

/** Comes back to the drawing that was in front. Nothing else is done with the set meanwhile. */
export function visitMembers(
  members: readonly SetMember[],
  visit: (member: SetMember, drawing: Drawing) => Promise<void>,
  signal?: AbortSignal,
): Promise<void> {
  return afterOthers(async () => {
    const start = drawingSetState().members[activeEntry()];
    startOfVisit = start ?? null;
    const giveBackInput = await viewHooks.holdInput?.();
    try {
      for (const member of members) {
        if (signal?.aborted) break;
        const drawing = await showMember(member);
        if (drawing) await visit(member, drawing);
      }
    } finally {
      startOfVisit = null;
      try {
        if (start) await showMember(start);
      } finally {
        giveBackInput?.();
      }
    }
  });
}

async function closeOldest(member: SetMember): Promise<void> {
  const { members } = drawingSetState();
  for (const former of recent.keys()) if (!members.includes(former)) recent.remove(former);
  for (const oldest of recent.touch(member, isNeeded)) {
    const { tabId } = oldest;
    if (tabId === null || tabId === viewerStore.get().tabs.active) continue;
    knownMarkups(oldest);
    if (await closeToMakeRoom(tabId)) oldest.tabId = null;
  }
}

/** Whether closing its tab would cost the person something. */
function isNeeded(member: SetMember): boolean {
  const drawing = tabOfMember(member)?.drawing;
  if (!drawing) return false;
  if (member === startOfVisit || isUnsaved(drawing) || drawing.writing !== null) return true;
  // Work with others would end with its tab.
  if (reviewHooks.isShared?.(drawing) || liveSessionHooks.savingOf?.(drawing)) return true;
  // Elsewhere a save is a download: the file at hand, from which it would open again, is the one of before.
  const isSavedInPlace = desktopHooks.save !== undefined && drawing.token !== null;
  return drawing.changes > 0 && !isSavedInPlace;
}

/** Goes to a sheet of the set. The sheet is that of the click: opening other drawings may renumber them. */
export function goToSetPage(setPage: PageNumber): void {
  const { rows, members } = drawingSetState();
  const row = setPageAt(rows, setPage);
  const member = row && members[row.entry];
  if (member) goToSheetOf(member, row.page);
}

function goToSheetOf(member: SetMember, page: PageNumber): void {
  afterOthers(async () => {
    // Past its last page there would be the next drawing.
    if (await showMember(member)) goTo(Math.min(page, appStore.get().doc.pages.length));
  }).catch((error) => reportEngineFailure("Opening the sheet", error));
}

/** Goes to the sheet of this place in the set, number or name, and tells whether there is one. */
export function goToSheet(text: string): boolean {
  const typed = text.trim();
  const { rows } = drawingSetState();
  if (typed === "" || rows.length === 0) return false;
  const row = /^\d+$/.test(typed) ? setPageAt(rows, Number(typed)) : findSheet(rows, typed);
  if (row) goToSetPage(row.setPage);
  else showToast(`No sheet is called ${typed.slice(0, MAX_TEXT)}.`, "error");
  return row !== null;
}

/** For whoever pages past an end of the drawing in front: true when that is the set's business. */
export function pageBeyondSet(direction: 1 | -1): boolean {
  const current = currentSetPage();
  if (current === null) return false;
  const target = current + direction;
  if (target >= 1 && target <= drawingSetState().rows.length) goToSetPage(target);
  return true;
}

/** Follows a link of the drawing in front to another file; false when that drawing is in no set. */
export function followSetLink(fileName: string, page: PageIndex): boolean {
  const from = activeEntry();
  if (from < 0) return false;
  const { rows } = drawingSetState();
  const entry = findSetEntryByLink(setEntryPaths(), from, fileName);
  const row = rows.find((candidate) => candidate.entry === entry && candidate.page === page + 1);
  const name = fileName.slice(0, MAX_PATH);
  if (entry < 0) showToast(`${name} is not a file of this set.`, "error");
  else if (row) goToSetPage(row.setPage);
  else showToast(`${name} has no page ${page + 1}.`, "error");
  return true;
}
