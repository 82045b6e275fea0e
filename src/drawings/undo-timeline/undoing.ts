import type { SheetWay } from "@app/model/sheets/sheetWays";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { noteUndoable } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { showToastOf } from "@app/state/drawing/drawingToast";
import { assertInFront, frontDrawing } from "@app/state/drawing/front";
import { inTurnOf, type Turn } from "@app/state/drawing/turns";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { pagePanelStore, waitForPagePanel } from "@app/state/panel-stores/pagePanelStore";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { invertMatrix } from "@quorvel/core/geometry/matrix";
import { messageOf } from "@quorvel/core/messageOf";
import type { HistorySnapshot } from "@quorvel/tools/editing/markupHistory";
import { isSameMarkup } from "../drafts/draftTexts";
import { pageWay, type SheetWays } from "../drafts/pageWays";
import { keeperOf } from "../save-state/draftKeeper";
import type { DrawingMoment } from "./drawingMoment";
import { type ShownChange, showChanged } from "./showChanged";
import { endWithNextStep, latestStep, markupHistory, moveTimeline, stateNow, timelines } from "./timeline";
import { type DocumentStep, type NextStep, NO_HISTORY } from "./undoTimeline";

type Direction = "undo" | "redo";

let isRunning = false;
/** Takes away what was told of the step before, if it is still there. */
let endNews = () => {};

/** Takes back the last change of the drawing in front, of whatever kind. True when there was one. */
export function undo(): Promise<boolean> {
  return step("undo");
}

export function redo(): Promise<boolean> {
  return step("redo");
}

/** Tells of the step that was just recorded, and offers to take it back until another one follows. */
export function offerUndo(text: string): void {
  const step = latestStep();
  const run = () => {
    markupHistory()?.flush(); // what is being drawn may be a newer step
    if (latestStep() === step) void undo();
  };
  const action = { label: "Undo", run };
  endWithNextStep(action);
  showToast(text, "info", action);
}

async function step(direction: Direction): Promise<boolean> {
  const drawing = frontDrawing();
  if (isRunning || !drawing) return false;
  if (nextStep(drawing, direction).kind === "markup") return stepMarkups(drawing, direction);
  isRunning = true;
  try {
    await waitForPagePanel();
    const next = nextStep(drawing, direction);
    if (next.kind === "none") {
      endNews = showToastOf(drawing, `There is nothing to ${direction}.`);
      return false;
    }
    assertInFront(drawing);
    if (next.kind === "markup") return stepMarkups(drawing, direction);
    await stepDocument(drawing, next.step, direction);
    keeperOf(drawing).stepped();
    endNews = showToastOf(drawing, `${direction === "undo" ? "Undone" : "Redone"}: ${next.step.what.toLowerCase()}`);
    return true;
  } catch (error) {
    const message = messageOf(error);
    showToast(`${direction === "undo" ? "Undo" : "Redo"} failed: ${message}`, "error");
    return false;
  } finally {
    isRunning = false;
  }
}

function nextStep(drawing: Drawing, direction: Direction): NextStep {
  const { history } = drawing;
  const timeline = timelines.of(drawing);
  history?.flush();
  return direction === "undo" ? timeline.nextUndo(history) : timeline.nextRedo(history);
}

/** Most people see what becomes of the markups: only what nobody can see is shown as a message. */
function stepMarkups(drawing: Drawing, direction: Direction): boolean {
  const { history, store } = drawing;
  const { revision, size } = store;
  const isDone = moveTimeline(() => history?.[direction]() ?? false);
  // Pages that are being changed show it before their file has it.
  if (!pagePanelStore.get().busy) keeperOf(drawing).stepped();
  endNews();
  if (isDone && store.revision === revision) {
    endNews = showToastOf(drawing, "That was changed or deleted since, and stays as it is.");
  } else if (isDone) {
    const more = store.size - size;
    const what = more === 0 ? "" : `: ${countText(Math.abs(more), "markup")} ${more > 0 ? "back" : "removed"}`;
    announceLive(`${direction === "undo" ? "Undone" : "Redone"}${what}.`);
  }
  return isDone;
}

async function stepDocument(drawing: Drawing, step: DocumentStep, direction: Direction): Promise<void> {
  if (step.custom) {
    const history = drawing.history?.snapshot() ?? NO_HISTORY;
    await step.custom[direction]();
    finish(drawing, step, direction, step.before, history);
    return;
  }
  const known = new Set(drawing.store.all());
  pagePanelStore.set({ busy: direction === "undo" ? "Undo" : "Redo", menu: null });
  try {
    await inTurnOf(drawing, async (turn) => {
      await drawing.writing;
      await engineFor(drawing).settleBackgroundWork();
      assertInFront(drawing);
      if (!timelines.of(drawing).isNext(step, direction)) throw new Error("the drawing has changed meanwhile");
      const to = direction === "undo" ? step.before : step.after;
      if (!to) throw new Error("nothing is known of the drawing after this step");
      const { columns: made } = step;
      const columns = made && direction === "undo" ? { from: made.to, to: made.from } : made;
      const change = {
        to,
        replaces: step.changesMarkups ? markupsOfStep(step, known) : null,
        keepsBeside: !step.changesBeside,
        columns,
        sheetWays: sheetWaysTo(step, direction, drawing.pageIds),
      };
      const shown = await step.inPlace?.show(drawing, to, direction, turn);
      const left = shown ?? (await show(drawing, change, turn));
      if (step.formerDisk) step.formerDisk = exchangeDisk(drawing, step.formerDisk, direction);
      finish(drawing, step, direction, left, drawing.history?.snapshot() ?? NO_HISTORY);
    });
  } finally {
    pagePanelStore.set({ busy: null, progress: null });
  }
}

/**
 * Of the markups that are there, and those that have gone, what the step puts back as it was. What people have done since is
 * undone by now: all that differs is from others, who would lose it.
 */
function markupsOfStep({ left }: DocumentStep, present: ReadonlySet<Annotation>): ReadonlySet<Annotation> {
  const former = new Map(left.map((markup) => [markup.id, markup]));
  const there = new Set([...present].map(({ id }) => id));
  const isSame = (markup: Annotation) => {
    const before = former.get(markup.id);
    return before !== undefined && isSameMarkup(before, markup);
  };
  return new Set([...[...present].filter(isSame), ...left.filter(({ id }) => !there.has(id))]);
}

/** By the pages that the drawing has now. */
function sheetWaysTo(
  { sheetWays, before }: DocumentStep,
  direction: Direction,
  pageIds: readonly string[],
): SheetWays | undefined {
  if (!sheetWays || direction === "redo") return sheetWays ?? undefined;
  const toNow = pageWay(before.pageIds, pageIds);
  const back = [...sheetWays].map(([page, { way, print }]): [number, SheetWay] => [
    toNow(page),
    { way: invertMatrix(way), print: 1 / print },
  ]);
  return new Map(back);
}

/** The file that saves build on goes and comes with the bytes; one that was saved since the step stays. */
function exchangeDisk(
  drawing: Drawing,
  former: NonNullable<DocumentStep["formerDisk"]>,
  direction: Direction,
): DocumentStep["formerDisk"] {
  const { disk, saves } = drawing;
  if (direction === "undo") {
    if (saves === former.saves) drawing.disk = former.disk;
    return former;
  }
  drawing.disk = null;
  return { disk, saves };
}

async function show(drawing: Drawing, change: ShownChange, turn: Turn): Promise<DrawingMoment> {
  const { bytes, contents } = change.to;
  if (contents || !bytes) return showChanged(drawing, change, turn);
  const left = stateNow(drawing);
  engineFor(drawing).setDocumentBytes(bytes);
  noteUndoable(drawing);
  return left;
}

function finish(
  drawing: Drawing,
  step: DocumentStep,
  direction: Direction,
  left: DrawingMoment,
  leftHistory: HistorySnapshot,
): void {
  const timeline = timelines.of(drawing);
  moveTimeline(() => {
    if (direction === "undo") timeline.undone(step, left, leftHistory, drawing.history);
    else timeline.redone(step, left, leftHistory, drawing.history);
    if (step.changesMarkups) step.left = drawing.store.all();
  });
}
