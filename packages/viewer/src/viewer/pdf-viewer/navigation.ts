import type { PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { pageToView, pageToViewMatrix, rotatedSize } from "@quorvel/core/geometry/page";
import { rectCentre, rectHeight, rectUnionAll, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import { clampZoom } from "../../layout/fitZoom";
import { isContinuousMode } from "../../layout/viewModes";
import type { PdfViewerState } from "./pdfViewerState";
import { emitLayout, emitPageChange, relayoutAt, roomAbove, zoomToFit } from "./relayout";
import { scheduleUpdate, update } from "./updatePass";

/** The share of the window that a rectangle brought to fit fills. */
const FIT_SHARE = 0.9;

/** Shows a page from its top, or from a point on it. An index beyond the drawing counts as its last or first page. */
export function goToPage(state: PdfViewerState, index: number, at?: Point): void {
  if (!state.layout || state.geometry.length === 0) return;
  const previous = state.currentPage;
  bringIntoLayout(state, index);
  if (!state.layout) return; // closed by whoever heard of the new layout
  const corner = at ? pageToView(state.pageView(state.currentPage)!, at) : startOf(state);
  state.scrollTo(corner.x, corner.y);
  if (at) state.startShown = null;
  else noteStart(state);
  settle(state, previous);
}

export function noteStart(state: PdfViewerState): void {
  const { x1, y1 } = state.viewport;
  state.heldView = null;
  state.startShown = { page: state.currentPage, place: { x: x1, y: y1 } };
}

/** The top of a fitted row, which is centred; else that of the current page, as little to the side as it needs. */
export function startOf(state: PdfViewerState): Point {
  const { layout, viewport, currentPage, fitKind } = state;
  const { row, bounds } = layout!.page(currentPage)!;
  if (fitKind === "page") {
    const { pages, top } = layout!.rows[row];
    const y = top - roomAbove(state, layout!.rows[row]);
    const { x1, x2 } = rectUnionAll(pages.map((page) => layout!.page(page)!.bounds));
    return { x: (x1 + x2 - rectWidth(viewport)) / 2, y };
  }
  const { margin } = layout!.options;
  const left = bounds.x1 - margin;
  const right = bounds.x2 + margin - rectWidth(viewport);
  return { x: clamp(viewport.x1, Math.min(left, right), Math.max(left, right)), y: bounds.y1 - margin };
}

/** Brings a rectangle of a page to the middle of the window, with `fit` as large as it shows whole. */
export function scrollToRect(state: PdfViewerState, index: number, rect: Rect, fit: boolean): void {
  if (!state.layout || state.geometry.length === 0) return;
  const previous = state.currentPage;
  state.currentPage = pageOf(state, index);
  if (!state.layout.page(state.currentPage)) bringIntoLayout(state, index);
  if (fit && state.layout) zoomTo(state, rect);
  const view = state.pageView(state.currentPage);
  if (!view) return; // closed by whoever heard of the new layout
  const centre = rectCentre(transformRect(pageToViewMatrix(view), rect));
  const { viewport } = state;
  state.scrollTo(centre.x - rectWidth(viewport) / 2, centre.y - rectHeight(viewport) / 2);
  settle(state, previous);
}

export function scrollBy(state: PdfViewerState, dx: number, dy: number): void {
  const { x1, y1 } = state.viewport;
  state.scrollTo(x1 + dx, y1 + dy);
  scheduleUpdate(state);
}

function pageOf({ geometry }: PdfViewerState, index: number): number {
  return clamp(Math.trunc(index) || 0, 0, geometry.length - 1);
}

/** Makes a page the current one, and lays out anew, as large as it fits, where only one row is laid out. */
function bringIntoLayout(state: PdfViewerState, index: number): void {
  state.currentPage = pageOf(state, index);
  const { layout } = state;
  if (layout?.page(state.currentPage) && isContinuousMode(layout.options.mode) && !state.isFitLoose) return;
  const { zoom, fitKind } = state;
  relayoutAt(state, fitKind ? zoomToFit(state, fitKind) : zoom);
  if (state.zoom === zoom) emitLayout(state);
}

/** The window has come to where the current page is the one looked at, whatever else is in sight. */
function settle(state: PdfViewerState, previousPage: number): void {
  const { x1, y1 } = state.viewport;
  state.wentTo = { x: x1, y: y1 };
  emitPageChange(state, previousPage);
  update(state, "goTo");
}

function zoomTo(state: PdfViewerState, rect: Rect): void {
  const { viewport } = state;
  const rotation = state.pageView(state.currentPage)?.rotation as PageRotation;
  const { width, height } = rotatedSize({ width: rectWidth(rect), height: rectHeight(rect) }, rotation);
  const { userUnit } = state.geometry[state.currentPage];
  const zoom = (FIT_SHARE * Math.min(rectWidth(viewport) / width, rectHeight(viewport) / height)) / userUnit;
  state.fitKind = null;
  relayoutAt(state, Number.isFinite(zoom) ? clampZoom(zoom) : state.zoom);
}
