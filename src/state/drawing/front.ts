import { Emitter } from "@quorvel/core/events/emitter";
import { appStore } from "../app-store/appStore";
import { shownName } from "../viewer-store/viewerStore";
import type { Drawing } from "./drawing";
import type { Turn } from "./turns";

export interface FrontChange {
  readonly drawing: Drawing | null;
  readonly before: Drawing | null;
}

const events = new Emitter<{ change: FrontChange; seen: Drawing }>({
  onListenerError: (error) => console.error("A listener of the drawing in front failed:", error),
});
let front: Drawing | null = null;
/**
 * The drawing that the person has before them, or the last that they had: between two, and during a page edit, there is none.
 * It may be closed, and is big.
 */
let latest: WeakRef<Drawing> | null = null;
/** How many pieces of work have a drawing in front that the person didn't ask to see. */
let visits = 0;
const afterVisits: (() => void)[] = [];

/** The drawing that is shown and ready, or null. */
export function frontDrawing(): Drawing | null {
  return front;
}

/** Work was meant for a drawing that is no longer in front. It did nothing to any other. */
export class DrawingLeftError extends Error {
  constructor(drawing: Drawing | null) {
    super(drawing ? `${shownName(drawing)} is no longer in front` : "another drawing was opened meanwhile");
  }
}

/** For work that took a while, and is for the drawing that was in front when it began. */
export function assertInFront(drawing: Drawing | null): void {
  if (front !== drawing) throw new DrawingLeftError(drawing);
}

/** For showing and leaving a drawing alone, which happen only inside a turn. */
export function setFrontDrawing(drawing: Drawing | null, turn: Turn): void {
  if (turn.isOver) throw new Error("The drawing in front changes only inside a turn.");
  if (drawing === front) return;
  const before = front;
  front = drawing;
  const isSeen = noteSeen();
  events.emit("change", { drawing, before });
  if (isSeen && drawing) events.emit("seen", drawing);
}

/** For work that needs another drawing in front for a moment: what belongs to the one that the person sees stays open. */
export async function whileVisiting<Result>(work: () => Promise<Result>): Promise<Result> {
  visits++;
  try {
    return await work();
  } finally {
    visits--;
    if (noteSeen() && front) events.emit("seen", front);
    if (visits === 0) for (const work of afterVisits.splice(0)) work();
  }
}

/** For what a person asks of the drawing that they see: at once, or when it is in front again. */
export function inSeenDrawing(work: () => void): void {
  if (visits > 0) afterVisits.push(work);
  else work();
}

function noteSeen(): boolean {
  if (visits > 0 || !front) return false;
  latest = new WeakRef(front);
  return true;
}

/** Returns the function that removes the listener. */
export function onFrontChange(listener: (change: FrontChange) => void): () => void {
  return events.on("change", listener);
}

/** Tells of each drawing that takes the place of another; one that is shown anew does not. For what was chosen for one alone. */
export function onOtherDrawing(listener: (drawing: Drawing) => void): () => void {
  let last = latest;
  return events.on("seen", (drawing) => {
    if (drawing === last?.deref()) return;
    last = latest;
    listener(drawing);
  });
}

/** The drawing that the person has before them, to be compared later; null while there is none. */
export function drawingSeen(): WeakRef<Drawing> | null {
  return isNoneThere() ? null : latest;
}

/** Whether the person has this drawing before them. */
export function isSeen(drawing: Drawing): boolean {
  return (drawingSeen()?.deref() ?? front) === drawing;
}

/** A sentence about work on a drawing, which it names while the person has another before them. */
export function aboutDrawing(drawing: Drawing | null, sentence: string): string {
  return !drawing || isSeen(drawing) ? sentence : `${shownName(drawing)}: ${sentence}`;
}

/**
 * For what belongs to the drawing in front, as a dialog does: tells once when another has taken its place, or none is left. A
 * page edit shows the same drawing anew, and doesn't count. What was there before any drawing belongs to the first that comes.
 * What was asked for earlier names the drawing `seen` then. Returns the function that removes the listener.
 */
export function closeWithDrawing(close: () => void, seen: WeakRef<Drawing> | null = null): () => void {
  let own = seen ?? drawingSeen();
  if (own?.deref() !== drawingSeen()?.deref()) {
    close();
    return () => {};
  }
  const end = () => {
    stop();
    close();
  };
  const offs = [
    events.on("seen", (drawing) => {
      if (own && own.deref() !== drawing) end();
      else own = latest;
    }),
    appStore.subscribe(() => own && isNoneThere() && end()),
  ];
  const stop = () => {
    for (const off of offs) off();
  };
  return stop;
}

function isNoneThere(): boolean {
  const { phase } = appStore.get().doc;
  return phase === "empty" || phase === "error";
}
