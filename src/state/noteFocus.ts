import { keptText } from "@app/model/keptSetting";
import { toolStyleFor } from "@app/model/saved-tools/toolStyle";
import { isFixed } from "../model/markupRow";
import { rowsById } from "../model/rowsById";
import { appStore } from "./app-store/appStore";
import { showToastOf } from "./drawing/drawingToast";
import { frontDrawing } from "./drawing/front";
import { callEngine } from "./engine-access/adapterAccess";
import { applyToolToEngine } from "./engine-access/engineCommands";
import { lendUnits, measureAsDrawing } from "./labelUnits";
import { showRightPanel } from "./sidePanels";
import { Store } from "./store";
import { typeAheadOn } from "./typeAhead";
import { useStore } from "./useStore";
import { viewerStore } from "./viewer-store/viewerStore";

/** The markups, by id, that something asked to have open for typing. Whoever opens one takes the wish back with null. */
interface NoteWishes {
  /** Its row in the comments panel. */
  readonly inPanel: string | null;
  /** Its box on the sheet. */
  readonly onSheet: string | null;
  /** The name of any markup, in its row. */
  readonly renamed: string | null;
}

export const noteWishes = new Store<NoteWishes>({ inPanel: null, onSheet: null, renamed: null });

/** Shows a markup's row in the comments panel with its name ready to be typed; null takes the wish back. */
export function renameInPanel(id: string | null): void {
  noteWishes.set({ renamed: id });
  if (id === null) return;
  showRightPanel("notes");
  select(id);
}

function select(id: string): void {
  appStore.set({ selection: [id] });
  callEngine("Selecting", (adapter) => adapter.select([id]));
}

/** Its comment can be written in the comments panel. Null takes the wish back. */
export function focusNoteInPanel(id: string | null): void {
  noteWishes.set({ inPanel: id });
  // The wide list has no such field.
  if (id !== null && !appStore.get().panels.notesWide) typeAheadOn(id, fieldAbout(id, "Comment"));
}

/** Set for those who know how to comment on a markup. */
const keptKnown = keptText("quorvel-markup.comments-known", (text) => text);
let isCommentOffered = false;

/** While a tool is in hand, nothing beside a new shape says how to comment on it. Newcomers are told at their first one. */
export function offerComment(id: string): void {
  const drawing = frontDrawing();
  if (!drawing || isCommentOffered || appStore.get().panels.right === "notes" || keptKnown.get()) return;
  isCommentOffered = true;
  const run = () => {
    select(id);
    commentOnSelection();
  };
  showToastOf(drawing, "Say in a comment what it is about.", "info", { label: "Comment", run });
}

/**
 * Shows what is said about the selected markup. The first comment on it can be typed at once, and a reply when the panel
 * shows already.
 */
export function commentOnSelection(): void {
  keptKnown.set("yes");
  const { selection, markups } = appStore.get();
  const isShown = areCommentsShown();
  showComments();
  const byId = rowsById(markups);
  const rows = selection.flatMap((id) => byId.get(id) ?? []);
  const [row] = rows;
  if (row && rows.length === 1) {
    if (!row.contents && !isFixed(row)) focusNoteInPanel(row.id);
    else if (isShown) document.querySelector<HTMLElement>(fieldAbout(row.id, "Reply"))?.focus();
  }
}

/** The wide list of markups takes the panel's place. */
function areCommentsShown(): boolean {
  const { right, notesWide } = appStore.get().panels;
  return right === "notes" && !notesWide;
}

function showComments(): void {
  if (!areCommentsShown()) appStore.set(({ panels }) => ({ panels: { ...panels, notesWide: false } }));
  showRightPanel("notes");
}

export function focusNoteOnSheet(id: string | null): void {
  noteWishes.set({ onSheet: id });
}

/** True for the row that the person wants to write in. */
export function useIsFocusedInPanel(id: string): boolean {
  return useStore(noteWishes, ({ inPanel }) => inPanel === id);
}

export function useIsFocusedOnSheet(id: string): boolean {
  return useStore(noteWishes, ({ onSheet }) => onSheet === id);
}

/** Selects a note and lets the person write: in its box on the sheet or in the comments panel, as they chose. */
export function openNoteForTyping(id: string): void {
  if (appStore.get().doc.phase !== "ready") return;
  const { tool, toolStyles } = appStore.get();
  if (tool !== "select") {
    appStore.set({ tool: "select", style: toolStyleFor(toolStyles, "select"), activeSavedTool: null });
    lendUnits(null);
    measureAsDrawing();
    applyToolToEngine();
  }
  select(id);
  if (showsNotesOnSheet()) {
    focusNoteOnSheet(id);
    typeAheadOn(id, fieldAbout(id, "Comment"));
    return;
  }
  showComments();
  focusNoteInPanel(id);
}

/** Where it is written, in the panel or on the sheet. */
function fieldAbout(id: string, label: "Comment" | "Reply"): string {
  return `[data-about="${CSS.escape(id)}"] [contenteditable][aria-label="${label}"]`;
}

/** Notes show their text beside them, unless the comments panel does. */
function showsNotesOnSheet(): boolean {
  return viewerStore.get().settings.noteText && !areCommentsShown();
}

/** The selected note whose box shows on the sheet. */
export function shownNoteId(): string | null {
  const { selection, markups } = appStore.get();
  if (selection.length !== 1 || !showsNotesOnSheet()) return null;
  const row = markups.find(({ id }) => id === selection[0]);
  return row?.kind === "note" ? row.id : null;
}

const MAX_TOOLTIP = 100;

/** What a note says while the pointer rests on it. */
export function noteTooltip(contents: string): string {
  const text = contents.trim();
  return text.length > MAX_TOOLTIP ? `${text.slice(0, MAX_TOOLTIP).trimEnd()}...` : text;
}
