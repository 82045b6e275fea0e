import { markupHistory, recordCustomSteps } from "@app/drawings/undo-timeline";
import { appStore } from "@app/state/app-store";
import { currentAdapter } from "@app/state/engine-access";
import { measureStore } from "@app/state/panel-stores";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DrawingScale } from "@quorvel/measure/scales";

type ScalesByPage = ReadonlyMap<PageNumber, DrawingScale | null>;

/** Changes the scale of pages as one step: undo gives back their scales and what the measurements read before. */
export function changePageScale(pages: readonly PageNumber[], scale: DrawingScale | null): void {
  const adapter = currentAdapter();
  const history = markupHistory();
  const earlier = history?.snapshot();
  const before = adapter.annotationStore()?.all() ?? [];
  const scales: ScalesByPage = new Map(pages.map((page) => [page, appStore.get().scales[page] ?? null]));
  adapter.setPageScale(pages, scale);

  const now = new Map(
    adapter
      .annotationStore()
      ?.all()
      .map((markup) => [markup.id, markup]),
  );
  const changed = before.filter((markup) => now.get(markup.id) !== markup);
  if (changed.length === 0 && [...scales.values()].every((former) => former?.label === scale?.label)) return;
  // The measurements that moved along are part of this step, and none of their own.
  if (earlier) history?.restore(earlier);
  const after = changed.flatMap(({ id }) => now.get(id) ?? []);
  const newScales: ScalesByPage = new Map(pages.map((page) => [page, scale]));
  recordCustomSteps([
    {
      what: scale ? "Set scale" : "Remove scale",
      undo: () => putBack(scales, changed, "undo"),
      redo: () => putBack(newScales, after, "redo"),
    },
  ]);
}

function putBack(scales: ScalesByPage, measurements: readonly Annotation[], origin: "undo" | "redo"): void {
  const adapter = currentAdapter();
  const store = adapter.annotationStore();
  if (!store) throw new Error("no drawing is open");
  measureStore.set({ rescaleOffer: null });
  for (const [page, scale] of scales) adapter.setPageScale(page, scale, { onlyPages: true });
  // What somebody else has deleted since stays deleted.
  const present = measurements.filter(({ id }) => store.has(id));
  store.put(present, { origin, source: "rescale", keepDates: true });
}
