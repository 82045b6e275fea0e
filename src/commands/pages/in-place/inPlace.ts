/**
 * Page edits that are seen at once: the viewer takes its pages in their new order, or turns them, and a worker makes the
 * file meanwhile. With false nothing was done, and the drawing has to be shown again from its new file.
 */

import type { DrawingMoment } from "@app/drawings/undo-timeline/drawingMoment";
import { showChanged } from "@app/drawings/undo-timeline/showChanged";
import { clearTimeline, recordPageChange } from "@app/drawings/undo-timeline/timeline";
import type { StepInPlace } from "@app/drawings/undo-timeline/undoTimeline";
import { appStore } from "@app/state/app-store/appStore";
import { noteUndoable } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { engineFor, engineInFront } from "@app/state/engine-access/adapterAccess";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { PageRotation, Size } from "@quorvel/core/geometry/geometry";
import { addRotations } from "@quorvel/core/geometry/page";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { mapOfPlan, type PagePlan } from "@quorvel/editing/pages/sequence/pagePlan";
import type { PageEditJob } from "@quorvel/editing/pages/workers/page-edits/pageEditsMessages";
import { assertPagesUnlocked, bytesWithAllWork, editBytesInWorker } from "../command-frame/drawingBytes";
import { measureStep, onPages } from "../command-frame/op";
import { movedPageIds } from "../command-frame/reopening";
import { MovedPages } from "./movedPages";
import { momentInFront, publishPages } from "./shownPages";

class TurnedPages implements StepInPlace {
  constructor(private readonly pages: readonly TurnedPage[]) {}

  async show(drawing: Drawing, to: DrawingMoment, direction: "undo" | "redo"): Promise<DrawingMoment | null> {
    const engine = engineFor(drawing);
    const viewer = engine.engineHandles()?.viewer;
    if (!viewer || !drawing.bytes || !to.bytes) return null;
    const before = momentInFront(drawing);
    const turns = this.pages.map((turned) => ({ page: turned.page, rotation: turned[direction] }));
    if (!viewer.setPageRotations(turns)) return null;
    if (to.bytes !== drawing.bytes) engine.setDocumentBytes(to.bytes);
    const unmoved = drawing.pageIds.map((_, page) => page);
    publishPages(drawing, unmoved);
    engine.publish(); // rows tell where markups stand on the page as it is turned
    return before;
  }
}

export async function moveInPlace(what: string, plan: PagePlan): Promise<boolean> {
  const blank = blankSizeOf(plan);
  if (blank === undefined || !engineInFront().canMovePagesInPlace()) return false;
  const move = (pageIds: readonly string[]) => movedPageIds(pageIds, mapOfPlan(plan));
  return editInPlace(what, new MovedPages(blank), { kind: "plan", plan }, move);
}

export async function turnInPlace(what: string, pages: readonly PageIndex[], by: number): Promise<boolean> {
  const { backend } = engineInFront().engineHandles() ?? {};
  if (!backend || pages.some((page) => !(page >= 0 && page < backend.pageCount))) return false;
  const turns = pages.map((page) => {
    const { rotation } = backend.geometry(page);
    return { page, undo: rotation, redo: addRotations(rotation, by) };
  });
  return editInPlace(what, new TurnedPages(turns), { kind: "rotate", pages, by }, (pageIds) => pageIds);
}

/** Null where no blank pages are put in; undefined for a plan that the viewer can't follow: it takes only one size of them. */
function blankSizeOf({ slots }: PagePlan): Size | null | undefined {
  const [first = null, ...others] = slots.filter((slot) => slot.kind === "blank");
  const isOneSize = others.every(({ width, height }) => width === first?.width && height === first.height);
  const kept = slots.flatMap((slot) => (slot.kind === "keep" ? [slot.index] : []));
  const isOther = slots.some(({ kind }) => kind === "import") || new Set(kept).size < kept.length;
  return isOneSize && !isOther ? first : undefined;
}

function editInPlace(
  what: string,
  inPlace: StepInPlace,
  job: PageEditJob,
  move: (pageIds: readonly string[]) => readonly string[],
): Promise<boolean> {
  return onPages(async ({ drawing, turn }) => {
    assertPagesUnlocked();
    const { bytes } = drawing;
    if (!bytes) return false;
    const file = await bytesWithAllWork();
    const to = { bytes, file: null, pageIds: move(drawing.pageIds), page: appStore.get().page, contents: null };
    const before = await measureStep("view", () => inPlace.show(drawing, to, "redo", turn));
    if (!before) return false;
    recordPageChange(drawing, { what, before, inPlace });

    const written = measureStep("bytes later", () => editBytesInWorker(file, job)).then((edited) => {
      engineFor(drawing).setDocumentBytes(edited.bytes);
      noteUndoable(drawing);
    });
    // Whoever reads the file meanwhile waits for it.
    engineFor(drawing).trackBackgroundWork(
      written.catch(() => {}),
      "writing",
    );
    try {
      await written;
    } catch (error) {
      try {
        await showChanged(drawing, { to: before, endsFailure: true }, turn);
      } finally {
        clearTimeline(drawing);
        pagePanelStore.set(({ version }) => ({ version: version + 1 }));
      }
      throw error;
    }
    return true;
  });
}

interface TurnedPage {
  readonly page: PageIndex;
  /** How it is turned before and after the step. */
  readonly undo: PageRotation;
  readonly redo: PageRotation;
}
