/*
 * Scrolls the window frame by frame while a dragged pointer is held in a band along its edge. A
 * pointer move sets a direction of −1, 0 or 1 for each axis and queues a frame; the frame checks
 * that the drag still holds, scrolls, queues the next one and reports the step. The viewer state
 * refers to the current scroll, and a frame that belongs to another does nothing.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { scrollBy } from "../pdf-viewer/navigation";
import type { PdfViewerState } from "../pdf-viewer/pdfViewerState";
import { scheduleFrame } from "../pdf-viewer/scheduleFrame";
import type { EdgeScroll, EdgeScrollOptions, ScrollDirection } from "./runningEdgeScroll";
import { type PointerFacts, toViewerPointer } from "./viewerPointer";

/** A drag that the caller follows itself. */
export interface EdgeScrollDrag {
  move(clientX: number, clientY: number): void;
  end(): void;
  readonly scrolling: boolean;
  /** How far the window has scrolled since the drag began. */
  readonly scrolled: Point;
}

/** How far a pointer moves, in pixels, before it drags. */
const DRAG_DISTANCE = 10;

/** The widest share of the window that an edge takes up. */
const MAX_BAND_SHARE = 0.25;

export function startEdgeScroll(
  state: PdfViewerState,
  event: PointerFacts,
  pointerId: number,
  options: EdgeScrollOptions = {},
): EdgeScroll {
  const scroll: EdgeScroll = {
    pointerId,
    start: { x: event.clientX, y: event.clientY },
    held: factsOf(event),
    isDragging: false,
    isStopped: false,
    x: 0,
    y: 0,
    carry: { x: 0, y: 0 },
    isQueued: false,
    options,
  };
  state.edgeScroll = scroll;
  return scroll;
}

/** The pointer of the drag has moved. */
export function moveEdgeScroll(state: PdfViewerState, scroll: EdgeScroll, event: PointerFacts): void {
  if (scroll.isStopped) return;
  // Measured from the last held position, so this must come before `held` is replaced.
  const movement = { x: event.clientX - scroll.held.clientX, y: event.clientY - scroll.held.clientY };
  scroll.held = factsOf(event);
  const distance = Math.max(Math.abs(event.clientX - scroll.start.x), Math.abs(event.clientY - scroll.start.y));
  // The longer axis decides: 9 pixels across and 9 down are no drag yet, 10 on either axis are.
  // Once dragging, it stays so even if the pointer returns to its start.
  scroll.isDragging ||= distance >= DRAG_DISTANCE;
  if (!scroll.isDragging) return;
  steer(state, scroll, movement);
  queueStep(state, scroll);
}

/** Ends the drag's scrolling, though the drag itself may go on. */
export function stopEdgeScroll({ edgeScroll }: PdfViewerState): void {
  // The scroll stays in the state with its flag set, so later moves of the same drag cannot start
  // it again.
  if (edgeScroll) edgeScroll.isStopped = true;
}

export function isEdgeScrolling(scroll: EdgeScroll | null): boolean {
  // A direction alone is not enough: at the end of the scroll range it stays set, but no further
  // frame is queued.
  return scroll?.isQueued === true && !scroll.isStopped && (scroll.x !== 0 || scroll.y !== 0);
}

let lastOutsideDrag = 0;

export function edgeScrollDrag(
  state: PdfViewerState,
  clientX: number,
  clientY: number,
  options: EdgeScrollOptions,
): EdgeScrollDrag {
  if (!state.document || state.dragAutoScroll === false) {
    // Decided once, when the drag begins: this drag stays idle even if scrolling is switched on
    // later.
    return { move() {}, end() {}, scrolling: false, scrolled: { x: 0, y: 0 } };
  }
  const { element } = state;
  const { scrollLeft, scrollTop } = element;
  const eventAt = (x: number, y: number) => new MouseEvent("mousemove", { clientX: x, clientY: y, buttons: 1 });
  lastOutsideDrag--; // no pointer of the browser has a negative id
  const scroll = startEdgeScroll(state, eventAt(clientX, clientY), lastOutsideDrag, options);
  return {
    move(x, y) {
      const isCurrent = state.edgeScroll === scroll;
      if (isCurrent && Number.isFinite(x) && Number.isFinite(y)) moveEdgeScroll(state, scroll, eventAt(x, y));
    },
    end() {
      scroll.isStopped = true;
      // A newer drag may have taken this place by now, and its scroll must not be cleared.
      if (state.edgeScroll === scroll) state.edgeScroll = null;
    },
    get scrolling() {
      return isEdgeScrolling(scroll);
    },
    get scrolled() {
      return { x: element.scrollLeft - scrollLeft, y: element.scrollTop - scrollTop };
    },
  };
}

/** Scrolling begins when the pointer moves into an edge, and ends when it leaves it or moves back. */
function steer(state: PdfViewerState, scroll: EdgeScroll, movement: Point): void {
  const { viewport, zoom } = state;
  const point = state.clientToViewer(scroll.held.clientX, scroll.held.clientY);
  const band = zoom < 1 ? 50 : 100;
  scroll.x = directionOf(scroll.x, point.x - viewport.x1, rectWidth(viewport), band, movement.x);
  scroll.y = directionOf(scroll.y, point.y - viewport.y1, rectHeight(viewport), band, movement.y);
}

function directionOf(
  current: ScrollDirection,
  position: number,
  length: number,
  widestBand: number,
  movement: number,
): ScrollDirection {
  // A window 120 pixels long gets bands of 30 instead of 50, so half of it stays free between
  // them.
  const band = Math.min(widestBand, length * MAX_BAND_SHARE);
  const edge = position >= length - band ? 1 : position <= band ? -1 : 0;
  // Without movement the direction holds, which keeps frames scrolling under a still pointer. With
  // a length of 800 and a band of 50, moving from 790 to 780 is still in the far edge but heads
  // back, so the result is 0.
  const heading = movement === 0 ? current : Math.sign(movement);
  return heading === edge ? edge : 0;
}

function queueStep(state: PdfViewerState, scroll: EdgeScroll): void {
  if (scroll.isQueued || (scroll.x === 0 && scroll.y === 0)) return;
  scroll.isQueued = true;
  scheduleFrame(state, () => {
    // Cleared before the step, because the step queues the next frame through this same guard.
    scroll.isQueued = false;
    step(state, scroll);
  });
}

function step(state: PdfViewerState, scroll: EdgeScroll): void {
  if (state.edgeScroll !== scroll || scroll.isStopped || state.isDestroyed || !state.document) return;
  if (!isAllowed(state, scroll)) return;
  // Zero movement keeps the direction but tests the band again, as the viewport or zoom may have
  // changed since the last frame.
  steer(state, scroll, { x: 0, y: 0 });
  if (scroll.x === 0 && scroll.y === 0) return;

  const { element, zoom } = state;
  const speed = zoom < 1 ? 5 : zoom < 5 ? 7.5 : 10;
  const x = scroll.carry.x + scroll.x * speed;
  const y = scroll.carry.y + scroll.y * speed;
  // The fraction is carried into the next frame: at a speed of 7.5 the window moves 7 pixels, then
  // 8. Truncation goes toward zero, so both directions behave alike.
  scroll.carry = { x: x - Math.trunc(x), y: y - Math.trunc(y) };
  const { scrollLeft, scrollTop } = element;
  scrollBy(state, Math.trunc(x), Math.trunc(y));
  // Nothing moved, so the end of the range is reached and no frame follows.
  if (element.scrollLeft === scrollLeft && element.scrollTop === scrollTop) return;

  scroll.held = { ...scroll.held, timeStamp: performance.now() };
  queueStep(state, scroll);
  // The pages moved under a still pointer, so a move is reported. The next frame is already
  // queued, so a callback that asks whether the drag is scrolling gets true.
  if (scroll.options.onStep) scroll.options.onStep();
  else {
    const page = state.pointerPages.get(scroll.pointerId);
    state.events.emit("pointer", toViewerPointer(state, scroll.held, "move", page));
  }
}

function isAllowed({ dragAutoScroll }: PdfViewerState, { options }: EdgeScroll): boolean {
  // A viewer setting of false overrules the caller's `allowed`, but a function there is asked only
  // when the caller gave none.
  if (dragAutoScroll === false) return false;
  if (options.allowed) return options.allowed();
  return typeof dragAutoScroll === "function" ? dragAutoScroll() : true;
}

/** A browser's event may not be kept: its facts change or go once it is over. */
function factsOf(event: PointerFacts): PointerFacts {
  const { clientX, clientY, button, buttons, shiftKey, ctrlKey, altKey, metaKey, timeStamp } = event;
  const { pointerId, pointerType } = event;
  return { clientX, clientY, button, buttons, shiftKey, ctrlKey, altKey, metaKey, timeStamp, pointerId, pointerType };
}
