import { isDraftOffered } from "@app/drawings/save-state/saveWatch";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import {
  aboutDrawing,
  assertInFront,
  DrawingLeftError,
  drawingSeen,
  frontDrawing,
  isSeen,
} from "@app/state/drawing/front";
import { inTurn, inTurnOf, type Turn } from "@app/state/drawing/turns";
import { engineFor, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { viewHooks } from "@app/state/engine-access/hooks/interfaceHooks";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { untilFinished } from "@app/state/unfinishedWork";
import { hasTab } from "@app/state/viewer-store/viewerStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { carryStampState } from "./drawingBytes";

/** A change of one drawing's pages. It holds the queue, so that the drawing stays in front. */
export interface PageWork {
  readonly drawing: Drawing;
  readonly turn: Turn;
  /** The markups that were there when it began: what is drawn meanwhile stays, whatever the change does. */
  readonly known: ReadonlySet<Annotation>;
  /** Its new pages may have markups that the drawing hasn't read yet. */
  readonly bringsAnnotations?: boolean;
}

export interface OpOptions {
  /** The change brings annotations of another file along. */
  readonly bringsAnnotations?: boolean;
  /** The drawing that was in front when the person asked, for a command that has waited since. Without it the one in front now. */
  readonly of?: Drawing | null;
  /** For one step of work that has a turn already, and so keeps its drawing in front from its first step to its last. */
  readonly within?: Turn;
}

let running: PageWork | null = null;

/**
 * Runs a command on the pages of the drawing in front: one at a time, and none is queued. Tells whether it was done; the
 * person is told why not. The command hands its turn on to whatever else takes one.
 */
export async function op(
  label: string,
  action: (turn: Turn) => unknown,
  { bringsAnnotations = false, of, within }: OpOptions = {},
): Promise<boolean> {
  if (pagePanelStore.get().busy && !within) return false; // the others wait for the turn that this one has
  pagePanelStore.set({ busy: label, menu: null });
  try {
    await inOwnTurn(
      async (work) => {
        running = { ...work, bringsAnnotations };
        try {
          await measureStep(`edit ${label}`, () => action(work.turn));
        } finally {
          running = null;
        }
        if (!bringsAnnotations) carryStampState(work.drawing);
      },
      { of, within },
    );
    return true;
  } catch (error) {
    reportEngineFailure(label, error);
    return false;
  } finally {
    pagePanelStore.set({ busy: null, progress: null });
  }
}

/**
 * A change in three steps, each of which gives the next. Only the first needs the drawing in front. The second looks at nothing
 * but what that has read: by now another drawing may be there, and this one may have new markups. The last puts the result in.
 */
export type LongWork = (drawing: Drawing) => Promise<() => Promise<(pages: PageWork) => Promise<void>>>;

/**
 * As `op`, for work that takes long. Its second step has no turn: the person can go on to other drawings, and whatever else
 * changes or saves this one waits.
 */
export async function longOp(label: string, work: LongWork, of?: Drawing | null): Promise<boolean> {
  if (pagePanelStore.get().busy) return false;
  pagePanelStore.set({ busy: label, menu: null });
  try {
    const begin = async (pages: PageWork) => {
      const { drawing } = pages;
      const ended = finish(label, pages, await work(drawing)).finally(() => endChange(drawing));
      drawing.changing = { label, ended };
      return { ended }; // wrapped, so that the turn doesn't wait for it
    };
    const { ended } = await inOwnTurn(begin, { of });
    return await ended;
  } catch (error) {
    reportEngineFailure(label, error);
    pagePanelStore.set({ busy: null, progress: null });
    return false;
  }
}

async function finish(
  label: string,
  { drawing, known }: PageWork,
  make: Awaited<ReturnType<LongWork>>,
): Promise<boolean> {
  const content = drawing.bytes ?? drawing.file;
  try {
    const put = await untilFinished(label, make);
    await inTurn(async (turn) => {
      await drawing.writing;
      const isInFront = frontDrawing() === drawing;
      if (!isInFront && !hasTab(drawing)) throw new DrawingLeftError(drawing);
      const giveBackInput = isInFront ? await viewHooks.holdInput?.() : undefined; // the person may be writing on it
      try {
        if (isInFront) await engineFor(drawing).settleBackgroundWork();
        if ((drawing.bytes ?? drawing.file) !== content) throw new Error("the drawing has changed meanwhile");
        await measureStep(`edit ${label}`, () => put({ drawing, turn, known }));
        carryStampState(drawing);
      } finally {
        giveBackInput?.();
      }
    });
    return true;
  } catch (error) {
    reportEngineFailure(aboutDrawing(drawing, label), error);
    return false;
  }
}

/** The panel tells of the drawing that the person sees, or saw last where another could not be shown. */
function endChange(drawing: Drawing): void {
  drawing.changing = null;
  if (isSeen(drawing) || !drawingSeen()) pagePanelStore.set({ busy: null, progress: null });
}

/** Works on the drawing that is named, or in front now, when its turn comes, or within the command that runs. */
export async function onPages<Result>(
  work: (pages: PageWork) => Promise<Result>,
  { of, within }: Pick<OpOptions, "of" | "within"> = {},
): Promise<Result> {
  if (!running) return inOwnTurn(work, { of, within });
  if (of !== undefined && of !== running.drawing) throw new DrawingLeftError(of);
  return work(running);
}

async function inOwnTurn<Result>(
  work: (pages: PageWork) => Promise<Result>,
  { of, within }: Pick<OpOptions, "of" | "within">,
): Promise<Result> {
  const drawing = of === undefined ? frontDrawing() : of;
  if (!drawing) throw new Error(nothingInFront());
  const { pageIds, store } = drawing;
  const begin = async (turn: Turn) => {
    await drawing.writing;
    await measureStep("settle", () => engineFor(drawing).settleBackgroundWork());
    assertInFront(drawing);
    if (drawing.pageIds !== pageIds) throw new Error("the pages have changed meanwhile");
    if (isDraftOffered(drawing)) throw new Error("first restore or discard the unsaved changes that were found");
    return work({ drawing, turn, known: new Set(store.all()) });
  };
  return inTurnOf(drawing, begin, within);
}

/** Between two tabs none is in front for a moment, and what was chosen on the one may not be there on the other. */
function nothingInFront(): string {
  const { phase, name } = appStore.get().doc;
  return phase === "loading" || phase === "preview" ? `${name} is still opening` : "no drawing is open";
}

/** Notes how long a step takes, for the browser's own measurements. */
export function measureStep<Result>(name: string, step: () => Result): Result {
  const start = performance.now();
  const note = () => {
    try {
      performance.measure(`pages32:${name}`, { start, end: performance.now() });
    } catch {
      // Only the measurement is missing.
    }
  };
  let result: Result;
  try {
    result = step();
  } catch (error) {
    note();
    throw error;
  }
  if (result instanceof Promise) result.then(note, note);
  else note();
  return result;
}

export function pageCount(): number {
  return appStore.get().doc.pages.length;
}
