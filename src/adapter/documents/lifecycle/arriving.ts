import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import type { Turn } from "@app/state/drawing/turns";
import type { OpenOptions } from "@app/state/engine-access/operations/lifecycle";
import { MOST_BEHIND_MS } from "@app/state/newDrawing";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { Size } from "@quorvel/core/geometry/geometry";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import type { Adapter } from "../../engine/adapter";
import { SHEET_MARGIN } from "./firstSheet";
import type { ShownFile } from "./shownFile";

/**
 * Leaves the drawing in front for a file that is open by now, once its sheet is drawn. When it was given up meanwhile, the
 * drawing stays.
 */
export async function leaveFor(
  adapter: Adapter,
  next: ShownFile,
  turn: Turn,
  { signal, ...place }: Pick<OpenOptions, "page" | "view" | "signal">,
): Promise<void> {
  if (!adapter.state.doc) return;
  await beforeLeaving(drawFirst(adapter, next, place)).catch(() => {}); // the viewer draws it again
  if (!signal?.aborted) await adapter.leaveDrawing(turn, signal);
}

/** Waits for what is done behind the drawing in front, as long as that can stay there. */
export function beforeLeaving(work: Promise<unknown>): Promise<unknown> {
  let stop = () => {};
  const isLeft = new Promise<void>((resolve) => {
    const timer = setTimeout(resolve, MOST_BEHIND_MS);
    const unfollow = onFrontChange(() => resolve());
    stop = () => {
      clearTimeout(timer);
      unfollow();
    };
  });
  return Promise.race([work, isLeft]).finally(stop);
}

/** Draws the sheet that a drawing begins with, so that it is there when the window shows the drawing. */
export async function drawFirst(
  { state: { viewer } }: Adapter,
  { backend }: ShownFile,
  { page, view }: Pick<OpenOptions, "page" | "view">,
): Promise<void> {
  const isFitted = !view || (view.fit === "page" && !view.point);
  if (!viewer || (page ?? 1) !== 1 || !isFitted) return;
  await backend.drawFirstPage(roomBesideTabs(viewer), SHEET_MARGIN).picture;
}

/** The tabs are shown from the second drawing on, above the sheets. */
function roomBesideTabs({ element }: PdfViewer): Size {
  const { clientWidth: width, clientHeight: height } = element;
  const { tabs } = viewerStore.get().tabs;
  const isSecond = tabs.length === 1 && tabs[0]!.drawing === frontDrawing();
  return { width, height: isSecond ? height - tabsHeight(element) : height };
}

function tabsHeight(element: HTMLElement): number {
  const style = getComputedStyle(element);
  return Number.parseFloat(style.getPropertyValue("--tabs-bar")) * (Number(style.getPropertyValue("--ui-zoom")) || 1);
}
