import type { ToastAction } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { endOffer } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { historyHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { type PageUndoStep, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { onSaved } from "../save-state/runSave";
import { contentsAsXfdf, type DrawingMoment, stateOfBytes } from "./drawingMoment";
import { OpenTimelines } from "./openTimelines";
import type { CustomActions, DocumentStep, NewStep } from "./undoTimeline";

/** What can be undone in each drawing, from its opening until its tab closes. */
export const timelines = new OpenTimelines();
const NO_BYTES = new Uint8Array();

/** The timeline itself changes the markups' history: that is no new change. */
let isMoving = false;

/** That of the drawing in front. */
export function markupHistory(): MarkupHistory | null {
  return frontDrawing()?.history ?? null;
}

/** Changes a timeline together with the markups' history, and tells the page. */
export function moveTimeline<Result>(change: () => Result): Result {
  isMoving = true;
  try {
    return change();
  } finally {
    timelines.dropOldest();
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
  return record(front, { what, before: stateNow(front) });
}

/** Changes that undo themselves, as of a form field. */
export function recordCustomSteps(
  steps: readonly (CustomActions & Pick<DocumentStep, "what">)[],
  drawing = frontDrawing(),
): void {
  if (!drawing) return;
  const nothing = { bytes: null, file: null, pageIds: [], page: appStore.get().page, contents: null };
  for (const { what, undo, redo } of steps) record(drawing, { what, before: nothing, custom: { undo, redo } });
}

/** For a drawing that was just shown with other pages: what it was like before. */
export function recordPageChange(drawing: Drawing, step: Omit<NewStep, "custom">): DocumentStep {
  return record(drawing, step);
}

/** The markups' history lies in the step from now on. */
function record(drawing: Drawing, step: NewStep): DocumentStep {
  return moveTimeline(() => {
    const recorded = timelines.of(drawing).record(step, drawing.history);
    if (recorded.changesMarkups) recorded.left = drawing.store.all();
    drawing.history?.clear();
    return recorded;
  });
}

export function stateNow(front: Drawing): DrawingMoment {
  return stateOfBytes({ ...front, page: appStore.get().page });
}

/** After redacting: nothing of what was there before may stay. */
export function clearTimeline(drawing: Drawing): void {
  moveTimeline(() => {
    timelines.of(drawing).clear();
    drawing.history?.clear();
  });
}

/** Follows all open drawings. Gives the function that ends it. */
export function installTimeline(): () => void {
  historyHooks.changed = (drawing, { canRedo }) => {
    if (isMoving) return;
    if (!canRedo) timelines.of(drawing).markupRecorded();
    publish();
  };
  let { tabs } = viewerStore.get().tabs;
  const offs = [
    onFrontChange(({ drawing }) => {
      if (drawing && drawing !== timelines.latest) {
        timelines.cameToFront(drawing);
        dropClosed();
        pagePanelStore.set({ undo: [] });
      }
      publish();
    }),
    viewerStore.subscribe(() => {
      if (tabs === viewerStore.get().tabs.tabs) return;
      tabs = viewerStore.get().tabs.tabs;
      dropClosed();
      if (!isMoving) publish();
    }),
    appStore.subscribe(() => {
      if (!isMoving) publish();
    }),
    onSaved((drawing) => {
      const timeline = timelines.of(drawing);
      if (timeline.readsFile) moveTimeline(() => timeline.clear());
    }),
  ];
  return () => {
    historyHooks.changed = undefined;
    for (const off of offs) off();
  };
}

/** A drawing that was just opened is in front before it has its tab. */
function dropClosed(): void {
  const open = new Set([frontDrawing(), ...viewerStore.get().tabs.tabs.map(({ drawing }) => drawing)]);
  for (const drawing of timelines.drawings.filter((known) => !open.has(known))) {
    timelines.drop(drawing);
    drawing.history?.clear();
  }
}

/** The step that the next undo takes back, if it is one of the document's. */
export function latestStep(): DocumentStep | null {
  const front = frontDrawing();
  const next = front && timelines.of(front).nextUndo(front.history);
  return next?.kind === "document" ? next.step : null;
}

let offer: { readonly action: ToastAction; readonly step: DocumentStep | null } | null = null;

/** The message that offers to take back the latest step goes with the next one. */
export function endWithNextStep(action: ToastAction): void {
  offer = { action, step: latestStep() };
}

function publish(): void {
  if (offer && offer.step !== latestStep()) {
    const { action } = offer;
    offer = null;
    endOffer(action);
  }
  const front = frontDrawing();
  const canUndo = front !== null && timelines.of(front).canUndo(front.history);
  const canRedo = front !== null && timelines.of(front).canRedo(front.history);
  const told = appStore.get().history;
  if (told.canUndo !== canUndo || told.canRedo !== canRedo) appStore.set({ history: { canUndo, canRedo } });

  const { latest } = timelines; // it isn't in front while its pages change
  const undo = latest ? pageSteps(latest) : [];
  const shown = pagePanelStore.get().undo;
  if (undo.length !== shown.length || undo.at(-1)?.bytes !== shown.at(-1)?.bytes) pagePanelStore.set({ undo });
}

/** Those that the next undo would begin with. */
function pageSteps(drawing: Drawing): PageUndoStep[] {
  const timeline = timelines.of(drawing);
  const next = timeline.nextUndo(drawing.history);
  const isPagesNext = next.kind === "document" && !next.step.custom;
  return isPagesNext ? timeline.done.filter(({ custom }) => !custom).map(panelStep) : [];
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
