import { isFixed } from "@app/model/markupRow";
import { isTextEntryTarget } from "@app/model/shortcuts";
import { type AppState, appStore } from "@app/state/app-store";
import { openCommentForTyping } from "@app/state/noteFocus";
import { viewerStore } from "@app/state/viewer-store";

/** Letters that follow each other as quickly are a word. */
const WORD_MS = 600;

/** The first letter after a shape was drawn, and what it may have changed. */
interface FirstLetter extends Pick<AppState, "ribbon" | "panels"> {
  readonly letter: string;
  readonly at: number;
  readonly shape: string;
}

let first: FirstLetter | null = null;

/**
 * One letter takes up a tool, also right after a shape was drawn. Who types a word there means the comment of the shape:
 * the second letter opens it, with both in it. True when it did.
 */
export function writesOnDrawnShape(event: KeyboardEvent): boolean {
  const before = first;
  first = null;
  const { key, timeStamp: at } = event;
  const isLetter = /^\p{L}$/u.test(key) && !event.ctrlKey && !event.metaKey && !event.altKey && !event.repeat;
  if (!isLetter || isTextEntryTarget(event.target)) return false;
  if (before && at - before.at < WORD_MS) {
    const { ribbon, panels, letter, shape } = before;
    appStore.set({ ribbon, panels });
    viewerStore.set({ marquee: false });
    openCommentForTyping(shape, letter + key);
    event.preventDefault();
    return true;
  }
  const shape = drawnShape();
  const { ribbon, panels } = appStore.get();
  if (shape !== null) first = { letter: key, at, shape, ribbon, panels };
  return false;
}

/** The shape that is selected because it has just been drawn, while nothing is said about it. */
function drawnShape(): string | null {
  const { tool, selection, markups, panels } = appStore.get();
  if (tool === "select" || tool === "pan" || selection.length !== 1 || panels.notesWide) return null;
  const row = markups.find(({ id }) => id === selection[0]);
  return row && !row.contents && !row.measurement && !isFixed(row) ? row.id : null;
}
