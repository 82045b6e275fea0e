import { appStore } from "@app/state/app-store/appStore";
import { noteUndoable } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { recordCustomSteps } from "../undo-timeline/timeline";

/**
 * Markups that a person loads bring the scales of their sheets along, for sheets without one. To be called before; the
 * function that it gives makes those that have come since a step to undo: whoever took the wrong file would measure by them.
 */
export function followScales(drawing: Drawing): () => void {
  if (drawing.ownMarkups !== "read") return () => {}; // its own scales may come as well
  const before = { pages: appStore.get().scales, parts: partsNow() };
  return () => {
    const { scales } = appStore.get();
    const pages = Object.keys(scales)
      .map(Number)
      .filter((page) => !before.pages[page]);
    const parts = partsNow().filter(({ id }) => !before.parts.some((part) => part.id === id));
    if (pages.length === 0 && parts.length === 0) return;
    const put = (areThere: boolean) => {
      const viewports = engineInFront().currentTakeoff()?.viewports;
      for (const part of parts) {
        if (areThere) viewports?.put(part);
        else viewports?.remove(part.id);
      }
      for (const page of pages) {
        engineInFront().setPageScale(page, areThere ? (scales[page] ?? null) : null, { onlyPages: true });
      }
      noteUndoable(drawing);
    };
    const what = "Scales that came with the markups";
    recordCustomSteps([{ what, undo: () => put(false), redo: () => put(true) }], drawing);
  };
}

function partsNow() {
  return engineInFront().currentTakeoff()?.viewports.all() ?? [];
}
