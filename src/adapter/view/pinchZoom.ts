/*
 * Follows touch pointers on the viewer's element and turns two of them into zooming and scrolling.
 * Each finger that lands or lifts measures the pinch anew, and moves are then compared with that
 * start, not with the move before, so rounding doesn't add up. A move first sets the zoom and then
 * scrolls the held point back between the fingers.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { pageToView, viewToPage } from "@quorvel/core/geometry/page";
import { midpoint, pointDistance, subtractPoints } from "@quorvel/core/geometry/point";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import type { PointOnPage } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewerState";

type ZoomedViewer = Pick<
  PdfViewer,
  "element" | "zoom" | "setZoom" | "scrollBy" | "clientToViewer" | "pageAtViewer" | "pageView" | "currentPage"
>;

interface Pinch {
  readonly distance: number;
  readonly zoom: number;
  /** What the fingers hold: it stays between them wherever the pages can follow. */
  readonly held: PointOnPage | null;
}

/** Smaller changes are the trembling of fingers. */
const LEAST_CHANGE = 0.002;

/** Lets two fingers zoom and move the pages. The answer ends that. */
export function attachPinchZoom(viewer: ZoomedViewer): () => void {
  const { element } = viewer;
  /** In the browser's window, by pointer id. */
  const touches = new Map<number, Point>();
  // Null unless exactly two fingers are down: a third one ends the pinch, and lifting it starts a
  // new one from the zoom reached.
  let pinch: Pinch | null = null;

  const start = () => {
    const [a, b] = touches.values();
    pinch =
      touches.size === 2
        ? { distance: pointDistance(a, b), zoom: viewer.zoom, held: pointAt(viewer, midpoint(a, b)) }
        : null;
  };
  const onDown = ({ pointerId, pointerType, clientX, clientY }: PointerEvent) => {
    if (pointerType !== "touch") return;
    touches.set(pointerId, { x: clientX, y: clientY });
    start();
  };
  const onMove = (event: PointerEvent) => {
    if (!touches.has(event.pointerId)) return;
    touches.set(event.pointerId, { x: event.clientX, y: event.clientY });
    if (!pinch) return;
    const [a, b] = touches.values();
    const middle = midpoint(a, b);
    const distance = pointDistance(a, b);
    // Fingers on the same spot have no distance to divide by, so the zoom of the start stays.
    const zoom = distance > 0 && pinch.distance > 0 ? (pinch.zoom * distance) / pinch.distance : pinch.zoom;
    if (Math.abs(zoom - viewer.zoom) > LEAST_CHANGE * viewer.zoom) {
      viewer.setZoom(zoom, viewer.clientToViewer(middle.x, middle.y));
    }
    // Read after setZoom, since the held point has to be placed at the new zoom. If it is now at x
    // 120 and the middle at 100, the pages scroll by 20.
    const view = pinch.held && viewer.pageView(pinch.held.page);
    if (pinch.held && view) {
      const { x, y } = subtractPoints(pageToView(view, pinch.held.pdf), viewer.clientToViewer(middle.x, middle.y));
      viewer.scrollBy(x, y);
    }
    // Reached only during a pinch, so one finger keeps what the browser does with it.
    event.preventDefault();
  };
  const onEnd = ({ pointerId }: PointerEvent) => {
    // Pointers that were never noted, such as a mouse, don't restart the pinch.
    if (touches.delete(pointerId)) start();
  };

  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  element.addEventListener("pointerdown", onDown, options);
  element.addEventListener("pointermove", onMove, options);
  element.addEventListener("pointerup", onEnd, options);
  element.addEventListener("pointercancel", onEnd, options);
  return () => listening.abort();
}

/** Beside the pages the current one is held by where it would be if it were larger. */
function pointAt(viewer: ZoomedViewer, { x, y }: Point): PointOnPage | null {
  const point = viewer.clientToViewer(x, y);
  const view = viewer.pageView(viewer.currentPage);
  return viewer.pageAtViewer(point) ?? (view && { page: viewer.currentPage, pdf: viewToPage(view, point) });
}
