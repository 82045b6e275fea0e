import { Emitter } from "@quorvel/core/events/emitter";
import { appStore } from "../app-store/appStore";
import type { DrawingTab } from "../viewer-store/tabList";
import { viewerStore } from "../viewer-store/viewerStore";
import type { Drawing } from "./drawing";
import { frontDrawing, onFrontChange } from "./front";

const events = new Emitter<{ change: Drawing; undoable: Drawing; saved: Drawing; "taken-back": Drawing }>({
  onListenerError: (error) => console.error("A listener of drawings' changes failed:", error),
});

export function isUnsaved({ changes, savedChanges }: Drawing): boolean {
  return changes !== savedChanges;
}

/**
 * While a save is being written, its file may have what was changed last. So may that of a save that failed, which has left a
 * place for drafts: then only another save can tell that a change is taken back.
 */
export function mayHaveMore({ writing, drafts }: Drawing): boolean {
  return writing !== null || drafts.length > 1;
}

/** To be told of everything that a save would write. */
export function noteChange(drawing: Drawing): void {
  drawing.changes++;
  publish(drawing);
  events.emit("change", drawing);
}

/**
 * As `noteChange`, for what undo takes back whole: the file of the drawing, its pages, and what `elementsBesideMarkups` gives.
 * Once they are as they were saved, nothing may be left of the change. Of markups' own changes the store tells.
 */
export function noteUndoable(drawing: Drawing): void {
  events.emit("undoable", drawing);
  noteChange(drawing);
}

/** Tells of every `noteUndoable`, before `onDrawingChange` does. Returns the function that removes the listener. */
export function onUndoableChange(listener: (drawing: Drawing) => void): () => void {
  return events.on("undoable", listener);
}

/** Tells of every `noteChange`. Returns the function that removes the listener. */
export function onDrawingChange(listener: (drawing: Drawing) => void): () => void {
  return events.on("change", listener);
}

/** `changes` is the count that the saved picture was taken with: what came after it stays unsaved. */
export function noteSaved(drawing: Drawing, changes: number): void {
  drawing.saves++;
  noteSavedChanges(drawing, changes);
}

function noteSavedChanges(drawing: Drawing, changes: number): void {
  drawing.savedChanges = changes;
  publish(drawing);
  events.emit("saved", drawing);
}

/** Tells of every `noteSaved` and `noteTakenBack`. Returns the function that removes the listener. */
export function onNotedSaved(listener: (drawing: Drawing) => void): () => void {
  return events.on("saved", listener);
}

/** To be told when the drawing is again as it was last saved: nothing is left that a save would write. */
export function noteTakenBack(drawing: Drawing): void {
  noteSavedChanges(drawing, drawing.changes);
  events.emit("taken-back", drawing);
}

export function onTakenBack(listener: (drawing: Drawing) => void): () => void {
  return events.on("taken-back", listener);
}

/** A new tab for a drawing. */
export function tabOf(drawing: Drawing): DrawingTab {
  return { id: drawing.id, name: drawing.name, dirty: isUnsaved(drawing), drawing };
}

/** Brings the copies that the views read up to date. */
function publish(drawing: Drawing): void {
  const { tabs } = viewerStore.get();
  const tab = tabs.tabs.find((candidate) => candidate.drawing === drawing);
  const now = tabOf(drawing);
  if (tab && (tab.dirty !== now.dirty || tab.name !== now.name)) {
    viewerStore.set({ tabs: { ...tabs, tabs: tabs.tabs.with(tabs.tabs.indexOf(tab), now) } });
  }
  if (frontDrawing() === drawing) appStore.publishDirty(now.dirty);
}

onFrontChange(({ drawing }) => appStore.publishDirty(drawing !== null && isUnsaved(drawing)));
