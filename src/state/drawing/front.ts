import { Emitter } from "@quorvel/core/events/emitter";
import type { Drawing } from "./drawing";
import type { Turn } from "./turns";

export interface FrontChange {
  readonly drawing: Drawing | null;
  readonly before: Drawing | null;
}

const events = new Emitter<{ change: FrontChange }>({
  onListenerError: (error) => console.error("A listener of the drawing in front failed:", error),
});
let front: Drawing | null = null;

/** The drawing that is shown and ready, or null. */
export function frontDrawing(): Drawing | null {
  return front;
}

/** For work that took a while, and is for the drawing that was in front when it began. */
export function assertInFront(drawing: Drawing | null): void {
  if (front !== drawing) throw new Error("another drawing was opened meanwhile");
}

/** For showing and leaving a drawing alone, which happen only inside a turn. */
export function setFrontDrawing(drawing: Drawing | null, turn: Turn): void {
  if (turn.isOver) throw new Error("The drawing in front changes only inside a turn.");
  if (drawing === front) return;
  const before = front;
  front = drawing;
  events.emit("change", { drawing, before });
}

/** Returns the function that removes the listener. */
export function onFrontChange(listener: (change: FrontChange) => void): () => void {
  return events.on("change", listener);
}

/**
 * Tells of a drawing that comes to the front after another. One that is shown anew, as after a page edit, is none. Returns the
 * function that removes the listener.
 */
export function onOtherDrawing(listener: (drawing: Drawing) => void): () => void {
  let last = front && new WeakRef(front); // it may be closed, and is big
  return onFrontChange(({ drawing }) => {
    if (!drawing || drawing === last?.deref()) return;
    last = new WeakRef(drawing);
    listener(drawing);
  });
}
