import { addPoints, midpoint, type Point, pointDistance, subtractPoints } from "@quorvel/core/geometry";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer";

type ZoomedViewer = Pick<PdfViewer, "element" | "zoom" | "setZoom" | "clientToViewer">;

interface Pinch {
  readonly distance: number;
  readonly zoom: number;
  /** Where the middle between the fingers was last, but for the fraction of a pixel that is still to be scrolled. */
  middle: Point;
}

/** Smaller changes are the trembling of fingers. */
const LEAST_CHANGE = 0.002;

/** Lets two fingers zoom and move the pages. The answer ends that. */
export function attachPinchZoom(viewer: ZoomedViewer): () => void {
  const { element } = viewer;
  /** In the browser's window, by pointer id. */
  const touches = new Map<number, Point>();
  let pinch: Pinch | null = null;

  const start = () => {
    const [a, b] = touches.values();
    pinch = touches.size === 2 ? { distance: pointDistance(a, b), zoom: viewer.zoom, middle: midpoint(a, b) } : null;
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
    const zoom = distance > 0 && pinch.distance > 0 ? (pinch.zoom * distance) / pinch.distance : pinch.zoom;
    if (Math.abs(zoom - viewer.zoom) > LEAST_CHANGE * viewer.zoom) {
      viewer.setZoom(zoom, viewer.clientToViewer(pinch.middle.x, pinch.middle.y));
    }
    const { x, y } = subtractPoints(middle, pinch.middle);
    const moved = { x: Math.trunc(x), y: Math.trunc(y) }; // a browser drops what isn't a whole pixel
    element.scrollBy(-moved.x, -moved.y);
    pinch.middle = addPoints(pinch.middle, moved);
    event.preventDefault();
  };
  const onEnd = ({ pointerId }: PointerEvent) => {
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
