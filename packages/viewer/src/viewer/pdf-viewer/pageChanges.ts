/*
 * Carries turned pages, a new page order and late corrections of geometry from the document to
 * what is on screen. The document has its change first, `state.geometry` is then taken from it,
 * and built pages are placed by their new views after that. Layers that cannot follow a turn or a
 * move are unmounted while pages still have their old state, and mounted again once the pages are
 * placed. The shared state is keyed by page index, so a new order has to move or clear each such
 * store before the next drawing.
 */
import type { PageRotation, Rect, Size } from "@quorvel/core/geometry/geometry";
import { normaliseRotation } from "@quorvel/core/geometry/page";
import type { PageSlot } from "../../document/pdf-document/pageOrder";
import type { PdfDocument } from "../../document/pdf-document/pdfDocument";
import { rowPages } from "../../layout/viewModes";
import { growRect } from "../../rendering/planning/planRenders";
import type { RenderRequest } from "../../rendering/planning/renderRequest";
import type { BuiltPage } from "../page-pictures/builtPage";
import { destroyPage, destroyPages, placePage } from "../page-pictures/pageElements";
import { type KeptView, keptView, showView } from "./keptView";
import type { PdfViewerState } from "./pdfViewerState";
import { emitLayout, emitPageChange, keepingAnchor, relayout } from "./relayout";
import { update } from "./updatePass";
import { fitPages, refitOrGoToPage, refitOrUpdate } from "./zooming";

export interface PageTurn {
  readonly page: number;
  /**
   * Normalised and handed to the document as it is; the page's present rotation is not added here.
   */
  readonly rotation: number;
}

/** Turns single pages. Their pictures, and the layers that can, turn along until they are drawn anew. */
export function setPageRotations(state: PdfViewerState, turns: readonly PageTurn[]): boolean {
  const { document } = state;
  // All indexes are checked before the first page turns, so one unknown page leaves the document
  // untouched.
  if (!document || !turns.every(({ page }) => page in state.geometry)) return false;
  // A page named twice is turned once, by its last entry: 90 and then 180 gives 180.
  const rotations = new Map(turns.map(({ page, rotation }) => [page, normaliseRotation(rotation)]));
  state.frozenViewport = state.viewport;
  try {
    keepingAnchor(state, () => turnPages(state, document, rotations));
    showTurned(state, [...rotations.keys()]);
    refitOrUpdate(state);
  } finally {
    // Cleared even when the document or a layer throws, or the viewer would keep the frozen
    // viewport.
    state.frozenViewport = null;
  }
  return true;
}

function turnPages(state: PdfViewerState, document: PdfDocument, rotations: ReadonlyMap<number, PageRotation>): void {
  for (const [page, rotation] of rotations) document.setPageRotation(page, rotation);
  takeGeometry(state, document, [...rotations.keys()]);
  for (const page of rotations.keys()) {
    if (!state.built.has(page)) continue;
    for (const layer of state.layers) if (!layer.turnHold) layer.unmount(page);
  }
}

function showTurned(state: PdfViewerState, turned: readonly number[]): void {
  const pages = turned.flatMap((page) => state.built.get(page) ?? []);
  const region = nearRegion(state);
  for (const layer of state.layers) layer.markMoved?.(pages.map(({ index }) => index));
  for (const page of pages) {
    const view = state.pageView(page.index)!;
    // Stays set until a final picture arrives; meanwhile `pageFor` accepts pictures for this page
    // even outside the render window.
    page.isTurning = true;
    placePage(page, view);
    for (const layer of state.layers) {
      if (!layer.turnHold?.(page.index, view, region)) layer.mount(page.index, page.root, view, region);
    }
  }
}

/**
 * Takes a new order of pages: for each, its old place, or null for one that is blank or comes back from a slot. Pages
 * that stay keep their elements and pictures. False when the document refuses.
 */
export function remapPages(
  state: PdfViewerState,
  newToOld: readonly (number | null)[],
  blankSize?: Size | null,
  slots?: ReadonlyMap<number, PageSlot>,
): boolean {
  const { document, renderer } = state;
  if (!document || !renderer) return false;
  // Asked before any state changes, so a refusal leaves nothing to undo.
  if (!document.remapPages(newToOld, blankSize, slots)) {
    update(state);
    return false;
  }
  const oldToNew = new Map<number, number>();
  // The list [2, null, 0] becomes 2→0 and 0→2. Old page 1 gets no entry, which is how the steps
  // below know that it is gone.
  for (const [page, old] of newToOld.entries()) if (old !== null) oldToNew.set(old, page);
  const previous = state.currentPage;
  // Must be taken before the geometry and layout are replaced, because it reads the place looked
  // at from the old ones.
  const view = movedView(keptView(state), oldToNew);
  state.geometry = newToOld.map((_, page) => document.geometry(page));
  // The renderer moves its requests first, as an argument of this call; the built pages then look
  // up their own requests in the map it returns.
  moveBuiltPages(state, oldToNew, renderer.remapPages(newToOld));
  state.smallPictures.remap(oldToNew);
  state.visiblePages = [];
  state.pointerPages.clear();
  state.currentPage = survivingPage(previous, oldToNew);

  relayout(state);
  const region = nearRegion(state);
  for (const page of state.built.values()) {
    const view = state.pageView(page.index)!;
    placePage(page, view);
    for (const layer of state.layers) {
      // These layers moved their pages in `moveBuiltPages`; the others were unmounted there and
      // need a fresh mount.
      if (layer.remapPages) layer.update(page.index, view, region);
      else layer.mount(page.index, page.root, view, region);
    }
  }
  state.events.emit("pages-remapped", { newToOld: [...newToOld], pageCount: newToOld.length });
  emitPageChange(state, previous);
  if (view) showView(state, view);
  else refitOrGoToPage(state);
  emitLayout(state);
  update(state);
  return true;
}

/** Who looks at a page closely finds the same place when others come and go. Null when what was looked at is gone. */
function movedView(view: KeptView | null, oldToNew: ReadonlyMap<number, number>): KeptView | null {
  const page = oldToNew.get(view?.page ?? -1);
  if (!view || page === undefined) return null;
  const { point } = view;
  // Null means that the point belongs to no page, and is kept; undefined means that its page was
  // removed, which gives up the whole view.
  const pointPage = point === null || point.page === null ? null : oldToNew.get(point.page);
  if (pointPage === undefined) return null;
  const fittedPage = oldToNew.get(view.fittedPage) ?? page;
  return { ...view, page, fittedPage, point: point && { ...point, page: pointPage } };
}

function moveBuiltPages(
  state: PdfViewerState,
  oldToNew: ReadonlyMap<number, number>,
  requests: ReadonlyMap<RenderRequest, RenderRequest>,
): void {
  // Removed pages go first, while `index` still holds the old numbers that the layers know them
  // by.
  destroyPages(state, ({ index }) => !oldToNew.has(index));
  const pages = [...state.built.values()];
  for (const layer of state.layers) {
    if (layer.remapPages) layer.remapPages(oldToNew);
    else for (const { index } of pages) layer.unmount(index);
  }
  // Emptied before refilling: when pages 0 and 1 change places, writing the first would otherwise
  // overwrite the second's entry, and old keys would linger.
  state.built.clear();
  for (const page of pages) {
    page.index = oldToNew.get(page.index)!;
    page.root.dataset.page = String(page.index);
    page.main.moveTo(page.index, requests);
    page.backdrop.moveTo(page.index, requests);
    state.built.set(page.index, page);
  }
}

/** Where the page went, or the nearest one before it that is still there. */
function survivingPage(old: number, oldToNew: ReadonlyMap<number, number>): number {
  // With pages 2 and 3 removed, old page 3 tries 3 and 2, then takes the new place of 1. When none
  // before it is left, the first page is taken.
  for (let page = old; page >= 0; page--) {
    const place = oldToNew.get(page);
    if (place !== undefined) return place;
  }
  return 0;
}

/**
 * Removal is a new order with pages left out: taking 1 from four pages passes [0, 2, 3]. An empty
 * list or an unknown index changes nothing.
 */
export function removePages(state: PdfViewerState, pages: readonly number[]): boolean {
  if (pages.length === 0 || !pages.every((page) => page in state.geometry)) return false;
  const removed = new Set(pages);
  return remapPages(
    state,
    state.geometry.map(({ index }) => index).filter((page) => !removed.has(page)),
  );
}

/** Pages turn out to look otherwise than the document said at first. */
export function followGeometry(state: PdfViewerState, document: PdfDocument, pages: readonly number[]): void {
  // Indexes from a document that is no longer open would name pages of another one.
  if (state.document !== document || state.isDestroyed) return;
  const changed = pages.filter((page) => page in state.geometry);
  const isChanged = (page: number) => changed.includes(page);
  keepingAnchor(state, () => {
    takeGeometry(state, document, changed);
    for (const page of changed) {
      state.smallPictures.delete(page);
      const built: BuiltPage | undefined = state.built.get(page);
      if (built) destroyPage(state, built);
    }
  });
  emitLayout(state);
  const { fitKind, fittedPage, currentPage, mode } = state;
  // The zoom is fitted again only if the fitted page is the current one and a page in its row
  // changed; a change further off leaves the zoom alone.
  const isFitted = fittedPage === currentPage && rowPages(currentPage, state.geometry.length, mode).some(isChanged);
  if (fitKind && isFitted) fitPages(state, fitKind);
  else update(state);
}

function takeGeometry(state: PdfViewerState, document: PdfDocument, pages: readonly number[]): void {
  const geometry = [...state.geometry];
  for (const page of pages) geometry[page] = document.geometry(page);
  state.geometry = geometry;
}

function nearRegion(state: PdfViewerState): Rect {
  return growRect(state.viewport, state.regionMargin);
}
