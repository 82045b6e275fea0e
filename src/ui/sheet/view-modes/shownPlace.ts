/*
 * Brings the selected markups into view and, the other way round, tells which page and which part
 * of it the window shows. Both go through the viewer that the engine's handles give. The report
 * works in the window's scroll coordinates first and turns them into page coordinates only at the
 * end.
 */
import { showToast } from "@app/state/app-store/toasts";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { PageView, Point, Rect } from "@quorvel/core/geometry/geometry";
import { clamp, roundTo } from "@quorvel/core/geometry/numbers";
import { viewSize, viewToPage } from "@quorvel/core/geometry/page";
import { rectFromTwoPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { selectionZoomRect } from "@quorvel/viewer/navigation/zooming";
import { engineHandles } from "../menu-actions/selectedText";

export function zoomToSelection(): void {
  callEngine("Zoom", (adapter) => {
    const handles = adapter.engineHandles();
    const place = selectionZoomRect(handles?.markup?.selection.annotations ?? []);
    if (place) handles?.viewer.scrollToRect(place.page, place.rect, { fit: true });
    else showToast("Select a markup to zoom to it.");
  });
}

/** This much of the window is left out at each edge. */
const MARGIN = 0.02;

/** The page in the middle of the window, and the part of it that is in view. */
export function visiblePageArea(): { readonly page: PageNumber; readonly area: Rect } | null {
  const viewer = engineHandles()?.viewer;
  if (!viewer) return null;
  const { scrollLeft, scrollTop, clientWidth, clientHeight } = viewer.element;
  const windowPoint = (share: number): Point => ({
    x: scrollLeft + share * clientWidth,
    y: scrollTop + share * clientHeight,
  });
  // The viewer counts pages from 0, so the checks compare with undefined: the first page must not
  // pass for none. The result counts from 1.
  const page = viewer.pageAtViewer(windowPoint(0.5))?.page;
  const view = page === undefined ? null : viewer.pageView(page);
  if (page === undefined || !view) return null;
  // With scrollLeft 0 and a window 1000 wide, the shares give 20 and 980. A page from 100 to 900
  // then narrows this to 100 and 900, so the empty space beside it is not counted.
  const corners = [MARGIN, 1 - MARGIN].map((share) => viewToPage(view, insidePage(view, windowPoint(share))));
  const { x1, y1, x2, y2 } = rectFromTwoPoints(corners[0]!, corners[1]!);
  const area = { x1: roundTo(x1, 3), y1: roundTo(y1, 3), x2: roundTo(x2, 3), y2: roundTo(y2, 3) };
  // When both corners are clamped to the same edge, nothing is left to report.
  return rectWidth(area) > 1 && rectHeight(area) > 1 ? { page: page + 1, area } : null;
}

function insidePage(view: PageView, { x, y }: Point): Point {
  const { width, height } = viewSize(view);
  const { offsetX, offsetY } = view;
  return { x: clamp(x, offsetX, offsetX + width), y: clamp(y, offsetY, offsetY + height) };
}
