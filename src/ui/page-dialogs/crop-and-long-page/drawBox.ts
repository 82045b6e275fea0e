/*
 * Follows a pointer drag over the sheets and turns it into a rectangle on one page. Window
 * listeners keep a single module-wide drag up to date, which the overlay reads through draggedBox
 * while it lasts. On release the two corners go from window pixels to page coordinates, and the
 * result lands in the panel store. There it refills the crop bar or opens the labels dialog, by
 * the purpose of the request.
 */
import { showToast } from "@app/state/app-store/toasts";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { DrawingEngine } from "@app/state/engine-access/markupAdapter";
import { type BoxRequest, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { askOnSheet } from "@app/state/sheetAsk";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { rectFromTwoPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** A smaller box was a click. In pixels. */
const LEAST_SIDE = 4;

/**
 * One press from down to up. The pointer id keeps a second finger from moving or ending it.
 */
interface Drag {
  readonly pointerId: number;
  readonly start: Point;
  end: Point;
  readonly edge: ReturnType<DrawingEngine["edgeScrollDrag"]>;
}

/** The box that is being drawn over the sheets. In the browser's window. */
let drag: Drag | null = null;

/** Null while none is drawn. It goes along when the sheets are scrolled under it. */
export function draggedBox(): Rect | null {
  return drag && rectFromTwoPoints(startOf(drag), drag.end);
}

function startOf({ start, edge }: Drag): Point {
  // The start belongs to the sheet, not the window: pressed at y 300 and scrolled by 120, it is
  // now at 180.
  const { x, y } = edge?.scrolled ?? { x: 0, y: 0 };
  return { x: start.x - x, y: start.y - y };
}

/** Takes the presses on the sheets for a box. The answer ends that. */
export function followBoxDrawing(sheets: HTMLElement): () => void {
  const take = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  const press = (event: PointerEvent) => {
    if (event.button !== 0 || !(event.target instanceof Node) || !sheets.contains(event.target)) return;
    take(event);
    const start = { x: event.clientX, y: event.clientY };
    drag = { pointerId: event.pointerId, start, end: start, edge: engineInFront().edgeScrollDrag(start.x, start.y) };
  };
  const move = (event: PointerEvent) => {
    // Without a drag the left side is undefined, so plain movement passes through untouched.
    if (drag?.pointerId !== event.pointerId) return;
    take(event);
    drag.end = { x: event.clientX, y: event.clientY };
    drag.edge?.move(event.clientX, event.clientY);
  };
  const release = (event: PointerEvent) => {
    if (drag?.pointerId !== event.pointerId) return;
    take(event);
    // Kept before end() clears the drag. startOf still reads the scrolled distance afterwards, so
    // the edge object must keep it past its end.
    const done = drag;
    end();
    // A cancelled pointer comes here too and leaves no box.
    if (event.type === "pointerup") finish(startOf(done), done.end);
  };
  const end = () => {
    drag?.edge?.end();
    drag = null;
  };
  const listeners = [
    ["pointerdown", press],
    ["pointermove", move],
    ["pointerup", release],
    ["pointercancel", release],
  ] as const;
  // Capturing on the window comes before the handlers of the sheets, which take() then keeps from
  // seeing the event. Removal needs the same flag.
  for (const [name, listener] of listeners) window.addEventListener(name, listener, true);
  sheets.classList.add("drawing-box");
  const endAsk = askOnSheet("box");
  return () => {
    endAsk();
    end();
    for (const [name, listener] of listeners) window.removeEventListener(name, listener, true);
    sheets.classList.remove("drawing-box");
  };
}

function finish(start: Point, end: Point): void {
  const drawn = rectFromTwoPoints(start, end);
  // One short side is enough to drop it: 3 by 200 pixels counts as a click.
  if (rectWidth(drawn) < LEAST_SIDE || rectHeight(drawn) < LEAST_SIDE) return;
  const from = engineInFront().clientToPdf(start.x, start.y);
  // The page under the start decides; the end is pulled back onto it.
  const last = from && nearestOnPage(from.page, end);
  const to = last && engineInFront().clientToPdf(last.x, last.y);
  if (!from || !to || from.page !== to.page) {
    showToast("Draw the box inside one page.", "error");
    return;
  }
  takeBox(from.page, rectFromTwoPoints(from, to));
}

/** Near the edge of the window the sheets scroll under the pointer, which then leaves the page that it was on. */
function nearestOnPage(page: PageNumber, { x, y }: Point): Point | null {
  const crop = engineInFront().pageBoxes(page)?.crop;
  const corners = crop && [
    engineInFront().pdfToClient(page - 1, crop.x1, crop.y1),
    engineInFront().pdfToClient(page - 1, crop.x2, crop.y2),
  ];
  if (!corners?.[0] || !corners[1]) return null;
  const sheet = rectFromTwoPoints(corners[0], corners[1]);
  // One pixel inside the edge, so that the lookup finds this page: on a sheet from 100 to 700 an
  // end at 730 becomes 699.
  return { x: clamp(x, sheet.x1 + 1, sheet.x2 - 1), y: clamp(y, sheet.y1 + 1, sheet.y2 - 1) };
}

function takeBox(page: PageNumber, rect: Rect): void {
  const { box } = pagePanelStore.get();
  // The request can have ended in the meantime, and then the box has no taker.
  if (!box) return;
  if (box.purpose === "labels") {
    pagePanelStore.set({ box: null, dialog: { kind: "labels", pages: box.pages, box: { page, rect } } });
  } else pagePanelStore.set({ box: { ...box, page, rect } satisfies BoxRequest });
}
