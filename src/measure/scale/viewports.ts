/*
 * Adds, rescales and removes viewports in the drawing in front, each as a step that can be undone.
 * Changes run through changeViewports, which also notes the drawing as changed, and undo and redo
 * take that way too. The steps keep the viewport as it was before and after, with null for the
 * side on which it doesn't exist.
 */
import { toEngineScale } from "@app/adapter/engine/engineScale";
import { type MarkupsTakenAlong, takeMarkupsAlong } from "@app/drawings/undo-timeline/takenAlong";
import { recordCustomSteps } from "@app/drawings/undo-timeline/timeline";
import { noteUndoable } from "@app/state/drawing/changes";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine, engineFor } from "@app/state/engine-access/adapterAccess";
import type { Viewport, ViewportSet } from "@quorvel/annotations/model/quantities/viewports";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import { dropRescaleOffer } from "./rescaleOffer";

/** Changes the viewports of the drawing in front, which is unsaved from then on. */
export function changeViewports<Result>(change: (viewports: ViewportSet) => Result): Result {
  const drawing = frontDrawing();
  const viewports = engineFor(drawing).currentTakeoff()?.viewports;
  if (!drawing || !viewports) throw new Error("no drawing is open");
  const result = change(viewports);
  // Comes after the change, so one that throws leaves the drawing unnoted.
  noteUndoable(drawing);
  return result;
}

/** Without a name it is numbered. False when it could not be added, which the person was told. */
export function addViewport(page: PageNumber, box: Rect, scale: DrawingScale, name: string): boolean {
  const added = callEngine("Adding the viewport", (adapter) =>
    changeViewports((viewports) => {
      // Pages count from 1 here and from 0 in the engine. The new viewport is then read back as
      // the last of the set.
      adapter.currentTakeoff()?.addViewport(page - 1, box, toEngineScale(scale), name);
      return viewports.all().at(-1) ?? null;
    }),
  );
  if (added) recordStep("Add viewport", null, added);
  return added != null;
}

/** `alsoChange` may measure markups anew, which belong to the same step. */
export function setViewportScale(id: string, scale: DrawingScale, alsoChange = () => {}): void {
  callEngine("Setting the viewport scale", () => {
    let change: readonly (Viewport | null | undefined)[] = [];
    const rescaled = takeMarkupsAlong("rescale", () => {
      // The order matters: the old viewport has to be read before the update, or undo would have
      // nothing to return to.
      change = changeViewports((viewports) => [
        viewports.get(id),
        viewports.update(id, { scale: toEngineScale(scale) }),
      ]);
      // Runs inside takeMarkupsAlong, so that markups measured anew are undone and redone together
      // with the viewport.
      alsoChange();
    });
    const [before, after] = change;
    if (before && after) recordStep("Change viewport scale", before, after, rescaled);
  });
}

export function removeViewport(id: string): void {
  callEngine("Removing the viewport", () => {
    const viewport = changeViewports((viewports) => {
      // Fetched before it is removed, because undo puts this very viewport back.
      const removed = viewports.get(id);
      viewports.remove(id);
      return removed;
    });
    if (viewport) recordStep("Remove viewport", viewport, null);
  });
}

function recordStep(what: string, before: Viewport | null, after: Viewport | null, rescaled?: MarkupsTakenAlong): void {
  // Puts `viewport` in place, or removes `other` where there was none. Undoing an addition calls
  // show(null, added), which removes it by its id, and redo calls show(added, null), which puts it
  // back.
  const show = (viewport: Viewport | null, other: Viewport | null) => {
    dropRescaleOffer();
    changeViewports((viewports) => {
      if (viewport) viewports.put(viewport);
      else if (other) viewports.remove(other.id);
    });
  };
  const undo = () => {
    show(before, after);
    rescaled?.undo();
  };
  const redo = () => {
    show(after, before);
    rescaled?.redo();
  };
  recordCustomSteps([{ what, undo, redo }]);
}
