import type { SetPage } from "@app/model/drawing-set/set-file/setFile";
import { type WheelState, wheelCrossing } from "@app/model/drawing-set/set-file/wheelCrossing";
import { activeEntry, currentSetPage, drawingSetState } from "./openSet";
import { goToSetPage } from "./visiting";

/** Scrolling on past an end of a drawing leads into the next one of the set. */

const LINE_PIXELS = 40;

let gathered: WheelState | null = null;

/** Gives the function that ends it. */
export function followWheel(): () => void {
  const options = { capture: true, passive: true } as const;
  document.addEventListener("wheel", onWheel, options);
  return () => document.removeEventListener("wheel", onWheel, options);
}

function onWheel(event: WheelEvent): void {
  const { ctrlKey, metaKey, deltaX, deltaY, target } = event;
  if (!drawingSetState().set || ctrlKey || metaKey || Math.abs(deltaX) > Math.abs(deltaY)) return;
  const viewport = target instanceof Element ? target.closest(".viewport") : null;
  if (!viewport || activeEntry() < 0) return;
  const scroller = [viewport, ...viewport.children].find(canScroll) ?? viewport;
  const { scrollTop, clientHeight, scrollHeight } = scroller;
  gathered = wheelCrossing(gathered, {
    deltaY: deltaY * pixelsPerStep(event, clientHeight),
    atTop: scrollTop <= 1,
    atBottom: scrollTop + clientHeight >= scrollHeight - 2,
  });
  if (gathered.cross === 0) return;
  const next = sheetAcross(gathered.cross);
  gathered = null;
  if (next && !next.missing) goToSetPage(next.setPage);
}

function canScroll({ scrollHeight, clientHeight }: Element): boolean {
  return scrollHeight > clientHeight + 1;
}

function pixelsPerStep({ deltaMode }: WheelEvent, height: number): number {
  if (deltaMode === WheelEvent.DOM_DELTA_LINE) return LINE_PIXELS;
  return deltaMode === WheelEvent.DOM_DELTA_PAGE ? height : 1;
}

/** The first sheet of the next drawing, or the last one of the drawing before; null inside a drawing. */
function sheetAcross(direction: 1 | -1): SetPage | null {
  const { rows } = drawingSetState();
  const current = rows[(currentSetPage() ?? 0) - 1];
  const next = current && rows[current.setPage - 1 + direction];
  return next && next.entry !== current.entry ? next : null;
}
