/*
 * Deletes one scale from the whole drawing, together with the measurements and viewports that use
 * it, as a single step that can be undone. `scaleUsage` first collects what is affected, and
 * `deleteScale` hands that snapshot to a `ScaleRemoval`, whose `run` and `undo` serve the undo
 * timeline. The removal must be built before it runs, because it reads from the app store the page
 * scales that running clears. Each run also notes the removed markups and the stacking order that
 * the next undo needs.
 */
import { toEngineScale } from "@app/adapter/engine/engineScale";
import { pagesWithScale, scaleDeletedText } from "@app/commands/measuring/scaleMenu";
import { markupHistory, recordCustomSteps } from "@app/drawings/undo-timeline/timeline";
import { isWithoutScale } from "@app/model/measuring/rules/noScale";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { callEngine, engineInFront, storeInFront } from "@app/state/engine-access/adapterAccess";
import { isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Viewport } from "@quorvel/annotations/model/quantities/viewports";
import { groupBy } from "@quorvel/core/groupBy";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import { isValidScale, scaleKey } from "@quorvel/measure/scales/scale";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";
import { canChangeMarkup } from "../details/edits/editMeasurement";
import { dropRescaleOffer } from "./rescaleOffer";
import { changeViewports } from "./viewports";

/** What goes when a scale is deleted. Scales are told apart by their `scaleKey`. */
export interface ScaleUsage {
  /**
   * Pages whose own scale this is; they are left without one.
   */
  readonly pages: readonly PageNumber[];
  /**
   * These are removed, not moved to another scale.
   */
  readonly measurements: readonly Annotation[];
  readonly viewports: readonly Viewport[];
}

/** Locked measurements and those that the person may not change stay, and keep their scale. */
export function scaleUsage(key: string): ScaleUsage {
  const adapter = engineInFront();
  // A markup may have no scale or an unusable one, so validity is checked before a key is made of
  // it.
  const isThisScale = (scale: unknown) => isValidScale(scale) && scaleKey(scale) === key;
  // Left out are count markers, markups marked as without scale, replies to comments and whatever
  // `canChangeMarkup` refuses.
  const measurements = (adapter.annotationStore()?.all() ?? []).filter((markup) => {
    const isMeasurement = isThisScale(markup.measure?.settings.scale) && !isCountMarker(markup);
    return isMeasurement && !isWithoutScale(markup) && !isCommentReply(markup) && canChangeMarkup(markup);
  });
  const viewports = adapter.currentTakeoff()?.viewports.all() ?? [];
  // Page scales are kept in the app's own form and are converted first, so that their keys compare
  // with those of the engine. Viewports are matched by scale alone, without the check for
  // permission that measurements get.
  return {
    pages: pagesWithScale(appStore.get().scales, key, (scale) => scaleKey(toEngineScale(scale))),
    measurements,
    viewports: viewports.filter(({ scale }) => isThisScale(scale)),
  };
}

/** Takes a scale out of the whole drawing, with all that was measured by it. One undo brings everything back. */
export function deleteScale(key: string, text: string): void {
  if (appStore.get().doc.phase !== "ready") return;
  callEngine("Deleting the scale", () => {
    const usage = scaleUsage(key);
    const { pages, measurements, viewports } = usage;
    // With nothing to delete, no empty step gets into the undo timeline.
    if (pages.length + measurements.length + viewports.length === 0) return;
    // Has to come before `run`, while the pages still have their scales in the store.
    const removal = new ScaleRemoval(usage);
    // Flushed before the step is recorded, so that markup changes still waiting don't end up after
    // the deletion.
    markupHistory()?.flush();
    recordCustomSteps([{ what: `Delete scale ${text}`, undo: () => removal.undo(), redo: () => removal.run() }]);
    removal.run();
    // An open offer may count measurements that have just been removed.
    dropRescaleOffer();
    showToast(scaleDeletedText(measurements.length, viewports.length));
  });
}

/** Its changes are a step of the document's undo timeline, so that the history of markups takes no notice of them. */
class ScaleRemoval {
  /** One scale may go by several labels. */
  readonly #pagesByScale: ReadonlyMap<DrawingScale, readonly PageNumber[]>;
  /**
   * Filled by `run` from what the store really removed, so `undo` relies on a `run` before it.
   */
  #removed: readonly Annotation[] = [];
  /** All markups from back to front, as they were. */
  #stacking: readonly string[] = [];

  /**
   * If pages 1 and 4 have the label "A" and page 2 has "B" for the same scale, this makes two
   * entries, [1, 4] and [2]. Each group gets back the scale of its first page, so no label is lost
   * on undo.
   */
  constructor(private readonly usage: ScaleUsage) {
    const { scales } = appStore.get();
    const byLabel = groupBy(usage.pages, (page) => scales[page].label);
    this.#pagesByScale = new Map(Array.from(byLabel.values(), (pages) => [scales[pages[0]], pages]));
  }

  run(): void {
    const store = storeInFront();
    if (!store) throw new Error("no drawing is open");
    // Read before the removal, when the ids of the doomed measurements are still in their places.
    // A redo reads it afresh.
    this.#stacking = store.all().map(({ id }) => id);
    const ids = this.usage.measurements.map(({ id }) => id);
    // Marked as "redo" the first time too, because the step belongs to the document's timeline and
    // not to the history of markups.
    this.#removed = store.remove(ids, { origin: "redo", source: "delete-scale" });
    changeViewports((viewports) => {
      for (const { id } of this.usage.viewports) viewports.remove(id);
    });
    engineInFront().setPageScale(this.usage.pages, null);
  }

  undo(): void {
    const adapter = engineInFront();
    const store = adapter.annotationStore();
    if (!store) throw new Error("no drawing is open");
    // One call for each label, since a single scale for all pages would give them all the same
    // label.
    for (const [scale, pages] of this.#pagesByScale) adapter.setPageScale(pages, scale, { onlyPages: true });
    changeViewports((viewports) => {
      for (const viewport of this.usage.viewports) viewports.put(viewport);
    });
    // Putting back comes first, as the saved order names the removed markups too. Without
    // restacking, they wouldn't be sure to return to their old places among the others.
    const putBack = () => {
      store.put(this.#removed);
      store.restack(this.#stacking);
    };
    // Makes both changes one transaction, so that the markups aren't left in between with the
    // wrong order.
    store.transaction(putBack, { origin: "undo", source: "delete-scale" });
  }
}
