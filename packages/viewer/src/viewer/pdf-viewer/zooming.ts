/*
 * Changes the zoom, the fit, the rotation and the mode in the shared viewer state. Before there is
 * a layout, a setter merely stores its value. With one, the pages are laid out anew, the events go
 * out, and an update pass or a move to the current page follows. A stored `fitKind` outlives
 * rotation and mode changes and makes them fit again, until `setZoom` clears it.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { normaliseRotation } from "@quorvel/core/geometry/page";
import { clampZoom } from "../../layout/fitZoom";
import type { ViewMode } from "../../layout/viewModes";
import { goToPage } from "./navigation";
import type { PdfViewerState } from "./pdfViewerState";
import { emitLayout, keepingAnchor, relayout, relayoutAt, zoomToFit } from "./relayout";
import { update } from "./updatePass";
import type { FitKind } from "./viewerOptions";

/** Zooms about a content point, else about the window's centre. */
export function setZoom(state: PdfViewerState, wanted: number, anchor?: Point): void {
  const zoom = clampZoom(wanted);
  // Cleared before the zooms are compared, so that asking for the zoom already in use still ends a
  // fit.
  state.fitKind = null;
  if (state.layout) changeZoom(state, zoom, anchor);
  else state.zoom = zoom;
}

/** Leaves the fit as it is. */
function changeZoom(state: PdfViewerState, zoom: number, anchor?: Point): void {
  const previous = state.zoom;
  if (zoom === previous) return;
  const change = () => {
    state.zoom = zoom;
  };
  keepingAnchor(state, change, anchor);
  state.events.emit("zoom-changed", { zoom, previous });
  emitLayout(state);
  update(state, "zoom");
}

/** Keeps the current page's row fitted to the window from now on. */
export function fitPages(state: PdfViewerState, kind: FitKind): void {
  state.fitKind = kind;
  if (!state.layout) return;
  relayoutAt(state, zoomToFit(state, kind));
  goToPage(state, state.currentPage);
}

export function setRotation(state: PdfViewerState, wanted: number): void {
  // Normalised before the comparison, so that an angle that comes to the present rotation does
  // nothing.
  const rotation = normaliseRotation(wanted);
  const previous = state.rotation;
  if (rotation === previous) return;
  if (!state.layout) {
    state.rotation = rotation;
    return;
  }
  keepingAnchor(state, () => {
    state.rotation = rotation;
  });
  state.events.emit("rotation-changed", { rotation, previous });
  refitOrUpdate(state);
}

export function setMode(state: PdfViewerState, mode: ViewMode): void {
  if (mode === state.mode) return;
  state.mode = mode;
  if (!state.layout) return;
  relayout(state);
  emitLayout(state);
  refitOrGoToPage(state);
}

/** After a change that may have made the pages' row larger or smaller. */
export function refitOrUpdate(state: PdfViewerState): void {
  if (state.fitKind) {
    // `fitPages` lays out and moves by itself, so the steps below are for a view without a fit.
    fitPages(state, state.fitKind);
    return;
  }
  emitLayout(state);
  update(state);
}

/**
 * Unlike `refitOrUpdate`, this goes back to the current page when no fit is set.
 */
export function refitOrGoToPage(state: PdfViewerState): void {
  if (state.fitKind) fitPages(state, state.fitKind);
  else goToPage(state, state.currentPage);
}
