import type { DocState } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { inTurn, type Turn } from "@app/state/drawing/turns";
import { currentAdapter } from "@app/state/engine-access/adapterAccess";
import { documentHooks } from "@app/state/engine-access/hooks/commandHooks";
import type { OpenOptions } from "@app/state/engine-access/operations/lifecycle";
import type { KeptCopy, NewCopy } from "@app/state/engine-access/pageActions";
import { MOST_BEHIND_MS, newDrawing } from "@app/state/newDrawing";
import { messageOf } from "@quorvel/core/messageOf";
import { activeDrawing, showActive } from "../tabs/showing";
import { addPendingOpen, dropPendingOpens, endPendingOpen } from "./pendingOpens";

/** Where a file's bytes are from that aren't on the disk: equal ones have drafts of their own. */
export interface FileOrigin {
  /** The id of the file in the library, or in an account. */
  readonly home?: string;
  readonly keptCopy?: KeptCopy;
}

/** What is known of a file beside its content, and how it is opened. */
export interface OpenRequest extends FileOrigin, Pick<OpenOptions, "id" | "token" | "seen"> {
  /** Waits for what is being opened, where others take its place. */
  readonly isQueued?: boolean;
  /** Asked when its turn comes: whether it only gets a tab, and the drawing that is in front by then stays there. */
  readonly staysBehind?: () => boolean;
  /** The turn of the caller. Then nothing but a failure ends it. */
  readonly within?: Turn;
  /** False for a drawing whose markups are kept elsewhere: what an earlier copy left in drafts would be laid over it. */
  readonly hasDrafts?: boolean;
  /** The bytes are this copy of a drawing that was never saved. */
  readonly newCopy?: NewCopy;
}

/** The error that the page shows in place of a drawing that could not be opened. */
let failure: DocState | null = null;
let onceOpen: (() => void) | null = null;

/**
 * Opens one drawing when its turn comes, and gives it a tab. Null when it wasn't opened: because the person went on to
 * something else, or for a reason that the page shows. The other drawings and tabs stay as they are.
 */
export async function openInTurn(
  name: string,
  { isQueued = false, staysBehind = () => false, within }: OpenRequest,
  open: (turn: Turn, signal: AbortSignal, isBehind: boolean) => Promise<Drawing>,
): Promise<Drawing | null> {
  if (!mayOpen(name)) return null;
  const pending = new AbortController();
  const { signal } = pending;
  if (!within && !isQueued) {
    dropPendingOpens();
    addPendingOpen(pending);
  }
  return inTurn(async (turn) => {
    if (signal.aborted) return null;
    const isBehind = frontDrawing() !== null && staysBehind();
    // Nobody sees that one behind is being opened, nor gives it up by going on.
    if (!within && !isBehind) addPendingOpen(pending);
    try {
      if (!mayOpen(name)) {
        await showActive(turn); // what this one has given up may have taken it away
        return null;
      }
      const adapter = currentAdapter();
      const before = frontDrawing();
      const isBeforeShown = () => before !== null && frontDrawing() === before;
      const stopShowing = showOpening(name);
      let leaving: Promise<void> | null = null;
      const timer = setTimeout(() => {
        if (!isBehind && isBeforeShown()) leaving = adapter.leaveDrawing(turn, signal);
      }, MOST_BEHIND_MS);
      onceOpen = null;
      try {
        const drawing = await open(turn, signal, isBehind);
        signal.throwIfAborted();
        newDrawing.set({ isOpening: false }); // it has its tab now, and would count twice
        documentHooks.afterOpen?.(drawing);
        runWaiting();
        return drawing;
      } catch (error) {
        if (!isBeforeShown()) await adapter.leaveDrawing(turn); // a preview may be there
        throw error;
      } finally {
        clearTimeout(timer);
        await leaving;
        stopShowing();
      }
    } catch (error) {
      if (!signal.aborted) await tellFailure(name, messageOf(error), turn);
      return null;
    } finally {
      newDrawing.set({ isOpening: false });
      endPendingOpen(pending);
    }
  }, within);
}

/** Files that are being opened together, by what was in front before them. Once the signal aborts, they open behind. */
const groups = new Set<{ readonly before: Drawing | null; readonly signal: AbortSignal }>();

/** For files that are opened together, as `stayAtWork` tells. The answer ends that. */
export function openTogether(signal: AbortSignal): () => void {
  const group = { before: frontDrawing(), signal };
  groups.add(group);
  return () => groups.delete(group);
}

/** Who writes, and rests for this long, is interrupted. */
export const REST_MS = 1500;

const lastLetterAt = new WeakMap<Drawing, number>();

/** Whether somebody is in the midst of a text at the drawing in front, also where the next letter is still to come. */
export function isWriting(): boolean {
  const drawing = frontDrawing();
  return drawing !== null && performance.now() - (lastLetterAt.get(drawing) ?? Number.NEGATIVE_INFINITY) < REST_MS;
}

/** Who goes to another window in the midst of a text may open a file there, and wants to see it. */
export function stopWriting(): void {
  const front = frontDrawing();
  if (front) lastLetterAt.delete(front);
}

/**
 * The person has pressed or typed something. If the drawing in front was opened with others that still come, those open behind
 * it: they would take away the dialog or the text that was begun. Whoever writes a text or draws stays in any case, or the next
 * letters and strokes would go to another drawing.
 */
export function stayAtWork(work: "text" | "drawing" | null = null): void {
  const front = frontDrawing();
  if (!front || front !== activeDrawing()) return; // one without its tab is still being opened itself
  if (work === "text") lastLetterAt.set(front, performance.now());
  else lastLetterAt.delete(front); // a press or a command ends the text, and may ask for another drawing
  const isDisturbed = [...groups].some(({ before, signal }) => (work || before !== front) && !signal.aborted);
  if (isDisturbed && dropPendingOpens()) void inTurn(showActive); // it may be about to be left
}

/** Tells that this drawing opens, from when no other is in front any more. The answer ends that. */
function showOpening(name: string): () => void {
  const show = () => {
    if (frontDrawing()) return;
    stop();
    newDrawing.set({ isOpening: true });
    appStore.set({ doc: { phase: "loading", name, error: null, pages: [] } });
  };
  const stop = onFrontChange(show);
  show();
  return stop;
}

function mayOpen(name: string): boolean {
  return documentHooks.beforeOpen?.(name) ?? true;
}

/** The drawing that the person was at comes back, or has stayed. Where there was none, the page shows why. */
async function tellFailure(name: string, error: string, turn: Turn): Promise<void> {
  if (!activeDrawing()) return showFailure(name, error);
  await showActive(turn);
  showToast(error.includes(name) ? error : `${name}: ${error}`, "error");
}

function showFailure(name: string, error: string): void {
  failure = { phase: "error", name, error, pages: [] };
  appStore.set({ doc: failure });
}

export function isFailureShown(): boolean {
  return frontDrawing() === null && appStore.get().doc === failure;
}

/** For what can't be a drawing. It takes no drawing off the screen. */
export function refuseToOpen(name: string, error: string): void {
  const { phase } = appStore.get().doc;
  if (phase === "empty" || phase === "error") showFailure(name, error);
  else showToast(error, "error");
}

/** For what the person asks of a drawing that is only previewed: it runs when the drawing is open, and not without it. */
export function runOnceOpen(work: () => void): void {
  onceOpen = work;
}

function runWaiting(): void {
  onceOpen?.();
  onceOpen = null;
}
