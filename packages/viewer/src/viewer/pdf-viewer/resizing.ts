import { ORIGIN, type Point, type Rect, rectHeight, rectWidth, subtractPoints } from "@quorvel/core/geometry";
import { isGridMode, type PageLayout } from "../../layout/pageLayout";
import { emitLayout, relayout, zoomToFit } from "./relayout";
import { update } from "./updatePass";
import type { PdfViewerState, Standing } from "./viewerState";
import { changeZoom, fitPages } from "./zooming";

const NO_ROOM: Rect = { x1: 0, y1: 0, x2: 0, y2: 0 };

/** The window has another size. A hidden one leaves everything as it is. */
export function followResize(state: PdfViewerState): void {
  if (state.isHidden) return;
  const { shownBefore: shown, standing: before, layout } = state;
  const standing = standingOf(state.element);
  state.standing = standing;
  state.shownBefore = state.viewport;
  if (!layout) return;
  // Nobody looks at anything yet before the first picture, and who resizes the browser's window expects movement.
  const isLookedAt = state.firstPaint.hasPicture && before !== null && isSameBrowserWindow(before, standing);
  const moved = isLookedAt ? subtractPoints(standing, before) : null;
  if (moved && staysStill(state, layout, shown, moved)) {
    keepOnScreen(state, layout, { x: shown.x1 + moved.x, y: shown.y1 + moved.y });
    state.isFitLoose = state.fitKind !== null;
    return;
  }
  if (state.fitKind === "page") {
    fitPages(state, state.fitKind);
    return;
  }
  relayout(state);
  if (isGridMode(layout.options.mode)) emitLayout(state);
  update(state);
  // A page as wide as the window is read in parts: the part in sight stays.
  if (state.fitKind === "width") changeZoom(state, zoomToFit(state, state.fitKind));
}

function standingOf(element: HTMLElement): Standing {
  const { left, top } = element.getBoundingClientRect();
  const { innerWidth: width, innerHeight: height } = element.ownerDocument.defaultView ?? window;
  return { x: left, y: top, browser: { width, height } };
}

function isSameBrowserWindow({ browser: a }: Standing, { browser: b }: Standing): boolean {
  return a.width === b.width && a.height === b.height;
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
  return bounds ? { x: bounds.x1, y: bounds.y1 } : ORIGIN;
}
