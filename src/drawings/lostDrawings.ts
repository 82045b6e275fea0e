import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import type { DrawingTab } from "@app/state/viewer-store/tabList";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { KeptFileMeta } from "./drafts/draftRecords";
import { listKeptFiles, openKeptFile } from "./drafts/keptFiles";
import { type LostDrawing, lostDrawings, noteUnsaved } from "./lostNames";
import { tabsInstalled } from "./tabs/drawingTabs";

/**
 * Opens the drawings again that the page before this one left unsaved in this window, after a crash or when it was loaded
 * anew. Their drafts come back with them. For pages in a browser: the desktop shell opens its own files again.
 * `openFromLibrary` opens a file of the library, and tells whether it could: only there is what was saved before.
 */
export async function bringBackLostDrawings(
  openFromLibrary: (id: string, name: string) => Promise<boolean>,
): Promise<void> {
  await tabsInstalled;
  const lost = lostDrawings();
  let areBack = false;
  /** Another drawing may take its place before its drafts are laid over it. */
  const isWaiting = ({ name, drawing }: DrawingTab) =>
    areBack && lost.some((one) => one.name === name) && drawing.ownMarkups === "unread";
  const note = () =>
    noteUnsaved(
      viewerStore.get().tabs.tabs.flatMap((tab) => (tab.dirty || isWaiting(tab) ? [lostDrawingOf(tab)] : [])),
    );
  note(); // a drawing that ends the page is opened once, and not again and again
  viewerStore.subscribe(note);
  if (lost.length === 0) return;
  const others: string[] = [];
  for (const { name, libraryFile } of lost) {
    if (libraryFile === undefined || !(await openFromLibrary(libraryFile, name))) others.push(name);
  }
  await openKept(({ name }) => others.includes(name));
  areBack = true;
  note();
}

function lostDrawingOf({ name, drawing }: DrawingTab): LostDrawing {
  const libraryFile = libraryHooks.fileOf?.(drawing);
  return { name, ...(libraryFile && { libraryFile }) };
}

/** For the desktop: opens drawings again that were made here and never saved. Only a crash leaves any. */
export async function bringBackNewDrawings(): Promise<void> {
  await openKept(({ isNew }) => isNew === true);
}

async function openKept(isWanted: (file: KeptFileMeta) => boolean): Promise<void> {
  for (const { id } of (await listKeptFiles()).filter(isWanted)) {
    await openKeptFile(id).catch((error) => reportEngineFailure("Opening the drawing", error));
  }
}
