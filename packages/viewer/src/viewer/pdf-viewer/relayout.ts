import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { pageToView, viewToPage } from "@quorvel/core/geometry/page";
import { addPoints, scalePoint } from "@quorvel/core/geometry/point";
import { rectCentre, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { clampZoom, fitZoom } from "../../layout/fitZoom";
import { type LayoutRow, layoutPages, type PageLayout } from "../../layout/pageLayout";
import { isContinuousMode, oneRowMode, rowPages, type ViewMode } from "../../layout/viewModes";
import { destroyPages } from "../page-pictures/pageElements";
import { showScrollBars } from "./elements";
import type { HeldPoint, PdfViewerState } from "./pdfViewerState";
import type { FitKind } from "./viewerOptions";

/**
 * Lays the pages out anew, with the blank room round them that is asked for. Elements of pages that stay are left where
 * they are until the next update.
 */
export function relayout(state: PdfViewerState, reach?: Rect): void {
  if (!state.document) return;
  const layoutFor = (mode: ViewMode, reach?: Rect) =>
    layoutPages(state.geometry, {
      mode,
      zoom: state.zoom,
      rotation: state.rotation,
      margin: state.options.margin,
      rtl: state.options.rtl,
      currentPage: state.currentPage,
      minWidth: rectWidth(state.viewport),
      reach,
    });
  let { mode } = state;
  let layout = layoutFor(mode, reach);
  if (isContinuousMode(mode) && layout.height > state.maxContentHeight) {
    mode = oneRowMode(mode);
    layout = layoutFor(mode, reach);
  }
  const spare = reach ? null : spareRoom(state, layout);
  if (spare) layout = layoutFor(mode, spare);
  state.layout = layout;
  sizeContent(state, layout.width, layout.height);
  destroyPages(state, ({ index }) => !layout.page(index));
}

/** Lets every row stand where a fitted one does, the last one too. */
function spareRoom(state: PdfViewerState, { rows, height }: PageLayout): Rect | null {
  if (state.fitKind !== "page" || rows.length === 0) return null;
  const row = rows[rows.length - 1];
  const spare = Math.max(rectHeight(state.viewport) - row.height, 0);
  const above = roomAbove(state, row);
  return spare > 0 ? { x1: 0, y1: -above, x2: 0, y2: height + spare - above } : null;
}

/** A fitted row stands at the top of the window, with the next one in sight; one that is shown alone in the middle. */
export function roomAbove({ mode, viewport }: PdfViewerState, row: LayoutRow): number {
  return isContinuousMode(mode) ? 0 : Math.max(rectHeight(viewport) - row.height, 0) / 2;
}

/** Lays out at another zoom, which may be that of a fitted page, and tells of it. */
export function relayoutAt(state: PdfViewerState, zoom: number, fittedPage = state.currentPage): void {
  const previous = state.zoom;
  state.zoom = zoom;
  state.fittedPage = fittedPage;
  state.isFitLoose = false;
  relayout(state);
  if (zoom === previous) return;
  state.events.emit("zoom-changed", { zoom, previous });
  emitLayout(state);
}

export function zoomToFit(state: PdfViewerState, kind: FitKind, page = state.currentPage): number {
  const { geometry, viewport, options, rotation, mode } = state;
  const pages = rowPages(page, geometry.length, mode).map((index) => geometry[index]);
  const height = kind === "page" ? rectHeight(viewport) : Number.POSITIVE_INFINITY;
  return clampZoom(fitZoom(pages, { width: rectWidth(viewport), height }, rotation, options.margin));
}

export function sizeContent({ element, content }: PdfViewerState, width: number, height: number): void {
  showScrollBars(element, { width, height });
  content.style.width = `${width}px`;
  content.style.height = `${height}px`;
}

export function emitLayout({ events, layout }: PdfViewerState): void {
  if (layout) events.emit("layout-changed", { layout });
}

export function emitPageChange({ events, currentPage }: PdfViewerState, previous: number): void {
  if (currentPage !== previous) events.emit("page-changed", { page: currentPage, previous });
}

/**
 * Makes a change and lays out anew, with the page point under the anchor (a content point, else the window's centre)
 * kept where it is on the screen.
 */
export function keepingAnchor(state: PdfViewerState, change: () => void, anchor?: Point): void {
  const { layout, viewport } = state;
  if (!layout) return;
  const shown = anchor ?? rectCentre(viewport);
  const inWindow = { x: shown.x - viewport.x1, y: shown.y - viewport.y1 };
  // Without what was missed, each step of a zoom would lead further away from where it began.
  const held = heldPoint(state, layout, addPoints(shown, state.missedAbout(shown)));
  change();
  showHeldPoint(state, held, inWindow);
}

/** The point of a page that lies at a content point, or beside which that lies. */
export function heldPoint({ currentPage, zoom }: PdfViewerState, layout: PageLayout, point: Point): HeldPoint {
  const page = layout.pageAt(point) ?? layout.page(currentPage) ?? layout.page(0);
  return page
    ? { page: page.index, at: viewToPage(page.view, point) }
    : { page: null, at: scalePoint(point, 1 / zoom) };
}

/** Lays out anew, and brings the held point to a point of the window. */
export function showHeldPoint(state: PdfViewerState, { page, at }: HeldPoint, inWindow: Point): void {
  const { currentPage } = state;
  relayout(state);
  if (page !== null && !state.layout?.page(page)) {
    // The pages have become too tall for one surface: the row that the user looks at is the one to stay.
    state.currentPage = page;
    relayout(state);
  }
  const view = page === null ? null : state.pageView(page);
  const shown = view ? pageToView(view, at) : scalePoint(at, state.zoom);
  state.scrollTo(shown.x - inWindow.x, shown.y - inWindow.y, inWindow);
  state.keepsCurrentPage = true;
  state.wentTo = null;
  emitPageChange(state, currentPage);
}
