/*
 * Turns presses and drags over the sheet into zooming while the marquee is on. setMarquee switches
 * the mode and its cursor; takeMarqueeEvent then keeps the press in `start`, publishes the box to
 * viewerStore on each move, and on release lets marqueeZoom choose between a zoom step and a
 * rectangle to fit.
 */
import { askOnSheet } from "@app/state/sheetAsk";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { rectFromTwoPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { marqueeZoom } from "@quorvel/viewer/navigation/zooming";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { engineHandles } from "../menu-actions/selectedText";

/** Where the drag began. */
let start: ViewerPointer | null = null;

let endAsk: (() => void) | null = null;

/** While it is on, presses and drags over the sheet zoom, whatever the tool is. */
export function setMarquee(on: boolean): void {
  // Switching either way drops a drag that has begun and ends the earlier ask, so no two overlap.
  start = null;
  endAsk?.();
  endAsk = on ? askOnSheet("box") : null;
  viewerStore.set({ marquee: on, marqueeBox: null });
  const handles = engineHandles();
  const restore = handles?.markup?.tools.active?.restoreCursor;
  if (on || !restore) handles?.viewer.setCursor(on ? "zoom-in" : "");
  else handles?.markup?.tools.active?.restoreCursor?.();
}

/** True when the event was the zoom's. */
export function takeMarqueeEvent(pointer: ViewerPointer): boolean {
  const handles = engineHandles();
  if (!handles || pointer.button === 2) return false;
  const { viewer, backend } = handles;
  const { phase, button } = pointer;
  // Read anew from each event, so the keys held at release decide the direction, not those at the
  // press.
  const zoomOut = pointer.ctrl || pointer.meta || pointer.alt;
  if (phase === "down" && button === 0) start = pointer;
  if (!start) {
    if (phase === "move") viewer.setCursor(zoomOut ? "zoom-out" : "zoom-in");
    return true;
  }
  if (phase === "up" || phase === "cancel") {
    // The press is kept aside and cleared first, so a cancelled drag also leaves nothing for the
    // next event.
    const begun = start;
    start = null;
    viewerStore.set({ marqueeBox: null });
    if (phase === "cancel") return true;
    const pageBox = begun.page === null ? undefined : backend.geometry(begun.page).cropBox;
    const zoomed = marqueeZoom(begun, pointer, { zoom: viewer.zoom, zoomOut, pageBox });
    if (zoomed.kind === "step") viewer.setZoom(zoomed.zoom, zoomed.anchor);
    if (zoomed.kind === "rect") viewer.scrollToRect(zoomed.page, zoomed.rect, { fit: true });
    return true;
  }
  // Subtracting where the window's corner lies in viewer coordinates gives window coordinates:
  // with origin.x 200, a box from x1 250 is shown at 50.
  const origin = viewer.clientToViewer(0, 0);
  const box = rectFromTwoPoints(start.viewer, pointer.viewer);
  viewerStore.set({
    marqueeBox: { x: box.x1 - origin.x, y: box.y1 - origin.y, width: rectWidth(box), height: rectHeight(box) },
  });
  return true;
}
