import { showToast } from "@app/state/app-store";
import { type Drawing, frontDrawing, inTurn, noteChange, type Turn } from "@app/state/drawing";
import { currentAdapter } from "@app/state/engine-access";
import { pagePanelStore, waitForPagePanel } from "@app/state/panel-stores/pagePanelStore";
import type { HistorySnapshot } from "@quorvel/tools/editing/markupHistory";
import type { DocumentState } from "./documentState";
import { type ShownChange, showChanged } from "./showChanged";
import { markupHistory, moveTimeline, stateNow, timeline } from "./timeline";
import { type DocumentStep, type NextStep, NO_HISTORY } from "./undoTimeline";

type Direction = "undo" | "redo";

let isRunning = false;

/** Takes back the last change of the drawing in front, of whatever kind. True when there was one. */
export function undo(): Promise<boolean> {
  return step("undo");
}

export function redo(): Promise<boolean> {
  return step("redo");
}

async function step(direction: Direction): Promise<boolean> {
  if (isRunning || !frontDrawing()) return false;
  if (nextStep(direction).kind === "markup") return stepMarkups(direction);
  isRunning = true;
  try {
    await waitForPagePanel();
    const next = nextStep(direction);
    if (next.kind === "none") return false;
    if (next.kind === "markup") return stepMarkups(direction);
    await stepDocument(next.step, direction);
    showToast(`${direction === "undo" ? "Undone" : "Redone"}: ${next.step.what.toLowerCase()}`);
    return true;
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    showToast(`${direction === "undo" ? "Undo" : "Redo"} failed: ${message}`, "error");
    return false;
  } finally {
    isRunning = false;
  }
}

function nextStep(direction: Direction): NextStep {
  const history = markupHistory();
  history?.flush();
  return direction === "undo" ? timeline.nextUndo(history) : timeline.nextRedo(history);
}

function stepMarkups(direction: Direction): boolean {
  return moveTimeline(() => markupHistory()?.[direction]() ?? false);
}

async function stepDocument(step: DocumentStep, direction: Direction): Promise<void> {
  const drawing = frontDrawing();
  if (!drawing) throw new Error("no drawing is open");
  if (step.custom) {
    const history = markupHistory()?.snapshot() ?? NO_HISTORY;
    await step.custom[direction]();
    finish(step, direction, step.before, history);
    return;
  }
  const known = new Set(drawing.store.all());
  pagePanelStore.set({ busy: direction === "undo" ? "Undo" : "Redo", menu: null });
  try {
    await inTurn(async (turn) => {
      await drawing.writing;
      await currentAdapter().settleBackgroundWork();
      if (frontDrawing() !== drawing) throw new Error("another drawing was opened meanwhile");
      if (!timeline.isNext(step, direction)) throw new Error("the drawing has changed meanwhile");
      const to = direction === "undo" ? step.before : step.after;
      if (!to) throw new Error("nothing is known of the drawing after this step");
      const history = markupHistory(); // it can still be read when the drawing has been left
      const change = { to, replaces: step.changesMarkups ? known : null, keepsBeside: !step.changesBeside };
      const left = await show(drawing, change, turn);
      finish(step, direction, left, history?.snapshot() ?? NO_HISTORY);
    });
  } finally {
    pagePanelStore.set({ busy: null, progress: null });
  }
}

async function show(drawing: Drawing, change: ShownChange, turn: Turn): Promise<DocumentState> {
  const { bytes, contents } = change.to;
  if (contents || !bytes) return showChanged(drawing, change, turn);
  const left = stateNow(drawing);
  currentAdapter().setDocumentBytes(bytes);
  noteChange(drawing);
  return left;
}

function finish(step: DocumentStep, direction: Direction, left: DocumentState, leftHistory: HistorySnapshot): void {
  moveTimeline(() => {
    if (direction === "undo") timeline.undone(step, left, leftHistory, markupHistory());
    else timeline.redone(step, left, leftHistory, markupHistory());
  });
}
