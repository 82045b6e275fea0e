/*
 * Sends synthetic pointer, wheel and keyboard events to a viewer in a real browser and checks what
 * it tells its listeners and how it zooms or scrolls. Most drags are plain pointer events, while
 * the last test follows one through the object that the viewer hands out. The scrolling tests give
 * the viewer their own frame queue, so each frame passes when the test says so and distances can
 * be counted exactly.
 */
import { expect, test } from "vitest";
import type { PdfViewer } from "../pdf-viewer/pdfViewer";
import { recorded, testViewers } from "../testViewer";

const { viewerOn } = testViewers();

/** Frames that the test lets pass itself. */
const frames: (() => void)[] = [];
const nextFrame = () => {
  // The queue is emptied before the work runs, so a step that queues another frame leaves it for
  // the next call.
  for (const work of frames.splice(0)) work();
};
const scheduleFrame = (work: () => void) => frames.push(work);

function point(viewer: PdfViewer, type: string, clientX: number, clientY: number, init: PointerEventInit = {}): void {
  const event = new PointerEvent(type, { clientX, clientY, bubbles: true, pointerId: 7, buttons: 1, ...init });
  viewer.element.dispatchEvent(event);
}

test("a drag belongs to the page on which it began, and tells the page that it is over", async () => {
  const viewer = await viewerOn(3, { zoom: 0.3, margin: 10 });
  const pointers = recorded(viewer, "pointer");
  const { bounds } = viewer.layout!.page(1)!;
  point(viewer, "pointerdown", bounds.x1 + 30, bounds.y1 + 30, { pointerType: "pen", shiftKey: true });
  point(viewer, "pointermove", bounds.x1 + 30, bounds.y2 + 40, { button: -1 });
  point(viewer, "pointerup", bounds.x1 + 30, bounds.y2 + 40);
  point(viewer, "pointermove", bounds.x1 + 30, bounds.y2 + 40, { buttons: 0, button: 3 });
  expect(pointers[0]).toMatchObject({ phase: "down", page: 1, pointerKind: "pen", shift: true, button: 0, buttons: 1 });
  // 30 pixels at zoom 0.3 are 100 units of the page. PDF measures y from the bottom, so on a page
  // 842 high the point lies at 842 − 100 = 742.
  expect(pointers[0].pdf).toEqual({ x: expect.closeTo(100), y: expect.closeTo(842 - 100) });
  expect(pointers[1]).toMatchObject({ phase: "move", page: 1, pointerKind: "mouse", over: { page: 2 } });
  // The pointer is below the bottom of page 1, where y is 0, yet its place is still told in that
  // page's coordinates.
  expect(pointers[1].pdf!.y).toBeLessThan(0);
  // With no button held there is no drag, so the move belongs to the page under the pointer.
  expect(pointers[3]).toMatchObject({ page: 2, button: 0 });
  expect(pointers[3].over).toBeUndefined();
});

test("a click ends where it began, also when its press made the window lower", async () => {
  const viewer = await viewerOn(3, { zoom: 0.5 });
  await viewer.whenFirstPainted;
  viewer.scrollBy(0, 100);
  const pointers = recorded(viewer, "pointer");
  point(viewer, "pointerdown", 500, 300);
  const host = viewer.element.parentElement!;
  host.style.boxSizing = "border-box";
  // The padding pushes the window down by 32 pixels between press and release, while the pointer
  // stays at 300. The release must still give the same point of the page.
  host.style.paddingTop = "32px";
  point(viewer, "pointerup", 500, 300);
  expect(viewer.element.getBoundingClientRect().top).toBe(32);
  expect(pointers.map(({ pdf }) => pdf?.y)).toEqual([expect.any(Number), expect.closeTo(pointers[0].pdf!.y)]);
});

// A delta of 100 zooms by exp(−100 / 500), and a line counts 0.05 in the exponent, so three lines
// give exp(−0.15). Bigger deltas go by notches of 1.25 in or 0.8 out: −130 makes one, and 99999 is
// held at five.
test.each([
  [{ deltaY: 100 }, Math.exp(-0.2)],
  [{ deltaY: 3, deltaMode: 1 }, Math.exp(-0.15)],
  [{ deltaY: -360 }, 1.25 ** 3], // three notches at once
  [{ deltaY: -130 }, 1.25],
  [{ deltaY: 99999 }, 0.8 ** 5],
  [{ deltaY: 100, ctrlKey: false }, 1],
])("the wheel %o zooms by %f", async (init, factor) => {
  const viewer = await viewerOn(1, { zoom: 2 });
  const event = new WheelEvent("wheel", { clientX: 300, clientY: 300, ctrlKey: true, cancelable: true, ...init });
  viewer.element.dispatchEvent(event);
  expect(viewer.zoom).toBeCloseTo(2 * factor);
  // Without Ctrl the zoom stays as it is, and the event is left to the browser.
  expect(event.defaultPrevented).toBe(factor !== 1);
});

test("keys tell where they were pressed, and nothing is told without a drawing", async () => {
  const viewer = await viewerOn(1);
  const keys = recorded(viewer, "key");
  const field = document.createElement("input");
  viewer.element.append(field);
  // The event bubbles from the field to the viewer's element, so the key is told, marked as typed
  // in a field.
  field.dispatchEvent(new KeyboardEvent("keydown", { key: "a", code: "KeyA", ctrlKey: true, bubbles: true }));
  viewer.element.dispatchEvent(new KeyboardEvent("keyup", { key: "a" }));
  expect(keys).toMatchObject([
    { phase: "down", key: "a", code: "KeyA", ctrl: true, inEditable: true },
    { phase: "up", inEditable: false },
  ]);
  await viewer.close();
  viewer.element.dispatchEvent(new KeyboardEvent("keydown", { key: "b" }));
  expect(keys).toHaveLength(2);
});

test("the browser selects and drags nothing of the pages, but words in fields", async () => {
  const viewer = await viewerOn(1);
  const field = document.createElement("input");
  viewer.element.append(field);
  // `dispatchEvent` answers false when a listener prevented the event, so false means that the
  // viewer stopped it.
  const isLeftToBrowser = (target: HTMLElement, type: string) =>
    target.dispatchEvent(new Event(type, { bubbles: true, cancelable: true }));
  const types = ["selectstart", "dragstart"];
  expect(types.map((type) => isLeftToBrowser(viewer.element, type))).toEqual([false, false]);
  expect(types.map((type) => isLeftToBrowser(field, type))).toEqual([true, true]);
});

test("a drag into the window's edge scrolls it, faster the closer the page, until the pointer leaves the edge", async () => {
  const viewer = await viewerOn(30, { zoom: 0.5, scheduleFrame });
  const { element } = viewer;
  const bottom = element.clientHeight;
  const pointers = recorded(viewer, "pointer");
  point(viewer, "pointerdown", 500, bottom - 30);
  point(viewer, "pointermove", 500, bottom - 22);
  expect(viewer.autoScrolling).toBe(false); // not moved far enough to be a drag
  point(viewer, "pointermove", 500, bottom - 10);
  expect(viewer.autoScrolling).toBe(true);
  nextFrame();
  nextFrame();
  // Below zoom 1 a frame scrolls 5 pixels, so two frames make 10.
  expect(element.scrollTop).toBe(10);
  expect(pointers).toHaveLength(5); // two of them from the scrolling
  // Still within the band of 50 pixels, but the pointer moved back toward the middle, and that
  // alone ends the scrolling.
  point(viewer, "pointermove", 500, bottom - 20);
  expect(viewer.autoScrolling).toBe(false);

  viewer.setZoom(6);
  point(viewer, "pointermove", 500, bottom - 5);
  const start = element.scrollTop;
  // The frame queued before the pointer moved back is still waiting, so the new move adds no
  // second one. A single step runs, of 10 pixels at this zoom.
  nextFrame();
  expect(element.scrollTop).toBe(start + 10);
  element.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }));
  nextFrame();
  expect([element.scrollTop, viewer.autoScrolling]).toEqual([start + 10, false]);
});

test("a drag that somebody else follows scrolls the window too, as far as it may", async () => {
  const viewer = await viewerOn(30, { zoom: 0.5, scheduleFrame });
  let steps = 0;
  let isAllowed = true;
  const drag = viewer.edgeScrollDrag(500, 600, { onStep: () => steps++, allowed: () => isAllowed });
  // A position that is not a number is ignored, so the next move is measured from 600 and passes
  // the drag distance.
  drag.move(500, Number.NaN);
  drag.move(500, viewer.element.clientHeight - 10);
  nextFrame();
  expect([drag.scrolling, drag.scrolled, steps]).toEqual([true, { x: 0, y: 5 }, 1]);
  isAllowed = false;
  // Permission is asked in every frame. This one is refused, so it neither scrolls nor calls
  // `onStep`, and it queues no other.
  nextFrame();
  expect([drag.scrolling, drag.scrolled, steps]).toEqual([false, { x: 0, y: 5 }, 1]);
  drag.end();
  viewer.setDragAutoScroll(false);
  const idle = viewer.edgeScrollDrag(500, 600);
  idle.move(500, 790);
  expect(idle.scrolling).toBe(false);
});
