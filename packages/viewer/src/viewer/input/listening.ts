import { clamp } from "@quorvel/core/geometry/numbers";
import type { PdfViewerState } from "../pdf-viewer/pdfViewerState";
import { catchUpWithResize } from "../pdf-viewer/resizing";
import { setZoom } from "../pdf-viewer/zooming";
import { moveEdgeScroll, startEdgeScroll, stopEdgeScroll } from "./edgeScroll";
import type { ViewerPointer } from "./pointerAndKey";
import { modifiersOf, toViewerPointer } from "./viewerPointer";

/** Zoom steps for each pixel, line and page that the wheel turns, as powers of e. */
const WHEEL_ZOOM = [0.002, 0.05, 1];
/** The most that one notch of the wheel zooms, and how much of each it turns: the browser may join several into one event. */
const MAX_NOTCH_FACTOR = 1.25;
const NOTCH = [110, 3, 1];
const MAX_NOTCHES = 5;

const PHASES = { pointerdown: "down", pointermove: "move", pointerup: "up", pointercancel: "cancel" } as const;

/** Turns the browser's events on the viewer's window into its own. The answer ends that. */
export function listenToInput(state: PdfViewerState): () => void {
  const { element, events } = state;
  const listening = new AbortController();
  function on<Name extends keyof HTMLElementEventMap>(
    name: Name,
    listener: (event: HTMLElementEventMap[Name]) => void,
    options?: AddEventListenerOptions,
  ): void {
    element.addEventListener(name, listener, { ...options, signal: listening.signal });
  }

  for (const [name, phase] of Object.entries(PHASES)) {
    on(name as keyof typeof PHASES, (event) => takePointer(state, event, phase));
  }
  on("lostpointercapture", ({ pointerId }) => endEdgeScroll(state, pointerId));
  on("dblclick", (event) => {
    if (state.document) events.emit("double-click", toViewerPointer(state, event, "up"));
  });
  on("contextmenu", (event) => {
    if (!state.document) return;
    if (events.listenerCount("context-menu") > 0) event.preventDefault();
    events.emit("context-menu", toViewerPointer(state, event, "down"));
  });
  // Words that were selected beside the pages would be dragged in place of what a tool does, and end that.
  for (const name of ["selectstart", "dragstart"] as const) {
    on(name, (event) => {
      if (!isEditable(event.target)) event.preventDefault();
    });
  }
  on("keydown", (event) => takeKey(state, event, "down"));
  on("keyup", (event) => takeKey(state, event, "up"));
  on("wheel", (event) => zoomByWheel(state, event), { passive: false });
  return () => listening.abort();
}

function takePointer(state: PdfViewerState, event: PointerEvent, phase: ViewerPointer["phase"]): void {
  if (!state.document) return;
  catchUpWithResize(state); // what was pressed may have brought a bar above the window
  const { pointerId } = event;
  if (phase === "down") {
    if (isOnScrollBar(state, event)) return;
    pinPointer(state, event);
  }
  const pointer = toViewerPointer(state, event, phase, state.pointerPages.get(pointerId));
  if (phase === "up" || phase === "cancel") {
    state.pointerPages.delete(pointerId);
    endEdgeScroll(state, pointerId);
  } else if (phase === "down") {
    const mayScroll = event.button === 0 && !isEditable(event.target) && state.dragAutoScroll !== false;
    if (mayScroll) startEdgeScroll(state, event, pointerId);
    else state.edgeScroll = null;
  } else if (state.edgeScroll?.pointerId === pointerId) {
    moveEdgeScroll(state, state.edgeScroll, event);
  }
  state.events.emit("pointer", pointer);
}

/** Whoever scrolls by the bar must not draw on the page beside it. */
function isOnScrollBar({ element }: PdfViewerState, event: PointerEvent): boolean {
  return event.target === element && (event.offsetX >= element.clientWidth || event.offsetY >= element.clientHeight);
}

/** Until it goes up, the pointer belongs to the page on which it went down. */
function pinPointer(state: PdfViewerState, event: PointerEvent): void {
  const { element, pointerPages } = state;
  const point = state.clientToViewer(event.clientX, event.clientY);
  pointerPages.set(event.pointerId, state.pageAtViewer(point)?.page ?? null);
  if (isEditable(event.target)) return; // the field keeps its clicks and the focus
  try {
    element.setPointerCapture(event.pointerId);
  } catch {
    // The pointer is gone already.
  }
  element.focus({ preventScroll: true });
}

function endEdgeScroll(state: PdfViewerState, pointerId: number): void {
  if (state.edgeScroll?.pointerId === pointerId) state.edgeScroll = null;
}

function takeKey(state: PdfViewerState, event: KeyboardEvent, phase: "down" | "up"): void {
  if (!state.document) return;
  const { key, code, repeat, target } = event;
  if (phase === "down" && key === "Escape") stopEdgeScroll(state);
  state.events.emit("key", { phase, key, code, repeat, inEditable: isEditable(target), ...modifiersOf(event) });
}

/** Zooms about the pointer. Without a command key the wheel scrolls. */
function zoomByWheel(state: PdfViewerState, event: WheelEvent): void {
  const { document, options, zoom } = state;
  if (!document || options.wheelZoom === false || !(event.ctrlKey || event.metaKey)) return;
  event.preventDefault();
  const { deltaY, deltaMode } = event;
  const notches = clamp(Math.round(Math.abs(deltaY) / NOTCH[deltaMode]), 1, MAX_NOTCHES);
  const most = MAX_NOTCH_FACTOR ** notches;
  const factor = clamp(Math.exp(-deltaY * WHEEL_ZOOM[deltaMode]), 1 / most, most);
  const anchor = state.clientToViewer(event.clientX, event.clientY);
  setZoom(state, zoom * factor, anchor);
}

/** Whether an event happened in a field that takes text or a choice. */
function isEditable(target: EventTarget | null): boolean {
  const element = target instanceof Text ? target.parentElement : target;
  return element instanceof HTMLElement && (element.isContentEditable || element.matches("input, textarea, select"));
}
