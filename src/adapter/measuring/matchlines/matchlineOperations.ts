/*
 * Puts markers on the two sheets of a matchline join, keeps them in step with the joins, jumps
 * from a marker to the other sheet, and decides whether a new length carries on the last run.
 * Joins come from measureStore together with those that the drawing's own markers tell of. Placing
 * and rebuilding go through one transaction with history, while new names and run labels are put
 * into the drawing's store as imports. The last run is kept on the open drawing: runTagFor sets
 * it, endRun clears it. Markups count pages from 0 and joins from 1, hence the many shifts by one.
 */
import type { MatchlineJoin } from "@app/model/measuring/rules/matchlines";
import { appStore } from "@app/state/app-store/appStore";
import type { MatchlineOperations, SheetName } from "@app/state/engine-access/operations/matchlines";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { measureGeometryOf } from "@quorvel/annotations/geometry/bounds/measured";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { type ReaderSpace, readerSpace } from "@quorvel/core/geometry/readerSpace";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { Adapter } from "../../engine/adapter";
import type { InnerMatchlineOperations } from "../../engine/innerOperations";
import { continuationOffer, joinTargetOf, mapAcrossJoin, matchlineSide } from "./joins";
import {
  joinIdOf,
  type MarkerPlace,
  matchlineMarkers,
  missingMarkerParts,
  renamedMarkers,
  staleMarkerIds,
  viewCornerFor,
  withMarkedJoins,
} from "./markers";
import { areTwoThings, nextRunRef, shareLabelled } from "./runLabels";

const NEAR_PIXELS = 14;
const NEAR_UNITS = 10;

/** The points that a length was measured along. */
function measuredPath(markup: Annotation): readonly Point[] {
  const geometry = measureGeometryOf(markup);
  if (geometry?.kind === "distance") return [geometry.start, geometry.end];
  return geometry?.kind === "perimeter" ? geometry.points : [];
}

/**
 * First and last point, in drawing order. A path of one point gives it twice, and an empty path
 * gives no ends, so such a markup is never found near a matchline.
 */
function endsOf(path: readonly Point[]): readonly Point[] {
  return path.length > 0 ? [path[0], path[path.length - 1]] : [];
}

/** The markers of sheets that join at a matchline, and the lengths that go on over them. */
export function matchlineOperations(adapter: Adapter): MatchlineOperations & InnerMatchlineOperations {
  const { state } = adapter;

  function presentJoins(): readonly MatchlineJoin[] {
    return withMarkedJoins(measureStore.get().joins, adapter.needDoc().drawing.store.all());
  }

  /** One step to undo. */
  function replaceMarkers(removedIds: readonly string[], added: readonly Annotation[]): void {
    if (removedIds.length + added.length === 0) return;
    const { store, history } = adapter.mk(adapter.needDoc());
    // Flushing before and after keeps this change from merging with neighbouring edits. Inside a
    // larger step that is already open, a flush would split that step, so it is left out.
    if (!state.isOneHistoryStep) history.flush();
    store.transaction(
      () => {
        store.remove(removedIds);
        store.add(added);
      },
      { source: "matchline" },
    );
    if (!state.isOneHistoryStep) history.flush();
  }

  function sheetOf(page: PageNumber, viewRotation = 0): ReaderSpace {
    const { backend } = adapter.needDoc();
    // The other one may have been taken out of the drawing since.
    return readerSpace(backend.geometry(Math.min(page, backend.pageCount) - 1), viewRotation);
  }

  function markersOf(join: MatchlineJoin, sheetName: SheetName, partsOf: (page: PageIndex) => MarkerPlace["parts"]) {
    const { drawing, backend } = adapter.needDoc();
    const author = drawing.store.currentUser ?? appStore.get().author;
    const place = { sheetOf, viewRotation: state.viewer?.rotation, author, sheetName };
    // A join can name a page beyond the end of the drawing. That side gets no markers, but the
    // other side still does.
    return [join.from, join.to]
      .filter((page) => page <= backend.pageCount)
      .flatMap((page) => matchlineMarkers(join, { ...place, page, parts: partsOf(page - 1) }));
  }

  /** How near to a matchline a length has to end to go on behind it, in units of the page. */
  function reachOn(page: PageIndex): number {
    // The scale is taken from 100 units along the page as they appear on screen: if they span 200
    // pixels, a unit is 2 pixels and the reach is 14 / 2 = 7 units. Zooming in therefore asks for
    // a closer hit. Without a position on screen, the fixed number of units applies.
    const [from, to] = [adapter.pdfToClient(page, 0, 0), adapter.pdfToClient(page, 100, 0)];
    const pixelsPerUnit = from && to ? pointDistance(from, to) / 100 : 0;
    return pixelsPerUnit > 0 ? NEAR_PIXELS / pixelsPerUnit : NEAR_UNITS;
  }

  /** Where sheets join, a run goes on at the same place of a matchline; elsewhere over any other sheet. */
  function isNextPart(markup: Annotation, last: Annotation): boolean {
    if (markup.page === last.page) return false;
    if (measureStore.get().continueMark?.page === markup.page + 1) return true; // the person has said so
    // A join counts if it touches either of the two pages. One that touches only the last part's
    // page is enough to require the geometric check below, so the looser rule by name holds only
    // where neither page has a join.
    const joins = presentJoins().filter((join) =>
      [markup, last].some(({ page }) => matchlineSide(join, page + 1) !== null),
    );
    if (joins.length === 0) return !areTwoThings(markup, last);
    const [ends, lastEnds] = [markup, last].map((part) => endsOf(measuredPath(part)));
    const reach = reachOn(markup.page);
    return joins.some((join) =>
      lastEnds.some((end) => {
        // Each end of the last part is carried over to the other sheet and compared there with
        // both ends of the new length, so it doesn't matter in which direction either was drawn.
        const behind = mapAcrossJoin(join, last.page + 1, end);
        return behind?.page === markup.page + 1 && ends.some((point) => pointDistance(point, behind.point) <= reach);
      }),
    );
  }

  return {
    placeMatchlineMarkers(join, sheetName, displacedIds, parts) {
      const markups = adapter.mk(adapter.needDoc()).store.all();
      const replaced = new Set([join.id, ...displacedIds]);
      // With `parts` given, nothing is removed and only the named parts are added; a page that the
      // map lacks gets none. Without it, the markers of this join and of the displaced ones are
      // replaced by a full set.
      const former = parts ? [] : markups.filter((markup) => replaced.has(joinIdOf(markup) ?? ""));
      const markers = markersOf(join, sheetName, (page) => (parts ? (parts.get(page) ?? []) : undefined));
      replaceMarkers(
        former.map(({ id }) => id),
        markers,
      );
      return markers.length;
    },
    rebuildMatchlineMarkers(joins, sheetName) {
      const markups = adapter.mk(adapter.needDoc()).store.all();
      const stale = new Set(staleMarkerIds(markups, joins, sheetName));
      // What is missing has to be judged without the stale markers. Otherwise one that is about to
      // go would count as present, and its place would stay empty.
      const left = markups.filter(({ id }) => !stale.has(id));
      const missing = joins.flatMap((join) =>
        markersOf(join, sheetName, (page) => missingMarkerParts(left, join, page + 1)),
      );
      replaceMarkers([...stale], missing);
      return stale.size + missing.length;
    },
    renameMatchlineMarkers(joins, sheetName) {
      if (!state.doc) return;
      const { store } = state.doc.drawing;
      const renamed = renamedMarkers(store.all(), joins, { sheetOf, sheetName, author: "" });
      // Nobody undoes it: it follows the sheets, also when they are moved back.
      if (renamed.length > 0) store.put(renamed, { origin: "import", source: "matchline", keepDates: true });
    },

    matchlineMarkerPicked(selectedIds) {
      const open = state.doc;
      const markup = selectedIds.length === 1 ? open?.drawing.store.get(selectedIds[0]) : undefined;
      const joinId = markup?.data[MARKUP_DATA_KEYS.matchline];
      const join = presentJoins().find(({ id }) => id === joinId);
      const target = markup && join && joinTargetOf(join, markup.page + 1);
      // Selecting anything but a single marker of a known join ends here, as does a join whose
      // other page is no longer in the drawing.
      if (!open || !target || !(target.page <= open.backend.pageCount)) return;
      // The tools are still busy with the click that selected it.
      setTimeout(() => {
        // Another drawing may have been opened before the timer fires, and the page number belongs
        // to the old one.
        if (state.doc !== open) return;
        open.mk?.selection.clear();
        const sheet = adapter.readerSpace(target.page);
        const { x, y } = sheet ? viewCornerFor(sheet, target.point) : target.point;
        adapter.goToPoint(target.page, x, y);
      });
    },

    matchlineOffer(markup, isReversed) {
      const joins = presentJoins();
      const path = joins.length > 0 ? measuredPath(markup) : [];
      // Reversing the path swaps which end counts as the last, so a length can also be continued
      // from where it was begun.
      return continuationOffer(joins, markup.page + 1, isReversed ? path.toReversed() : path, reachOn(markup.page));
    },

    endRun() {
      // Without a last run, nextRunRef finds no parts to go on from, and the next length starts a
      // run of its own.
      if (state.doc) state.doc.lastRun = null;
    },
    // Asking for a tag also makes its run the last one, so this should be called once for a length
    // that is really being added.
    runTagFor: (markup) => nextRunRef(adapter.needDoc(), (last) => isNextPart(markup, last)),
    scheduleRunLabels(rows) {
      const open = state.doc;
      const changes = open?.mk ? shareLabelled(adapter, open, rows) : [];
      if (!open || changes.length === 0) return;
      // Rows are published while the store tells of a change.
      queueMicrotask(() => {
        const { store } = open.drawing;
        // A markup that was edited or removed between reading and writing is no longer the same
        // object. Its label is skipped, as writing `after` would bring back the old state.
        const current = changes.filter(({ before }) => store.get(before.id) === before).map(({ after }) => after);
        if (state.doc !== open || current.length === 0) return;
        store.put(current, { origin: "import", source: "runShare", keepDates: true });
      });
    },
  };
}
