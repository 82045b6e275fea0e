/*
 * Moves a drawing's pages without opening it anew, and carries along what is kept by page:
 * markups, their looks, scales, viewports and joins. Markups and measures are moved by one
 * operation, the pages themselves by another, both from a map that tells old places from new in
 * both directions. Pages about to be removed can be set aside first, which gives a token; handing
 * that token in with a later map brings them back with what stood on them. Page indexes count from
 * 0 and page numbers from 1, and both occur here.
 */
import type { MatchlineJoin } from "@app/model/measuring/rules/matchlines";
import { appStore } from "@app/state/app-store/appStore";
import type { FoundLook } from "@app/state/drawing/drawing";
import type { PageMoves, PagingOperations, SetAsidePages } from "@app/state/engine-access/operations/paging";
import { measureStore } from "@app/state/panel-stores/measureStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Viewport } from "@quorvel/annotations/model/quantities/viewports";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import { PageSearch } from "@quorvel/text/search/text-search/pageSearch";
import type { PageSlot } from "@quorvel/viewer/document/pdf-document/pageOrder";
import { carryOwnLookFingerprint } from "../../documents/readers/ownLook";
import { signedOriginal } from "../../documents/saving/signedOriginals";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";
import { moveHalfDrawn } from "../../markup-engine/halfDrawn";
import { appearancesOf } from "../../markups/exchange/ownLooks";
import { markersWithLabels, pagesLedTo } from "../../measuring/matchlines/markers";
import { forgetHits } from "../selection-and-search/textHits";
import { checkInsertionMap, checkRemovalMap, splitByPageMap } from "./pageMaps";

type MovingOperations = Pick<
  PagingOperations,
  "moveMarkupPages" | "canMovePagesInPlace" | "setAsidePages" | "remapPagesInPlace"
>;

const MOVED = { origin: "import", source: "import", keepDates: true } as const;

/** What stood on pages that were set aside, by their places at that time. */
interface AsideRecord {
  readonly open: OpenDrawing;
  /**
   * The map that brings the pages back must leave exactly these places open.
   */
  readonly slots: ReadonlyMap<PageIndex, PageSlot>;
  /**
   * Includes markups on other pages that lead to one set aside, since those are removed along with
   * it.
   */
  readonly markups: readonly Annotation[];
  readonly looks: ReadonlyMap<string, FoundLook>;
  /**
   * Keyed by page number, one more than the index used for the slots and viewports.
   */
  readonly scales: ReadonlyMap<PageNumber, DrawingScale>;
  readonly viewports: readonly Viewport[];
  readonly joins: readonly MatchlineJoin[];
}

/** Whoever drops the token lets go of the pages. */
const setAside = new WeakMap<SetAsidePages, AsideRecord>();

/** Moves the pages of the drawing in front, and all that is kept by page. */
export function movingOperations(adapter: Adapter): MovingOperations {
  const { state } = adapter;
  return {
    moveMarkupPages(map) {
      const open = adapter.needDoc();
      open.mk?.history.flush();
      moveMarkups(open, map);
      moveMeasuring(open, map);
    },

    canMovePagesInPlace: () => state.doc !== null && state.viewer !== null && mayMoveInPlace(state.doc),

    // Only records; nothing is removed here. It has to run while the pages and their markups are
    // still in place. Null when no drawing is open, no page is given or one of them has no slot.
    setAsidePages(pages) {
      const open = state.doc;
      const slots = new Map(pages.map((page) => [page, open?.backend.pageSlot(page) ?? null]));
      if (!open || slots.size === 0 || [...slots.values()].includes(null)) return null;
      const isAside = (page: PageIndex) => slots.has(page);
      const { store, looks } = open.drawing;
      const ledTo = pagesLedTo(store.all());
      // No page has the index -1, so a markup that leads nowhere is judged by its own page alone.
      const markups = store.all().filter((markup) => isAside(markup.page) || isAside(ledTo(markup) ?? -1));
      // An empty object that serves only as a key: its identity is what finds the record again.
      const token = Object.freeze({}) as SetAsidePages;
      setAside.set(token, {
        open,
        slots: slots as ReadonlyMap<PageIndex, PageSlot>,
        markups,
        looks: new Map(markups.flatMap(({ id }) => (looks.has(id) ? [[id, looks.get(id)!] as const] : []))),
        scales: new Map([...open.pageScales].filter(([page]) => isAside(page - 1))),
        viewports: open.mk?.takeoff.viewports.all().filter(({ page }) => isAside(page)) ?? [],
        joins: measureStore.get().joins.filter(({ from, to }) => isAside(from - 1) || isAside(to - 1)),
      });
      return token;
    },

    // The checks and the viewer's own answer come before the steps that follow, so on false
    // neither the bytes nor anything kept by page has been replaced here.
    remapPagesInPlace(map, bytes, blank, token) {
      const open = state.doc;
      const { viewer } = state;
      if (!open || !viewer || !mayMoveInPlace(open)) return false;
      const aside = token ? setAside.get(token) : null;
      // A token without a record fails here as well, since undefined is not the open drawing.
      // Blank pages and returning ones can't be put in together.
      if (token && (aside?.open !== open || blank)) return false;
      const { pageCount } = open.backend;
      // Only a blank or a token may fill new places; without either, a map that holds a null is
      // refused.
      const order = blank || aside ? checkInsertionMap(map, pageCount) : checkRemovalMap(map, pageCount);
      if (!order || (aside && !isRoomFor(aside, order))) return false;
      if (!viewer.remapPages(order, blank, aside?.slots)) return false;

      adapter.setDocumentBytes(bytes);
      forgetPlaces(open, map);
      viewer.highlights.clear(); // they are kept by place, too
      // Has to come before the looks are listed below, as it adds those of the returned markups.
      if (aside) putBack(open, aside);
      // Before the markups are listed: their own pictures are drawn by page.
      if (aside && aside.looks.size > 0) adapter.attachOwnLooks(open, appearancesOf(open.drawing.looks));
      else open.ownLooks?.remap(appearancesOf(open.drawing.looks));
      open.mk?.selection.clear();
      adapter.refreshActiveMeasureTool();
      // Comes last, when markups, looks and the active tool fit the new pages.
      adapter.publish();
      return true;
    },
  };
}

function moveMarkups(open: OpenDrawing, { oldToNew }: PageMoves): void {
  const { store, heldIds, looks } = open.drawing;
  // Done before the snapshot, so that `before` and the split work on the markers as stored here.
  store.put(markersWithLabels(store.all()), MOVED);
  const before = new Map(store.all().map((markup) => [markup.id, markup]));
  const { doomed, moved } = splitByPageMap(store.all(), oldToNew);
  for (const markup of moved) {
    const former = before.get(markup.id);
    // A moved markup is another object, so what was noted for the former one has to be handed on.
    if (former) carryOwnLookFingerprint(former, markup);
  }
  open.pageMoveCarry = {
    rows: new Map(appStore.get().markups.map((row) => [row.id, row])),
    markups: before,
    moved: new Set(moved.map(({ id }) => id)),
  };
  // The rows come once the pages themselves have moved.
  const wasHeld = open.importHold;
  // Held during the transaction, then set back to its former value even after an error, so that a
  // hold from outside isn't ended here.
  open.importHold = true;
  try {
    store.transaction(() => {
      store.remove(doomed);
      // A put also adds what is missing, so a markup that went with the removal must be kept out
      // or it would return.
      store.put(moved.filter(({ id }) => store.has(id)));
    }, MOVED);
  } finally {
    open.importHold = wasHeld;
  }
  // Saves leave alone what the drawing doesn't hold: the page comes back with its markups.
  for (const id of doomed) if ((oldToNew[before.get(id)!.page] ?? null) === null) heldIds.delete(id);
  // Runs over a copy, as the loop deletes and replaces entries.
  for (const [id, look] of [...looks]) {
    const page = oldToNew[look.markup.page] ?? null;
    if (page === null) looks.delete(id);
    else if (page !== look.markup.page) {
      // Compares objects, not contents. If the markup is still the one that the look was read
      // with, the look gets the moved object from the store; if it was edited, it keeps the markup
      // as read, with only the page changed.
      const isUnchanged = before.get(id) === look.markup;
      looks.set(id, movedLook(look, page, isUnchanged ? store.get(id) : undefined));
    }
  }
}

/** `now` is the markup on its new page, while it is still as it was read. */
function movedLook(look: FoundLook, page: PageIndex, now: Annotation | undefined): FoundLook {
  const markup = now ?? { ...look.markup, page };
  carryOwnLookFingerprint(look.markup, markup);
  return { ...look, markup, appearance: look.appearance && { ...look.appearance, page } };
}

/**
 * Renumbers scales, viewports, joins and open questions, and drops those whose page goes. With
 * `oldToNew` [0, null, 1], page number 3 is looked up at index 2, finds 1 and becomes number 2,
 * while number 2 becomes null.
 */
function moveMeasuring(open: OpenDrawing, { oldToNew, newToOld }: PageMoves): void {
  const newNumber = (page: PageNumber) => {
    const index = oldToNew[page - 1] ?? null;
    return index === null ? null : index + 1;
  };
  const scales = [...open.pageScales];
  // Emptied before it is filled again: writing in place could overwrite the scale of a page that
  // has yet to move.
  open.pageScales.clear();
  for (const [page, scale] of scales) {
    const number = newNumber(page);
    if (number !== null) open.pageScales.set(number, scale);
  }
  /** What the person is still asked about. */
  const onItsPage = <Asked extends { readonly page: PageNumber }>(asked: Asked | null): Asked | null => {
    const page = asked && newNumber(asked.page);
    return asked && page !== null ? { ...asked, page } : null;
  };
  const { calibration } = appStore.get();
  appStore.set({ scales: Object.fromEntries(open.pageScales), calibration: onItsPage(calibration) });

  const { pendingViewport, rescaleOffer } = measureStore.get();
  // An offer shrinks to the pages that remain, and is dropped below when none do.
  const offered = rescaleOffer?.pages.flatMap((page) => newNumber(page) ?? []) ?? [];
  // A join needs both of its pages; losing either one ends it.
  const joins = measureStore.get().joins.flatMap((join) => {
    const [from, to] = [newNumber(join.from), newNumber(join.to)];
    return from === null || to === null ? [] : [{ ...join, from, to }];
  });
  measureStore.set({
    ...{ joins, continueOffer: null, continueMark: null, joinPick: null },
    pendingViewport: onItsPage(pendingViewport),
    rescaleOffer: rescaleOffer && offered.length > 0 ? { ...rescaleOffer, pages: offered } : null,
  });

  const viewports = open.mk?.takeoff.viewports;
  if (viewports && viewports.size > 0) {
    const placed = viewports.toJSON().flatMap((viewport) => {
      const page = oldToNew[viewport.page] ?? null;
      return page === null ? [] : [{ ...viewport, page }];
    });
    // The length of `newToOld` is the page count after the move.
    viewports.load(placed, newToOld.length);
  }
}

/**
 * A lock, missing bytes, a signed original or a single form field rules it out; no form list
 * counts as no fields.
 */
function mayMoveInPlace({ drawing, forms }: OpenDrawing): boolean {
  return !drawing.lock && !!drawing.bytes && !signedOriginal(drawing) && (forms?.fields.length ?? 0) === 0;
}

/** The pages come back to where they stood, and nothing else is put in. */
function isRoomFor({ slots }: AsideRecord, order: readonly (PageIndex | null)[]): boolean {
  // Equal numbers and open old places together mean that no other place is open. One page set
  // aside from index 1 fits the order [0, null, 1], but not [null, 0, 1].
  const isFree = (page: PageIndex) => order[page] === null;
  return order.filter((old) => old === null).length === slots.size && [...slots.keys()].every(isFree);
}

/** Lets go of what was read of each page by its old place. */
function forgetPlaces(open: OpenDrawing, { oldToNew }: PageMoves): void {
  const { text, seenText, backend, mk, highlight } = open;
  text?.invalidate();
  // Both may be the same object, which is then invalidated once.
  if (seenText !== text) seenText?.invalidate();
  const { search } = open;
  // The new search is in place before the old one is cancelled, so anything that the cancelling
  // sets off already finds the new one.
  open.search = text && new PageSearch(text, backend.pageCount);
  search?.cancel();
  forgetHits(open);
  const page = highlight && (oldToNew[highlight.page] ?? null);
  // Follows its page, or goes with it.
  open.highlight = highlight && page !== null ? { ...highlight, page } : null;
  for (const indexed of mk?.snap.pages ?? []) mk?.snap.invalidate(indexed);
  mk?.takeoff.pagesMoved();
  if (mk) moveHalfDrawn(mk.tools, oldToNew);
}

/**
 * Writes the record back without renumbering. That is right only because `isRoomFor` has made sure
 * that the pages return to their former places.
 */
function putBack(open: OpenDrawing, { markups, looks, scales, viewports, joins }: AsideRecord): void {
  for (const [id, look] of looks) open.drawing.looks.set(id, look);
  for (const [page, scale] of scales) open.pageScales.set(page, scale);
  appStore.set({ scales: Object.fromEntries(open.pageScales) });
  for (const viewport of viewports) open.mk?.takeoff.viewports.put(viewport);
  const present = measureStore.get().joins;
  // A join that is still there, or was put back already, isn't added twice.
  const returned = joins.filter(({ id }) => !present.some((join) => join.id === id));
  if (returned.length > 0) measureStore.set({ joins: [...present, ...returned] });
  const wasHeld = open.importHold;
  open.importHold = true;
  try {
    open.drawing.store.put(markups, MOVED);
  } finally {
    open.importHold = wasHeld;
  }
}
