import { viewCornerFor } from "@app/adapter/measuring/matchlines/markers";
import { appStore } from "@app/state/app-store/appStore";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine, engineFor, engineInFront } from "@app/state/engine-access/adapterAccess";
import { type ContinueOffer, measureStore } from "@app/state/panel-stores/measureStore";
import type { Point } from "@quorvel/core/geometry/geometry";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** Goes on with a measured length on the sheet behind a matchline. */

const MAX_FRAMES = 60;
/** How far inside the view the point has to lie, in pixels. */
const LEAST_MARGIN = 12;

/** The length ends here: what is measured on other sheets isn't a part of it. */
export function dropContinueOffer(): void {
  measureStore.set({ continueOffer: null });
  engineInFront().endRun();
}

export function continueRun({ toPage, next }: ContinueOffer): void {
  const { joinRun } = measureStore.get();
  measureStore.set({ joinRun: true, continueOffer: null, continueMark: { page: toPage, p: next } });
  if (!joinRun) stopJoiningAfterNext();
  callEngine("Continue the run", (adapter) => {
    const sheet = adapter.readerSpace(toPage);
    const { x, y } = sheet ? viewCornerFor(sheet, next) : next;
    adapter.goToPoint(toPage, x, y);
  });
  continueRunOnSheet(toPage, next);
}

/** The person has said of one length that it goes on, not of all that are measured from now on. */
function stopJoiningAfterNext(): void {
  const stop = measureStore.subscribe(() => {
    if (measureStore.get().continueMark) return;
    stop();
    measureStore.set({ joinRun: false });
  });
}

/** Starts the next part with a click of the measuring tool, once the view has come to rest at the point. */
export function continueRunOnSheet(page: PageNumber, point: Point): void {
  const drawing = frontDrawing();
  let frames = 0;
  let last = "";
  const look = () => {
    const { tool, scales } = appStore.get();
    const isMeasuring = tool === "length" || tool === "polylength";
    if (frontDrawing() !== drawing || !isMeasuring || !scales[page] || frames++ === MAX_FRAMES) return;
    const at = engineFor(drawing).pdfToClient(page - 1, point.x, point.y);
    const place = at && isInView(at) ? `${Math.round(at.x)},${Math.round(at.y)}` : "";
    if (at && place && place === last) clickAt(page, at);
    else {
      last = place;
      requestAnimationFrame(look);
    }
  };
  requestAnimationFrame(look);
}

function viewElement(): HTMLElement | null {
  return engineInFront().engineHandles()?.viewer.element ?? null;
}

function isInView({ x, y }: Point): boolean {
  const view = viewElement()?.getBoundingClientRect();
  if (!view) return false;
  const { left, top, right, bottom } = view;
  return Math.min(x - left, y - top, right - x, bottom - y) > LEAST_MARGIN;
}

/** The tools capture the pointer that presses, so it has to be the person's own. */
let mouseId = 1;

/** Takes note of the mouse. Gives the function that ends it. */
export function followMouse(): () => void {
  const note = ({ isTrusted, pointerType, pointerId }: PointerEvent) => {
    if (isTrusted && pointerType === "mouse") mouseId = pointerId;
  };
  document.addEventListener("pointermove", note, { capture: true, passive: true });
  return () => document.removeEventListener("pointermove", note, true);
}

function clickAt(page: PageNumber, { x, y }: Point): void {
  const target = document.elementFromPoint(x, y);
  if (engineInFront().clientToPdf(x, y)?.page !== page || !target || !viewElement()?.contains(target)) return;
  const common = { clientX: x, clientY: y, pointerId: mouseId, pointerType: "mouse", isPrimary: true };
  const fire = (name: string, buttons: number, button = 0) =>
    target.dispatchEvent(
      new PointerEvent(name, { ...common, button, buttons, bubbles: true, cancelable: true, composed: true }),
    );
  fire("pointermove", 0, -1);
  fire("pointerdown", 1);
  fire("pointerup", 0);
}
