/*
 * Decides which scale holds at a place on a page and keeps measurements in step with it. Scales
 * live in the open drawing, keyed by page number from 1, and are mirrored to the app store, while
 * markups carry a page index from 0. For a markup a viewport around it comes first, then the
 * page's scale, then the ground under a map. Changes to markups that a person asks for pass
 * through one helper, which relabels them and stores them as a single step to undo. The methods
 * call each other through the adapter, so its other operations must be in place before they are
 * used.
 */
import {
  markupsWithLabelUnits,
  markupsWithPrecision,
  precisionRecord,
  type RelabelTarget,
} from "@app/model/measuring/measurementLabels";
import { NO_SCALE } from "@app/model/measuring/rules/noScale";
import { appStore } from "@app/state/app-store/appStore";
import { noteUndoable } from "@app/state/drawing/changes";
import type { PageScaleOperations } from "@app/state/engine-access/operations/pageScales";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import { type DrawingScale, metresPerPoint } from "@quorvel/measure/scales/drawingScale";
import { type MeasureSettings, type Scale, scaleKey, withUserUnit } from "@quorvel/measure/scales/scale";
import type { Adapter } from "../../engine/adapter";
import { toEngineScale } from "../../engine/engineScale";
import type { InnerPageScaleOperations } from "../../engine/innerOperations";
import type { MarkupEngine, OpenDrawing } from "../../engine/openDrawing";
import { relabelled } from "../../markups/relabelled";
import { rememberedToolScale } from "../../tools/toolSets";
import { GROUND_SCALE, groundAnchor, groundScaleAt, hasGroundMap, pageRegionAt } from "./groundMaps";
import { isMeasuredMarkup, type MeasuredMarkup, markupsToRescale, rescaledMarkup, waitsForScale } from "./rescaling";

/** The greatest part by which a scale changes when its text is rounded. */
const ROUNDED_SCALE = 0.001;

/** Which scale holds where, and the measurements that follow it. */
export function pageScaleOperations(adapter: Adapter): PageScaleOperations & InnerPageScaleOperations {
  // The state object is taken once, so it must stay the same one; its document is read again on
  // each call and may be replaced.
  const { state } = adapter;

  const settingsAt = (scale: Scale): MeasureSettings => ({
    scale,
    precision: precisionRecord(state.toolOptions.precision, scale.world.unit),
  });

  // Takes the index and looks up the number: page 0 here is key 1 in the map.
  function pageScaleOf(page: PageIndex): Scale | null {
    const scale = state.doc?.pageScales.get(page + 1);
    return scale ? toEngineScale(scale) : null;
  }

  // The ground comes last here, so a page scale wins over a map. Callers that want the ground to
  // win ask onGroundMap first.
  function scaleFor(markup: Annotation): Scale | null {
    const viewport = viewportScaleOf(adapter, markup);
    return viewport ?? pageScaleOf(markup.page) ?? (adapter.onGroundMap(markup) ? groundScaleOf(markup) : null);
  }

  /** What is measured on the ground follows no other scale. */
  const scaleToFollow = (markup: Annotation) => (adapter.onGroundMap(markup) ? null : scaleFor(markup));

  /** One step to undo. */
  function putRelabelled({ store, history }: MarkupEngine, markups: readonly Annotation[], source: string): number {
    // Leaves before the history is touched when there is nothing to change.
    if (markups.length === 0) return 0;
    // Closes whatever edit is still pending, so that it doesn't become part of this step; the
    // second flush closes the step itself.
    history.flush();
    const labelled = markups.map((markup) => relabelled(adapter, markup));
    store.put(labelled, { origin: "user", source, keepDates: true });
    history.flush();
    return markups.length;
  }

  /** Where a choice for the labels of a page holds. One with viewports or a map needs no scale of its own. */
  function relabelTarget(pageNumber: PageNumber): { readonly mk: MarkupEngine; readonly target: RelabelTarget } {
    adapter.requireEngine("measure");
    const scale = pageScaleOf(pageNumber - 1);
    const target = { page: pageNumber - 1, scaleKey: scale && scaleKey(scale) };
    return { mk: adapter.mk(adapter.needDoc()), target };
  }

  return {
    // Gives settings only when the active saved tool brings a scale that differs from the page's.
    // A saved 1:100 on a page at 1:100.05 is off by 0.0005 and counts as the same, so null is
    // returned; against 1:101 it is off by 0.0099 and the tool's scale holds.
    chestSettings(page) {
      const { activeSavedTool, scales } = appStore.get();
      const scale = rememberedToolScale(activeSavedTool);
      const present = scales[page + 1];
      // A tool that was saved from a calibrated sheet has the rounded text of its scale.
      const isPresent =
        scale && present && Math.abs(metresPerPoint(scale) / metresPerPoint(present) - 1) < ROUNDED_SCALE;
      return scale && !isPresent ? settingsAt(toEngineScale(scale)) : null;
    },
    // Answers for the page as a whole, before a place is known, and so never gives null: the saved
    // tool's scale, the page's, that of some viewport, the ground for a page with a map, and at
    // last no scale.
    settingsForPage(page) {
      const own = adapter.chestSettings(page);
      if (own) return own;
      const found = pageScaleOf(page) ?? state.doc?.mk?.takeoff.anyViewportScale(page);
      return settingsAt(found ?? (hasGroundMap(page) ? GROUND_SCALE : NO_SCALE));
    },
    settingsFor(markup) {
      const scale = scaleFor(markup);
      return scale ? settingsAt(scale) : null;
    },

    scaleIn(page, { x1, y1, x2, y2 }) {
      const userUnit = adapter.needDoc().backend.geometry(page).userUnit;
      // A line across the box that is never stored; it only lets the box go through the same rules
      // as a markup. It needs a measure because onGroundMap turns down markups without one, and
      // the user unit because the ground scale is worked out with it.
      const across = createAnnotation("line", {
        ...{ page, start: { x: x1, y: y1 }, end: { x: x2, y: y2 }, startEnding: "None", endEnding: "None" },
        ...{ leader: null, caption: null },
        measure: { kind: "distance", settings: withUserUnit(settingsAt(GROUND_SCALE), userUnit), label: "" },
      });
      // The map is asked first, as scaleFor would prefer the page's scale. A viewport around the
      // line still wins, because onGroundMap is false there.
      return adapter.onGroundMap(across) ? groundScaleOf(across) : scaleFor(across);
    },

    // True for a measured markup whose anchor lies in a map region and that no viewport holds.
    onGroundMap(markup) {
      const anchor = markup.measure && groundAnchor(markup);
      return !!anchor && pageRegionAt(markup.page, anchor) !== null && !viewportScaleOf(adapter, markup);
    },
    refreshGroundLabels() {
      const mk = state.doc?.mk;
      const onGround = mk?.store.all().filter((markup) => adapter.onGroundMap(markup)) ?? [];
      const changed = onGround.flatMap((markup) => {
        const labelled = relabelled(adapter, markup);
        // An unchanged label is recognised by getting the same object back, so only real changes
        // are stored and counted.
        return labelled === markup ? [] : [labelled];
      });
      if (changed.length > 0) mk?.store.put(changed, { origin: "import", source: "import", keepDates: true });
      return changed.length;
    },

    // Null takes the scale away and leaves the measurements as they are. With onlyPages a new
    // scale is set without touching them either.
    setPageScale(pageNumbers, scale, { onlyPages = false } = {}) {
      adapter.requireEngine("measure");
      const open = adapter.needDoc();
      const pages = typeof pageNumbers === "number" ? [pageNumbers] : pageNumbers;
      // Has to be read before the loop overwrites it: clearing pages that had no scale is not
      // noted as a change.
      const before = new Map(pages.map((page) => [page, open.pageScales.get(page)]));
      for (const page of pages) {
        if (scale) open.pageScales.set(page, scale);
        else open.pageScales.delete(page);
      }
      appStore.set({ scales: Object.fromEntries(open.pageScales) });
      if (scale || [...before.values()].some(Boolean)) noteUndoable(open.drawing);
      if (scale && open.mk && !onlyPages) {
        // The followers of all the pages are gathered first, so that one undo takes them all back.
        const followers = pages.flatMap((page) => followersOf(open, page, scale));
        putRelabelled(open.mk, followers, "rescale");
      }
      // Comes after the scales are set, so that the active tool picks up the new ones.
      adapter.refreshActiveMeasureTool();
      adapter.publish();
    },
    scaleWaiting() {
      const open = state.doc;
      if (!open?.mk) return;
      const { precision } = appStore.get().measure;
      const scaled = open.drawing.store.all().flatMap((markup) => {
        // Each markup gets the scale that holds where it lies, so one call can hand out several.
        // Locked ones and those still without a scale are passed over.
        const scale = !markup.flags.locked && waitsForScale(markup) && scaleFor(markup);
        return scale ? [followerAt(markup, scale, precision)] : [];
      });
      putRelabelled(open.mk, scaled, "rescale");
    },
    askAboutScale(markups) {
      const page = (markups[0]?.page ?? 0) + 1; // beside the sheet in view one can draw on the next
      const scale = appStore.get().scales[page];
      // The given markups only decide whether to ask; the count in the offer is of the whole page.
      // Only the page of the first one is looked at.
      if (!scale || markupsToRescale(markups, page - 1, toEngineScale(scale), scaleToFollow).length === 0) return;
      const count = adapter.rescaleMeasurements(page, scale, false);
      if (count > 0) measureStore.set({ rescaleOffer: { pages: [page], scale, count } });
    },
    rescaleMeasurements(pageNumbers, scale, apply) {
      const open = state.doc;
      if (!open?.mk) return 0;
      const wanted = toEngineScale(scale);
      const pages = typeof pageNumbers === "number" ? [pageNumbers] : pageNumbers;
      const found = pages.flatMap((page) =>
        markupsToRescale(allOnPage(open, page - 1), page - 1, wanted, scaleToFollow),
      );
      // Without apply this is a dry run that tells how many would change.
      if (!apply) return found.length;
      const { precision } = state.toolOptions;
      return putRelabelled(
        open.mk,
        found.map((markup) => rescaledMarkup(markup, wanted, precision)),
        "rescale",
      );
    },

    relabelPrecision(precision, pageNumber) {
      const { mk, target } = relabelTarget(pageNumber);
      return putRelabelled(mk, markupsWithPrecision(mk.store.all(), target, precision), "precision");
    },
    relabelUnits(units, pageNumber, precision) {
      const { mk, target } = relabelTarget(pageNumber);
      const markups = mk.store.all();
      const changed = new Map(markupsWithLabelUnits(markups, target, units).map((markup) => [markup.id, markup]));
      if (precision !== undefined) {
        // The precision is worked out on the markups with their new units. Starting from the
        // stored ones would overwrite the unit change under the same id.
        const now = markups.map((markup) => changed.get(markup.id) ?? markup);
        for (const markup of markupsWithPrecision(now, target, precision)) changed.set(markup.id, markup);
      }
      return putRelabelled(mk, [...changed.values()], "precision");
    },
  };

  /** What measured without a scale, at the new one. All that had a scale follows only when the person says so. */
  function followersOf(open: OpenDrawing, pageNumber: PageNumber, scale: DrawingScale) {
    const wanted = toEngineScale(scale);
    const followers = allOnPage(open, pageNumber - 1).filter((markup) => !markup.flags.locked && waitsForScale(markup));
    const { precision } = appStore.get().measure;
    // Leaves out waiting markups for which another scale holds, such as those in a viewport, and
    // those on a map.
    return markupsToRescale(followers, pageNumber - 1, wanted, scaleToFollow).map((markup) =>
      followerAt(markup, wanted, precision),
    );
  }
}

/** Those that are hidden just now, too: they are right when they show again. */
function allOnPage({ rawOnPage, drawing }: OpenDrawing, page: PageIndex): readonly Annotation[] {
  // Falls back to the store's own list where the drawing has no raw one.
  return rawOnPage?.(page) ?? drawing.store.onPage(page);
}

function followerAt(markup: MeasuredMarkup, scale: Scale, precision: number): Annotation {
  const rescaled = rescaledMarkup(markup, scale, precision);
  // The flag is set after the copied data so that it holds whatever was there. It alone doesn't
  // make the markup follow again: waitsForScale also wants it to be without a scale.
  return { ...rescaled, data: { ...rescaled.data, [MARKUP_DATA_KEYS.followsPageScale]: true } };
}

/** Null where no viewport holds all that the markup measures. */
function viewportScaleOf({ state }: Adapter, markup: Annotation): Scale | null {
  const takeoff = state.doc?.mk?.takeoff;
  return takeoff?.viewports.containing(markup.page, takeoff.pointsOf(markup))?.scale ?? null;
}

/** The scale at which a markup on a map measures as on the ground. */
export function groundScaleOf(markup: Annotation): Scale {
  // Without a valid measure the unit is left undefined and counts as 1. GROUND_SCALE stands in
  // where no scale can be worked out from the map.
  const userUnit = isMeasuredMarkup(markup) ? markup.measure.settings.userUnit : undefined;
  return groundScaleAt(markup, userUnit) ?? GROUND_SCALE;
}
