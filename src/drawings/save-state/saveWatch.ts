import { isUnsaved, onDrawingChange, onTakenBack, onUndoableChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { onTyped } from "@app/state/drawing/typing";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { draftHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { keepTyped } from "@app/state/textEditing";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { draftStorage } from "../drafts/draftStorage";
import { dropLeftCopies } from "../drafts/keptFiles";
import { keeperOf } from "./draftKeeper";
import { hasFoundDrafts } from "./draftPlaces";
import { NOTHING_TO_SAVE, saveState } from "./saveState";

/** The first drawing comes before the tidying. What is left over may hold what a redaction took away. */
const LEFT_COPIES_MS = 3000;

let isInstalled = false;

/** Starts the keeping of drafts. To be called before the first drawing is opened; later calls do nothing. */
export function installSaveWatch(): void {
  if (isInstalled) return;
  isInstalled = true;
  // It takes a while to open, and the first drawing asks it before anything else.
  draftStorage().cleared = () => {
    for (const { drawing } of viewerStore.get().tabs.tabs) keeperOf(drawing).keepAnew();
  };
  draftHooks.mayHave = hasFoundDrafts;
  draftHooks.layOver = (drawing) => keeperOf(drawing).layOver();
  draftHooks.flush = (drawing) => keeperOf(drawing).leave();

  let unfollow = follow(frontDrawing());
  onFrontChange(({ drawing }) => {
    unfollow?.();
    unfollow = follow(drawing);
  });
  onTyped(({ drawing, id }) => keeperOf(drawing).typed(id));
  onUndoableChange((drawing) => keeperOf(drawing).notedUndoable());
  onDrawingChange((drawing) => keeperOf(drawing).noted());
  onTakenBack((drawing) => keeperOf(drawing).takenBack());
  setTimeout(() => dropLeftCopies().catch(() => {}), LEFT_COPIES_MS); // the next start tries again

  const flushFront = () => {
    const drawing = frontDrawing();
    if (drawing) keeperOf(drawing).hide();
  };
  globalThis.window?.addEventListener("pagehide", flushFront);
  globalThis.document?.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "hidden") flushFront();
  });
}

function follow(drawing: Drawing | null): (() => void) | null {
  if (drawing) return keeperOf(drawing).follow();
  saveState.set({ ...NOTHING_TO_SAVE, target: "none" });
  return null;
}

/**
 * To be called when the drawing in front belongs elsewhere from now on, its live session has ended, or the place that
 * failed to take it can be reached again.
 */
export function refreshSaveTarget(): void {
  const drawing = frontDrawing();
  if (drawing) keeperOf(drawing).retarget();
}

/** A draft waits for the person's answer. Until then the drawing's pages stay as they are. */
export function isDraftOffered(drawing: Drawing | null = frontDrawing()): boolean {
  return drawing !== null && keeperOf(drawing).older.areOffered;
}

export async function restoreDraft(): Promise<void> {
  const drawing = frontDrawing();
  if (drawing) await keeperOf(drawing).older.restore();
}

export function discardDraft(): void {
  const drawing = frontDrawing();
  if (drawing) keeperOf(drawing).older.discard();
}

/** The person closes the window, and wants nothing of what isn't saved. */
export async function dropAllDrafts(): Promise<void> {
  await Promise.all(unsavedDrawings().map(dropDrafts));
}

/** The system ends the application: done once the next start can bring everything back. */
export async function keepAllDrafts(): Promise<void> {
  keepTyped();
  engineInFront().finishHalfDrawn();
  await Promise.all(unsavedDrawings().map((drawing) => keeperOf(drawing).finish()));
}

function unsavedDrawings(): Drawing[] {
  const { tabs } = viewerStore.get().tabs;
  return tabs.map(({ drawing }) => drawing).filter(isUnsaved);
}

/** For a drawing whose tab has closed without its changes, because the person said so. */
export async function dropDrafts(drawing: Drawing): Promise<void> {
  await keeperOf(drawing).discard();
}

/** For any other drawing whose tab has closed: its drafts come back when it is opened again, in whichever window. */
export function leaveDrafts(drawing: Drawing): void {
  keeperOf(drawing).letGo();
}
