import type { PageRotation, Rect } from "@quorvel/core/geometry/geometry";
import { pointsEqual } from "@quorvel/core/geometry/point";
import { rectCentre, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { goToPage } from "./navigation";
import type { HeldPoint, PdfViewerState } from "./pdfViewerState";
import { emitPageChange, heldPoint, relayoutAt, showHeldPoint, zoomToFit } from "./relayout";
import { update } from "./updatePass";
import type { FitKind } from "./viewerOptions";
import { setRotation } from "./zooming";

/** How somebody looks at a drawing: enough to show the same again, in a window of another size too. */
export interface KeptView {
  readonly page: number;
  /** What stands in the middle of the window; null where the page is shown from its start. */
  readonly point: HeldPoint | null;
  readonly zoom: number;
  readonly fit: FitKind | null;
  /** The page that was fitted: others may be larger. */
  readonly fittedPage: number;
  readonly rotation: PageRotation;
}

export function isAtStart({ startShown }: PdfViewerState, { x1, y1 }: Rect): boolean {
  return startShown !== null && pointsEqual(startShown.place, { x: x1, y: y1 }, 1);
}

/** Null without a document. */
export function keptView(state: PdfViewerState): KeptView | null {
  const { layout, viewport, zoom, currentPage: page, fitKind: fit, fittedPage, rotation, startShown } = state;
  if (!layout) return null;
  const isStart = startShown?.page === page && isAtStart(state, viewport);
  return {
    page,
    point: isStart ? null : heldPoint(state, layout, rectCentre(viewport)),
    zoom,
    fit,
    fittedPage,
    rotation,
  };
}

/** Another page than the kept one is shown from its start. */
export function showView(state: PdfViewerState, view: KeptView, page = view.page): void {
  if (!state.layout || !(page in state.geometry)) return;
  setRotation(state, view.rotation);
  const { zoom, fit, fittedPage } = view;
  const point = page === view.page ? view.point : null;
  const previous = state.currentPage;
  const fitted = fittedPage in state.geometry ? fittedPage : page;
  state.currentPage = page;
  state.fitKind = fit;
  relayoutAt(state, fit ? zoomToFit(state, fit, fitted) : zoom, fitted);
  emitPageChange(state, previous);
  if (!state.layout) return; // closed by whoever heard of that
  if (!point || (point.page !== null && !(point.page in state.geometry))) {
    goToPage(state, page);
    return;
  }
  const { viewport } = state;
  state.startShown = null;
  showHeldPoint(state, point, { x: rectWidth(viewport) / 2, y: rectHeight(viewport) / 2 });
  update(state, "goTo");
}
