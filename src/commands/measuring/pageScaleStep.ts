import { markupHistory, recordCustomSteps } from "@app/drawings/undo-timeline/timeline";
import { appStore } from "@app/state/app-store/appStore";
import { engineInFront, storeInFront } from "@app/state/engine-access/adapterAccess";
import { measureStore } from "@app/state/panel-stores/measureStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";

/** The measurements that a new scale changed. */
export interface RescaledMarkups {
  readonly count: number;
  undo(): void;
  redo(): void;
}

/**
 * Changes a scale with the measurements that go along. They are no step of their own afterwards: whoever records the
 * change of the scale puts them back with it.
 */
export function rescaleWithMarkups(work: () => void): RescaledMarkups {
  const history = markupHistory();
  const earlier = history?.snapshot();
  const markups = () => storeInFront()?.all() ?? [];
  const all = markups();
  work();
  const now = new Map(markups().map((markup) => [markup.id, markup]));
  const before = all.filter((markup) => now.get(markup.id) !== markup);
  const after = before.flatMap(({ id }) => now.get(id) ?? []);
  if (before.length > 0 && earlier) history?.restore(earlier);
  return { count: before.length, undo: () => putBack(before, "undo"), redo: () => putBack(after, "redo") };
}

function putBack(measurements: readonly Annotation[], origin: "undo" | "redo"): void {
  const store = storeInFront();
  if (!store) throw new Error("no drawing is open");
  // What somebody else has deleted since stays deleted.
  const present = measurements.filter(({ id }) => store.has(id));
  store.put(present, { origin, source: "rescale", keepDates: true });
}

/**
 * Changes the scale of pages as one step: undo gives back their scales and what the measurements read before. `alsoChange`
 * may measure more of them anew.
 */
export function changePageScale(pages: readonly PageNumber[], scale: DrawingScale | null, alsoChange = () => {}): void {
  const former = new Map(pages.map((page) => [page, appStore.get().scales[page] ?? null]));
  const rescaled = rescaleWithMarkups(() => {
    engineInFront().setPageScale(pages, scale);
    alsoChange();
  });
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
        rescaled.undo();
      },
      redo: () => {
        set(new Map(pages.map((page) => [page, scale])));
        rescaled.redo();
      },
    },
  ]);
}
