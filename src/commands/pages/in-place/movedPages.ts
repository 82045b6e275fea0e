/*
 * Brings the drawing to another order or number of pages without reopening it. The two lists of
 * page ids are compared to learn where each page goes; the engine then moves the markups and the
 * pages, and the stores are told last. The moment that was left is returned for the way back, or
 * null when the step can't be made in place. Pages that leave are kept under a token, which a
 * later call gives back to the engine.
 */
import { pageWay } from "@app/drawings/drafts/pageWays";
import type { DrawingMoment } from "@app/drawings/undo-timeline/drawingMoment";
import { showChanged } from "@app/drawings/undo-timeline/showChanged";
import type { StepInPlace } from "@app/drawings/undo-timeline/undoTimeline";
import type { Drawing } from "@app/state/drawing/drawing";
import type { Turn } from "@app/state/drawing/turns";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import type { SetAsidePages } from "@app/state/engine-access/operations/paging";
import type { Size } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { momentInFront, publishPages } from "./shownPages";

/** Pages that were moved, deleted or put in. Deleted ones wait with their pictures, to come back with an undo. */
export class MovedPages implements StepInPlace {
  /**
   * A token is used only while the backend that set the pages aside still shows the drawing, hence
   * the pair.
   */
  #aside: { readonly token: SetAsidePages; readonly shownBy: unknown } | null = null;

  /** The size of the blank pages that are put in; only the first time, since later ones may have been drawn on. */
  constructor(private blank: Size | null) {}

  async show(
    drawing: Drawing,
    to: DrawingMoment,
    direction: "undo" | "redo",
    turn: Turn,
  ): Promise<DrawingMoment | null> {
    const engine = engineFor(drawing);
    const backend = engine.engineHandles()?.backend;
    if (this.#aside?.shownBy !== backend) this.#aside = null; // the drawing was shown again since
    const moves = movesBetween(drawing.pageIds, to.pageIds);
    const leaving = moves.oldToNew.flatMap((now, page) => (now === null ? [page] : []));
    const isComing = moves.newToOld.includes(null);
    const token = isComing ? this.#aside?.token : null;
    // Pages can come only in a step in which none leave, and only from the token or as blank ones.
    // A step that does both gives null before anything is changed.
    const canCome = leaving.length === 0 && (token || this.blank);
    if (!drawing.bytes || !to.bytes || !engine.canMovePagesInPlace() || (isComing && !canCome)) return null;

    const before = momentInFront(drawing);
    const aside = leaving.length > 0 ? engine.setAsidePages(leaving) : null;
    engine.moveMarkupPages(moves);
    if (!engine.remapPagesInPlace(moves, to.bytes, isComing && !token ? this.blank : null, token)) {
      // The markups have been moved by now, so the moment from before is shown again as a whole.
      const replaces = new Set(drawing.store.all());
      await showChanged(drawing, { to: before, replaces, endsFailure: true }, turn);
      return null;
    }
    this.blank = null;
    // A step without leaving pages clears the token, so that it isn't used twice.
    this.#aside = aside && { token: aside, shownBy: backend };
    drawing.pageIds = to.pageIds;
    const seen = engine.engineHandles()?.viewer?.currentPage;
    // `to.page` counts from 1 and `currentPage` from 0.
    if ((token || direction === "undo") && seen !== to.page - 1) engine.goTo(to.page);
    publishPages(drawing, moves.newToOld);
    return before;
  }
}

/**
 * From [a, b, c] to [a, c], `oldToNew` is [0, null, 1] and `newToOld` is [0, 2]. On the way back
 * `newToOld` is [0, null, 1], and its null is the page that comes.
 */
function movesBetween(from: readonly string[], to: readonly string[]) {
  const places = (pages: readonly string[], way: (page: PageIndex) => number) =>
    pages.map((_, page) => (way(page) < 0 ? null : way(page)));
  return { oldToNew: places(from, pageWay(from, to)), newToOld: places(to, pageWay(to, from)) };
}
