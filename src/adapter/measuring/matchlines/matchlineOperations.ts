import type { MatchlineJoin } from "@app/model/measuring/rules/matchlines";
import { appStore } from "@app/state/app-store/appStore";
import type { MatchlineOperations, SheetName } from "@app/state/engine-access/operations/matchlines";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { measureGeometryOf } from "@quorvel/annotations/geometry/bounds/measured";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { pointDistance } from "@quorvel/core/geometry/point";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { Adapter } from "../../engine/adapter";
import type { InnerMatchlineOperations } from "../../engine/innerOperations";
import { continuationOffer, joinTargetOf } from "./joins";
import {
  joinIdOf,
  type MarkerPlace,
  matchlineMarkers,
  missingMarkerParts,
  renumberedMarkers,
  staleMarkerIds,
  viewCornerFor,
  withMarkedJoins,
} from "./markers";
import { nextRunRef, shareLabelled } from "./runLabels";

/** How near to a matchline a length has to end to go on behind it. */
const NEAR_PIXELS = 14;
const NEAR_UNITS = 10;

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

  function markersOf(join: MatchlineJoin, sheetName: SheetName, partsOf: (page: PageIndex) => MarkerPlace["parts"]) {
    const { drawing, backend } = adapter.needDoc();
    const author = drawing.store.currentUser ?? appStore.get().author;
    return [join.from, join.to]
      .filter((page) => page <= backend.pageCount)
      .flatMap((page) => {
        // The other one may have been taken out of the drawing since.
        const sheetOf = (number: PageNumber) => readerSpace(backend.geometry(Math.min(number, backend.pageCount) - 1));
        return matchlineMarkers(join, { page, sheetOf, author, sheetName, parts: partsOf(page - 1) });
      });
  }

  return {
    placeMatchlineMarkers(join, sheetName, displacedIds, parts) {
      const markups = adapter.mk(adapter.needDoc()).store.all();
      const replaced = new Set([join.id, ...displacedIds]);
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
      const left = markups.filter(({ id }) => !stale.has(id));
      const missing = joins.flatMap((join) =>
        markersOf(join, sheetName, (page) => missingMarkerParts(left, join, page + 1)),
      );
      replaceMarkers([...stale], missing);
      return stale.size + missing.length;
    },
    renumberMatchlineMarkers(joins, sheetName) {
      const store = state.doc?.drawing.store;
      const renumbered = store ? renumberedMarkers(store.all(), joins, sheetName) : [];
      // Nobody undoes it: it follows the sheets, also when they are moved back.
      if (renumbered.length > 0) store?.put(renumbered, { origin: "import", source: "matchline", keepDates: true });
    },

    matchlineMarkerPicked(selectedIds) {
      const open = state.doc;
      const markup = selectedIds.length === 1 ? open?.drawing.store.get(selectedIds[0]) : undefined;
      const joinId = markup?.data[MARKUP_DATA_KEYS.matchline];
      const join = presentJoins().find(({ id }) => id === joinId);
      const target = markup && join && joinTargetOf(join, markup.page + 1);
      if (!open || !target || !(target.page <= open.backend.pageCount)) return;
      // The tools are still busy with the click that selected it.
      setTimeout(() => {
        if (state.doc !== open) return;
        open.mk?.selection.clear();
        const sheet = adapter.readerSpace(target.page);
        const { x, y } = sheet ? viewCornerFor(sheet, target.point) : target.point;
        adapter.goToPoint(target.page, x, y);
      });
    },

    matchlineOffer(markup, isReversed) {
      const joins = presentJoins();
      const geometry = joins.length > 0 ? measureGeometryOf(markup) : null;
      const path =
        geometry?.kind === "distance"
          ? [geometry.start, geometry.end]
          : geometry?.kind === "perimeter" && geometry.points;
      if (!path) return null;
      const { page } = markup;
      const [from, to] = [adapter.pdfToClient(page, 0, 0), adapter.pdfToClient(page, 100, 0)];
      const pixelsPerUnit = from && to ? pointDistance(from, to) / 100 : 0;
      const tolerance = pixelsPerUnit > 0 ? NEAR_PIXELS / pixelsPerUnit : NEAR_UNITS;
      return continuationOffer(joins, page + 1, isReversed ? path.toReversed() : path, tolerance);
    },

    endRun() {
      if (state.doc) state.doc.lastRun = null;
    },
    runTagFor: (page) => nextRunRef(adapter.needDoc(), page),
    scheduleRunLabels(rows) {
      const open = state.doc;
      const changes = open?.mk ? shareLabelled(adapter, open, rows) : [];
      if (!open || changes.length === 0) return;
      // Rows are published while the store tells of a change.
      queueMicrotask(() => {
        const { store } = open.drawing;
        const current = changes.filter(({ before }) => store.get(before.id) === before).map(({ after }) => after);
        if (state.doc !== open || current.length === 0) return;
        store.put(current, { origin: "import", source: "runShare", keepDates: true });
      });
    },
  };
}
