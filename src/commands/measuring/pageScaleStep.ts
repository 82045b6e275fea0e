/*
 * Sets or removes the scale of pages and records that as one step of the undo timeline. Scales and
 * label units are read before the change, the change runs inside `takeMarkupsAlong`, and the units
 * are read again after it. Undo and redo then replay the page scales, the label units and the
 * markups, in that order.
 */
import { takeMarkupsAlong } from "@app/drawings/undo-timeline/takenAlong";
import { recordCustomSteps } from "@app/drawings/undo-timeline/timeline";
import type { MeasureChoice } from "@app/model/saved-tools/savedTool";
import { appStore } from "@app/state/app-store/appStore";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { keepUnits } from "@app/state/labelUnits";
import { measureStore } from "@app/state/panel-stores/measureStore";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";

/**
 * Changes the scale of pages as one step: undo gives back their scales and what the measurements read before. `alsoChange`
 * may measure more of them anew.
 */
export function changePageScale(pages: readonly PageNumber[], scale: DrawingScale | null, alsoChange = () => {}): void {
  const drawing = frontDrawing();
  const formerUnits = drawing?.labelUnits ?? null;
  // Must be read before `setPageScale` runs. A page without a scale is kept as null, so that undo
  // takes the new scale off it again.
  const former = new Map(pages.map((page) => [page, appStore.get().scales[page] ?? null]));
  const rescaled = takeMarkupsAlong("rescale", () => {
    engineInFront().setPageScale(pages, scale);
    alsoChange();
  });
  const units = drawing?.labelUnits ?? null;
  /** The precision is fitted to the scale. What was chosen since stays. */
  const exchangeUnits = (gone: MeasureChoice | null, back: MeasureChoice | null) => {
    // Compared by identity: if `labelUnits` is no longer the object that this step left there,
    // somebody has chosen since and that choice wins.
    if (drawing?.labelUnits === gone && gone !== back) keepUnits(drawing, back);
  };
  // No step when no markup changed and the labels stay the same. Two missing labels are equal too,
  // so removing the scale of pages that have none records nothing.
  if (rescaled.count === 0 && [...former.values()].every((before) => before?.label === scale?.label)) return;
  const set = (scales: ReadonlyMap<PageNumber, DrawingScale | null>) => {
    measureStore.set({ rescaleOffer: null });
    for (const [page, value] of scales) engineInFront().setPageScale(page, value, { onlyPages: true });
  };
  recordCustomSteps([
    {
      what: scale ? "Set scale" : "Remove scale",
      undo: () => {
        set(former);
        exchangeUnits(units, formerUnits);
        rescaled.undo();
      },
      redo: () => {
        set(new Map(pages.map((page) => [page, scale])));
        exchangeUnits(formerUnits, units);
        rescaled.redo();
      },
    },
  ]);
}
