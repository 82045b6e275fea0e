import type { PageView, Rect } from "@quorvel/core/geometry/geometry";
import { pointsEqual } from "@quorvel/core/geometry/point";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { currentPageOf, type PageLayout, type VisiblePage, visibleRowRange } from "../../layout/pageLayout";
import { isContinuousMode } from "../../layout/viewModes";
import type { PageRenderer } from "../../rendering/pageRenderer";
import { backdropFromCache } from "../../rendering/planning/comparing";
import { growRect, planRenders } from "../../rendering/planning/planRenders";
import type { RenderRequest } from "../../rendering/planning/renderRequest";
import { buildPage, destroyPages, dropPictures, placePage } from "../page-pictures/pageElements";
import { prerenderRequests } from "../page-pictures/prerendering";
import { requestBytes } from "../page-pictures/requestBytes";
import { showPicture } from "../page-pictures/showPicture";
import { type PdfViewerState, standingOf } from "./pdfViewerState";
import { emitPageChange } from "./relayout";
import { scheduleFrame } from "./scheduleFrame";

/** Why pages are brought up to date: it decides how soon they are drawn. */
export type UpdateReason = "move" | "zoom" | "zoomRest" | "goTo" | "prerender";

/** Steps that follow each other faster, to another zoom or page, belong to one movement. */
const REST_MS = 150;

/** Brings everything up to date with the next frame. */
export function scheduleUpdate(state: PdfViewerState): void {
  if (state.isUpdateScheduled || state.isDestroyed) return;
  state.isUpdateScheduled = true;
  scheduleFrame(state, () => {
    state.isUpdateScheduled = false;
    update(state);
  });
}

interface UpdatePass {
  readonly layout: PageLayout;
  readonly renderer: PageRenderer;
  readonly viewport: Rect;
  /** The pages in the window and half a window round it. */
  readonly inWindow: readonly VisiblePage[];
  readonly reason: UpdateReason;
}

/** Builds the pages near the window, has them drawn, and tells what is to be seen. */
export function update(state: PdfViewerState, reason: UpdateReason = "move"): void {
  const { layout, renderer, viewport } = state;
  if (!layout || !renderer || state.isDestroyed) return;
  buildNearPages(state, layout, viewport);
  noteScrolling(state, viewport, reason);

  const inWindow = layout.visiblePages(viewport);
  state.renderWindow = new Set(inWindow.map(({ page }) => page.index));
  for (const page of state.built.values()) if (!state.renderWindow.has(page.index)) dropPictures(state, page);
  requestPictures(state, { layout, renderer, viewport, inWindow, reason });

  const previous = state.currentPage;
  if (isContinuousMode(layout.options.mode)) state.currentPage = pageInView(state, layout, viewport, inWindow);
  state.document?.setFocus(state.currentPage);
  const visible = inWindow.filter(({ visibleFraction }) => visibleFraction > 0).map(({ page }) => page.index);
  visible.sort((a, b) => a - b);
  const isSame = visible.join() === state.visiblePages.join();
  if (!isSame) state.visiblePages = visible;
  emitPageChange(state, previous);
  if (!isSame) state.events.emit("visible-pages-changed", { pages: visible });
}

function buildNearPages(state: PdfViewerState, layout: PageLayout, viewport: Rect): void {
  const region = growRect(viewport, state.regionMargin);
  const rows = visibleRowRange(layout, viewport, Math.max(state.options.overscanRows ?? 2, 0));
  const near = new Set(layout.rows.slice(rows.first, rows.last + 1).flatMap(({ pages }) => pages));
  destroyPages(state, ({ index }) => !near.has(index));
  for (const index of near) {
    const { view } = layout.page(index)!;
    const page = state.built.get(index);
    if (!page) {
      buildPage(state, index, view, region);
      continue;
    }
    if (!isSameView(page.view, view)) placePage(page, view);
    for (const layer of state.layers) layer.update(index, view, region);
  }
}

function isSameView(a: PageView, b: PageView): boolean {
  return (
    a.zoom === b.zoom &&
    a.rotation === b.rotation &&
    a.offsetX === b.offsetX &&
    a.offsetY === b.offsetY &&
    a.box.every((coordinate, index) => coordinate === b.box[index])
  );
}

export function hasSameSize(a: Rect, b: Rect): boolean {
  return rectWidth(a) === rectWidth(b) && rectHeight(a) === rectHeight(b);
}

function noteScrolling(state: PdfViewerState, viewport: Rect, reason: UpdateReason): void {
  const movement = viewport.y1 - state.lastViewport.y1;
  state.lastViewport = viewport;
  if (hasSameSize(viewport, state.shownBefore)) {
    state.shownBefore = viewport;
    // A bar that goes above the window while one comes below it changes no size.
    if (!state.isHidden) state.standing = standingOf(state.element);
  }
  if (reason === "zoom") state.prerenders = false;
  if (movement === 0) return;
  state.scrollDirection = movement > 0 ? 1 : -1;
  if (reason !== "goTo") state.prerenders = false;
}

function requestPictures(state: PdfViewerState, pass: UpdatePass): void {
  const { layout, renderer, viewport, inWindow } = pass;
  const { options, devicePixelRatio } = state;
  const quickPage = options.render?.quickPage ?? (state.awaitsFirstPage ? 0 : undefined);
  // What a drawing shows first comes sooner when nothing else is drawn beside it.
  const isFirst = !state.firstPaint.hasPicture && !state.prerenders;
  const pages = isFirst ? inWindow.filter(({ visibleFraction }) => visibleFraction > 0) : inWindow;
  const planned = planRenders(pages, { devicePixelRatio, viewport }, { ...options.render, quickPage });
  const wanted = planned.filter((request) => !showCached(state, renderer, request));
  if (state.prerenders && isContinuousMode(layout.options.mode)) {
    wanted.push(...prerenderRequests(state, layout, inWindow, wanted));
  }
  if (isAmidZoom(state, pass.reason)) return;
  const missing = wanted.filter((request) => !renderer.cachedFor(request));
  const bytes = missing.reduce((sum, request) => sum + requestBytes(layout, request), 0);
  renderer.cache.reserve(bytes, new Set([...wanted.map(({ page }) => page), ...state.renderWindow]));
  renderer.request(wanted, { immediate: startsAtOnce(state, pass, wanted.length > 0) });
  if (wanted.length > 0) state.isFirstRequest = false;
}

/** Shows what is drawn already. True when that does for the request for good. */
function showCached(state: PdfViewerState, renderer: PageRenderer, request: RenderRequest): boolean {
  const cached = renderer.cachedFor(request);
  if (cached) {
    showPicture(state, cached);
    return false;
  }
  if (request.role !== "backdrop") return false;
  const known = renderer.cache.entriesFor(request.page);
  const standIn = backdropFromCache(known, request);
  if (standIn) showPicture(state, standIn);
  else if (!state.built.get(request.page)?.backdrop.picture) {
    const coarser = backdropFromCache(known, { ...request, zoom: 0 });
    if (coarser) showPicture(state, coarser); // until the right one is drawn, better than white paper
  }
  return standIn !== null;
}

/**
 * While the user zooms on, the pictures there are stretch with the pages, and drawing waits until the zoom rests: each
 * step would only cut short what the one before began.
 */
function isAmidZoom(state: PdfViewerState, reason: UpdateReason): boolean {
  if (reason === "move") return state.zoomRest !== null;
  if (state.zoomRest !== null) clearTimeout(state.zoomRest);
  state.zoomRest = null;
  if (reason !== "zoom") return false;
  const now = performance.now();
  const isAmid = now - state.lastZoomTime < REST_MS;
  state.lastZoomTime = now;
  if (isAmid) state.zoomRest = setTimeout(() => update(state, "zoomRest"), REST_MS);
  return isAmid;
}

/** While the user scrolls or leafs on, drawing waits a moment for what is still in sight then. */
function startsAtOnce(state: PdfViewerState, { layout, renderer, reason }: UpdatePass, wantsAny: boolean): boolean {
  if (reason === "prerender" || (state.isFirstRequest && wantsAny)) return true;
  const isLeafing = state.firstPaint.hasPicture && performance.now() - renderer.passTime < REST_MS;
  if (renderer.pending || isLeafing) return false;
  if (reason === "goTo" || reason === "zoomRest" || !isContinuousMode(layout.options.mode)) return true;
  return reason === "zoom" && renderer.inFlight.length === 0;
}

/** The page seen most, unless the current one was chosen otherwise and the window hasn't moved since. */
function pageInView(
  state: PdfViewerState,
  layout: PageLayout,
  viewport: Rect,
  inWindow: readonly VisiblePage[],
): number {
  const { currentPage, keepsCurrentPage, wentTo } = state;
  const place = { x: viewport.x1, y: viewport.y1 };
  state.keepsCurrentPage = false;
  if (wentTo && pointsEqual(wentTo, place, 1)) return currentPage;
  const seen = inWindow.find(({ page }) => page.index === currentPage)?.visibleFraction;
  // Whoever zooms out and sees several pages whole comes back to the same one.
  state.wentTo = keepsCurrentPage && seen === inWindow[0]?.visibleFraction ? place : null;
  return keepsCurrentPage ? currentPage : currentPageOf(layout, viewport, currentPage);
}
