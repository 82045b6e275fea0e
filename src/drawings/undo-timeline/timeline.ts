import { appStore } from "@app/state/app-store";
import { type Drawing, frontDrawing, onFrontChange } from "@app/state/drawing";
import { currentAdapter, historyHooks } from "@app/state/engine-access";
import { type PageUndoStep, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { onSaved } from "../save-state";
import { contentsAsXfdf, type DocumentState, stateOfBytes } from "./documentState";
import { type CustomActions, type DocumentStep, type NewStep, type StepHistory, UndoTimeline } from "./undoTimeline";

/** What can be undone in the drawing that is, or was last, in front. */
export const timeline = new UndoTimeline();
const NO_BYTES = new Uint8Array();

let drawing: Drawing | null = null;
/** The timeline itself changes the markups' history: that is no new change. */
let isMoving = false;

export function markupHistory(): MarkupHistory | null {
  return currentAdapter().engineHandles()?.markup?.history ?? null;
}

/** Changes the timeline together with the markups' history, and tells the page. */
export function moveTimeline<Result>(change: () => Result): Result {
  isMoving = true;
  try {
    return change();
  } finally {
    isMoving = false;
    publish();
  }
}

/**
 * To be called just before other bytes take the place of those of the drawing in front, where its pages and markups stay as
 * they are.
 */
export function recordDocChange({ what }: Pick<DocumentStep, "what">): DocumentStep {
  const front = frontDrawing();
  if (!front) throw new Error("no drawing is open");
  return recordInPlace(what, stateNow(front), null);
}

/** Changes that undo themselves, as of a form field. */
export function recordCustomSteps(steps: readonly (CustomActions & Pick<DocumentStep, "what">)[]): void {
  const front = frontDrawing();
  if (!front) return;
  const nothing = { bytes: null, file: null, pageIds: [], page: appStore.get().page, contents: null };
  for (const { what, undo, redo } of steps) recordInPlace(what, nothing, { undo, redo });
}

/** The markups' history lies in the step from now on. */
function recordInPlace(what: string, before: DocumentState, custom: CustomActions | null): DocumentStep {
  return moveTimeline(() => {
    const history = markupHistory();
    const step = timeline.record({ what, before, custom }, history);
    history?.clear();
    return step;
  });
}

/** For a drawing that was just shown with other pages: what it was like before, with the history of that time. */
export function recordPageChange(step: Omit<NewStep, "custom">, history: StepHistory | null): DocumentStep {
  return moveTimeline(() => timeline.record(step, history));
}

export function stateNow(front: Drawing): DocumentState {
  return stateOfBytes({ ...front, page: appStore.get().page });
}

/** After redacting: nothing of what was there before may stay. */
export function clearTimeline(): void {
  moveTimeline(() => {
    timeline.clear();
    markupHistory()?.clear();
  });
}

/** Follows the drawing in front. Gives the function that ends it. */
export function installTimeline(): () => void {
  historyHooks.changed = ({ canRedo }) => {
    if (isMoving) return;
    if (!canRedo) timeline.markupRecorded();
    publish();
  };
  const offs = [
    onFrontChange((change) => {
      if (change.drawing && change.drawing !== drawing) {
        drawing = change.drawing;
        timeline.clear();
      }
      publish();
    }),
    appStore.subscribe(() => {
      if (isMoving) return;
      // The last drawing has closed: its files needn't be held any longer.
      if (drawing && appStore.get().doc.phase === "empty") {
        drawing = null;
        timeline.clear();
      }
      publish();
    }),
    onSaved((saved) => {
      if (saved === drawing && timeline.readsFile) moveTimeline(() => timeline.clear());
    }),
  ];
  return () => {
    historyHooks.changed = undefined;
    for (const off of offs) off();
  };
}

function publish(): void {
  const front = frontDrawing();
  const history = front && markupHistory();
  const canUndo = front !== null && timeline.canUndo(history);
  const canRedo = front !== null && timeline.canRedo(history);
  const told = appStore.get().history;
  if (told.canUndo !== canUndo || told.canRedo !== canRedo) appStore.set({ history: { canUndo, canRedo } });

  const next = timeline.nextUndo(history);
  const isPagesNext = next.kind === "document" && !next.step.custom;
  const undo = isPagesNext ? timeline.done.filter(({ custom }) => !custom).map(panelStep) : [];
  const shown = pagePanelStore.get().undo;
  if (undo.length !== shown.length || undo.at(-1)?.bytes !== shown.at(-1)?.bytes) pagePanelStore.set({ undo });
}

function panelStep({ what, before }: DocumentStep): PageUndoStep {
  const { bytes, page, contents } = before;
  return {
    ...{ what, page, bytes: bytes ?? NO_BYTES, reopen: contents !== null },
    get xfdf() {
      return contentsAsXfdf(contents);
    },
  };
}
