import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { addPoints, ORIGIN, pointsEqual, subtractPoints } from "@quorvel/core/geometry/point";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageLayout } from "../../layout/pageLayout";
import { isGridMode } from "../../layout/viewModes";
import { isAtStart } from "./keptView";
import { goToPage } from "./navigation";
import { type PdfViewerState, type Standing, standingOf } from "./pdfViewerState";
import { emitLayout, heldPoint, relayout, relayoutAt, showHeldPoint, zoomToFit } from "./relayout";
import { hasSameSize, update } from "./updatePass";
import { fitPages } from "./zooming";

const NO_ROOM: Rect = { x1: 0, y1: 0, x2: 0, y2: 0 };

/** The window has another size. A hidden one leaves everything as it is. */
export function followResize(state: PdfViewerState): void {
  if (state.isHidden) return;
  const { standing: before, layout, fitKind, fittedPage, startShown } = state;
  const shown = shownLast(state);
  const standing = standingOf(state.element);
  state.standing = standing;
  state.shownBefore = state.viewport;
  if (!layout) return;
  // Nobody looks at anything yet before the first picture, and who resizes the browser's window expects movement.
  const { hasPicture } = state.firstPaint;
  const moved = hasPicture && before ? subtractPoints(standing, before) : ORIGIN;
  const isLookedAt = hasPicture && before !== null && isSameBrowserWindow(before, standing);
  const isStill = isLookedAt && staysStill(state, layout, shown, moved);
  const start = isAtStart(state, shown) ? startShown : null;
  if (fitKind && start && !isStill) {
    relayoutAt(state, zoomToFit(state, fitKind, fittedPage), fittedPage);
    goToPage(state, start.page);
  } else if (isStill) {
    keepOnScreen(state, layout, { x: shown.x1 + moved.x, y: shown.y1 + moved.y });
    state.isFitLoose = fitKind !== null;
    if (start) state.startShown = { ...start, place: cornerOf(state.viewport) };
  } else if (fitKind === "page" && !hasPicture) {
    fitPages(state, fitKind);
  } else {
    goOnReading(state, layout, shown, moved);
  }
}

/** The browser tells of a new size with its next frame: until then the pages aren't where the person sees them. */
export function catchUpWithResize(state: PdfViewerState): void {
  if (!hasSameSize(state.viewport, state.shownBefore)) followResize(state);
}

/** What the window showed at its old size. It may have been scrolled since the last update. */
function shownLast({ shownBefore, viewport, layout }: PdfViewerState): Rect {
  const { x1, y1 } = viewport;
  const room = { x: (layout?.width ?? 0) - rectWidth(viewport), y: (layout?.height ?? 0) - rectHeight(viewport) };
  // The browser itself takes a window back that would reach beyond the pages.
  const unmoved = {
    x: Math.min(shownBefore.x1, Math.max(room.x, 0)),
    y: Math.min(shownBefore.y1, Math.max(room.y, 0)),
  };
  if (pointsEqual(unmoved, { x: x1, y: y1 }, 1)) return shownBefore;
  return { x1, y1, x2: x1 + rectWidth(shownBefore), y2: y1 + rectHeight(shownBefore) };
}

function isSameBrowserWindow({ browser: a }: Standing, { browser: b }: Standing): boolean {
  return a.width === b.width && a.height === b.height;
}

function cornerOf({ x1, y1 }: Rect): Point {
  return { x: x1, y: y1 };
}

/** Bars above the window change no fit. Panels beside it do, and rows of a grid are filled anew. */
function staysStill({ viewport, fitKind }: PdfViewerState, layout: PageLayout, shown: Rect, moved: Point): boolean {
  const isAsWide = rectWidth(viewport) === rectWidth(shown);
  if (fitKind === null) return isAsWide || !isGridMode(layout.options.mode);
  const isAsLow = Math.abs(rectHeight(viewport) + moved.y - rectHeight(shown)) <= 1;
  return isAsWide && isAsLow;
}

/** Shows the same at the same place of the screen; `corner` is what the window's top left corner showed there. */
function keepOnScreen(state: PdfViewerState, before: PageLayout, corner: Point): void {
  const { viewport, currentPage } = state;
  relayout(state, NO_ROOM);
  const shift = subtractPoints(startOf(state.layout, currentPage), startOf(before, currentPage));
  const x = corner.x + shift.x;
  const y = corner.y + shift.y;
  relayout(state, { x1: x, y1: y, x2: x + rectWidth(viewport), y2: y + rectHeight(viewport) });
  state.scrollTo(Math.max(x, 0), Math.max(y, 0));
  state.keepsCurrentPage = true;
  state.wentTo = null;
  update(state);
}

function startOf(layout: PageLayout | null, page: number): Point {
  const bounds = layout?.page(page)?.bounds;
  return bounds ? cornerOf(bounds) : ORIGIN;
}

/**
 * Lets the size follow the fit, and keeps what the window's middle showed there; without a fit what its corner showed stays
 * on the screen. As long as nobody scrolls, that point stays the same, so that a window of the old size shows the same again.
 */
function goOnReading(state: PdfViewerState, before: PageLayout, shown: Rect, moved: Point): void {
  const { fitKind, fittedPage, zoom: previous, heldView } = state;
  const isGrid = isGridMode(before.options.mode);
  const share = fitKind || isGrid ? 0.5 : 0;
  const inWindow = (window: Rect) => ({ x: rectWidth(window) * share, y: rectHeight(window) * share });
  const held = heldView?.share === share && pointsEqual(heldView.place, cornerOf(shown), 1) ? heldView : null;
  const at = held?.at ?? inWindow(shown);
  const point = held?.point ?? heldPoint(state, before, addPoints(cornerOf(shown), at));
  if (fitKind) state.zoom = zoomToFit(state, fitKind, fittedPage);
  state.isFitLoose = false;
  state.startShown = null;
  const stays = share > 0 ? inWindow(state.viewport) : subtractPoints(at, moved);
  showHeldPoint(state, point, stays);
  state.heldView = { point, share, at: stays, place: cornerOf(state.viewport) };
  const { zoom } = state;
  if (zoom !== previous) state.events.emit("zoom-changed", { zoom, previous });
  if (zoom !== previous || isGrid) emitLayout(state);
  update(state, zoom === previous ? "move" : "zoom");
}
