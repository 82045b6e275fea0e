/*
 * Exercises PageOverlays in a real browser canvas through a small subclass that paints one
 * rectangle. Frame and idle work lands in two arrays instead of being scheduled, so a test decides
 * when each round runs and can look at the canvas in between. Time is faked as well: a paint
 * advances the clock by a set amount, which decides whether a zoom stretches the old picture or
 * repaints it. The tests mount a page, change its view, run the queues and then compare pixels,
 * boxes and paint counts.
 */
import type { Matrix, PageView, Rect } from "@quorvel/core/geometry/geometry";
import { makePageGeometry, makePageView, viewSize } from "@quorvel/core/geometry/page";
import { transformRect } from "@quorvel/core/geometry/rect";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CanvasContext } from "../painting/canvas";
import { type OverlaySettings, PageOverlays, type PaintCull } from "./pageOverlays";

/**
 * Page space counts y upwards, so at zoom 1 on the 792 high page this covers y 642 to 692 of the
 * canvas. At two device pixels per unit it covers x 200 to 400 and y 1284 to 1384, hence the
 * probes at (210, 1300).
 */
const MARK: Rect = { x1: 100, y1: 100, x2: 200, y2: 150 };

let frames: (() => void)[];
let idles: (() => void)[];
const run = (work: (() => void)[]) => {
  // Emptying the list first leaves work that a task requests for the next call, as with real
  // frames. A paint in two halves therefore takes two calls.
  for (const task of work.splice(0)) task();
};

/** Paints one red rectangle on each page. */
class Marks extends PageOverlays {
  readonly id = "marks";
  readonly zIndex = 7;
  /**
   * Without this neither stretching on zoom nor turning is allowed.
   */
  override readonly holdsOnZoom = true;
  colour = "#ff0000";
  isEmpty = false;
  /** How long a paint takes. */
  ms = 20;
  readonly culls: (PaintCull | null)[] = [];

  constructor(settings: OverlaySettings = {}) {
    super({
      // The arrays are looked up at each call, so the fresh ones from beforeEach are used.
      requestFrame: (work) => frames.push(work),
      requestIdle: (work) => idles.push(work),
      devicePixelRatio: () => 1,
      ...settings,
    });
  }
  override hasContent() {
    return !this.isEmpty;
  }
  remapPages(oldToNew: ReadonlyMap<number, number>) {
    this.rekeyMounted(oldToNew);
  }
  protected override paintPage(context: CanvasContext, _page: number, _view: PageView, matrix: Matrix) {
    this.culls.push(this.paintCull);
    // The layer times its paints with performance.now, so this sets the measured duration: 20 ms
    // reaches the default hold threshold of 8, while 2 ms does not.
    vi.advanceTimersByTime(this.ms);
    const { x1, y1, x2, y2 } = transformRect(matrix, MARK);
    context.fillStyle = this.colour;
    context.fillRect(x1, y1, x2 - x1, y2 - y1);
  }
}

const geometry = makePageGeometry(0, { x1: 0, y1: 0, x2: 612, y2: 792 });
const viewAt = (zoom: number, viewerRotation = 0, offset = 0) =>
  makePageView(geometry, { zoom, viewerRotation, offsetX: offset, offsetY: offset });
const EVERYWHERE: Rect = { x1: -1e5, y1: -1e5, x2: 1e5, y2: 1e5 };

function mounted(marks: Marks, view: PageView, visible = EVERYWHERE): HTMLCanvasElement {
  const page = document.createElement("div");
  const { width, height } = viewSize(view);
  page.style.cssText = `position: absolute; left: 0; top: 0; width: ${width}px; height: ${height}px`;
  document.body.append(page);
  marks.mount(0, page, view, visible);
  return marks.canvasOf(0)!;
}

const sizeOf = ({ width, height }: HTMLCanvasElement) => [width, height];
const pixel = (canvas: HTMLCanvasElement, x: number, y: number) =>
  canvas.getContext("2d")!.getImageData(x, y, 1, 1).data.join();
const RED = "255,0,0,255";
const BLUE = "0,0,255,255";
const CLEAR = "0,0,0,0";

/** The box on screen, relative to the page, rounded. */
function screenBox(canvas: HTMLCanvasElement): number[] {
  const { left, top, width, height } = canvas.getBoundingClientRect();
  return [left, top, width, height].map(Math.round);
}

beforeEach(() => {
  frames = [];
  idles = [];
  // The clock must be faked together with the timeouts, because paint durations come from the one
  // and the end of a hold from the other.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
});
afterEach(() => {
  vi.useRealTimers();
  document.body.replaceChildren();
});

test("paints a page with the next frame, in device pixels", () => {
  const marks = new Marks({ devicePixelRatio: () => 2 });
  // The offset of 30 must not shift the picture inside its own canvas; if it did, the rectangle
  // would begin at x 260 and the first probe would miss it.
  const canvas = mounted(marks, viewAt(1, 0, 30));
  expect([sizeOf(canvas), canvas.style.width, canvas.style.zIndex]).toEqual([[1224, 1584], "612px", "7"]);
  expect(pixel(canvas, 210, 1300)).toBe(CLEAR);
  run(frames);
  expect([pixel(canvas, 210, 1300), pixel(canvas, 190, 1300)]).toEqual([RED, CLEAR]);

  marks.isEmpty = true;
  marks.invalidate(0);
  run(frames);
  expect(sizeOf(canvas)).toEqual([0, 0]);
  marks.unmount(0);
  expect([canvas.isConnected, marks.mountedPages]).toEqual([false, []]);
});

test("covers only what may be seen of a very large page, and follows the window", () => {
  const marks = new Marks();
  // At zoom 16 the page measures 9792 by 12672 pixels, far above the default limit of 4.3 million,
  // so the canvas is cut to the window.
  const view = viewAt(16);
  const visible = (y: number): Rect => ({ x1: -400, y1: y, x2: 1200.5, y2: y + 1600 });
  const canvas = mounted(marks, view, visible(0));
  expect(marks.areaOf(0)).toEqual({ x1: 0, y1: 0, x2: 1201, y2: 1600 });
  run(frames);
  // The window now ends at 1800 and the canvas at 1600, yet no paint is requested; one pixel
  // further it is.
  marks.update(0, view, visible(200));
  expect(frames).toEqual([]);
  marks.update(0, view, visible(201));
  expect(sizeOf(canvas)).toEqual([1201, 1600]); // the old picture stays until the new one is painted
  run(frames);
  expect(marks.areaOf(0)).toEqual({ x1: 0, y1: 201, x2: 1201, y2: 1801 });
  marks.update(0, view, { x1: -5000, y1: 0, x2: -4000, y2: 100 });
  expect(frames).toEqual([]);
});

test("stretches a slowly painted picture until its page is drawn, then paints the part on screen first", () => {
  const marks = new Marks();
  const canvas = mounted(marks, viewAt(1));
  run(frames);
  const near: Rect = { x1: 0, y1: 0, x2: 800, y2: 800 };
  marks.update(0, viewAt(2), near);
  expect([marks.heldPages, sizeOf(canvas), screenBox(canvas)]).toEqual([[0], [612, 792], [0, 0, 1224, 1584]]);
  marks.colour = "#0000ff";
  // The hold is still fresh because its frame has not run, so its end is put off to an idle
  // moment.
  marks.bitmapShown(0); // in the frame of the zoom itself: that can wait
  run(frames);
  expect([marks.heldPages, marks.paints]).toEqual([[0], 1]);
  run(idles);
  expect(marks.heldPages).toEqual([]);

  run(frames);
  expect([sizeOf(canvas), pixel(canvas, 210, 1300)]).toEqual([[1224, 1584], CLEAR]);
  run(frames);
  expect(pixel(canvas, 210, 1300)).toBe(BLUE);
  // This is the given window of 0 to 800 less 200 on each side. The probe at y 1300 lies outside
  // it and stays clear until the second half.
  const rect = { x1: 200, y1: 200, x2: 600, y2: 600 };
  expect(marks.culls).toEqual([null, { rect, isOutside: false }, { rect, isOutside: true }]);
});

test("paints all of a page whose content changes between the halves of a paint", () => {
  const marks = new Marks();
  const canvas = mounted(marks, viewAt(1));
  run(frames);
  marks.update(0, viewAt(2), { x1: 0, y1: 1000, x2: 800, y2: 1584 });
  // No bitmap is reported here, so the default hold timeout of 1000 ms ends the stretching and
  // queues the paint.
  vi.advanceTimersByTime(1000);
  run(frames);
  expect(pixel(canvas, 210, 1300)).toBe(RED);
  marks.colour = "#0000ff";
  // This drops the record of the finished half, so the whole canvas is painted. Otherwise only the
  // outside would follow and the probe would stay red.
  marks.invalidate();
  run(frames);
  expect(pixel(canvas, 210, 1300)).toBe(BLUE);
});

test("paints a fast picture at every zoom", () => {
  const marks = new Marks();
  marks.ms = 2;
  const canvas = mounted(marks, viewAt(1));
  run(frames);
  marks.update(0, viewAt(1.5), EVERYWHERE);
  // Both updates fall before one frame and share its paint, so the count ends at 2 rather than 3.
  marks.update(0, viewAt(2), EVERYWHERE);
  expect([marks.heldPages, screenBox(canvas)]).toEqual([[], [0, 0, 1224, 1584]]);
  run(frames);
  expect([sizeOf(canvas), marks.paints, pixel(canvas, 210, 1300)]).toEqual([[1224, 1584], 2, RED]);
});

test.each([90, 180, 270])("turns a picture by %s degrees and paints it in an idle moment", (rotation) => {
  const marks = new Marks();
  const canvas = mounted(marks, viewAt(1));
  run(frames);
  expect(marks.turnHold(0, viewAt(1, rotation), EVERYWHERE)).toBe(true);
  const turned = rotation === 180 ? [0, 0, 612, 792] : [0, 0, 792, 612];
  expect(screenBox(canvas)).toEqual(turned);
  marks.update(0, viewAt(0.5, rotation), EVERYWHERE); // the page is fitted to the window again
  expect(screenBox(canvas)).toEqual(turned.map((length) => length / 2));
  // This frame only moves the turned page to the idle queue; the paint count stays at 1.
  run(frames);
  expect([marks.turnedPages, marks.deferredPages, marks.paints]).toEqual([[0], [0], 1]);
  run(idles);
  expect([marks.turnedPages, canvas.style.transform, marks.paints]).toEqual([[], "", 2]);
  expect(screenBox(canvas)).toEqual(turned.map((length) => length / 2));
});

test("keeps pictures of pages that only change their place", () => {
  const marks = new Marks();
  const canvas = mounted(marks, viewAt(1));
  run(frames);
  marks.remapPages(new Map([[0, 3]]));
  // The offset changes but the remap marked the canvas as moved, so its picture is kept without a
  // paint.
  marks.update(3, viewAt(1, 0, 500), EVERYWHERE);
  const far = document.createElement("div");
  // Mounted out of the window before the frame that follows a remap, this page is deferred instead
  // of queued.
  marks.mount(4, far, viewAt(1, 0, 5000), { x1: 0, y1: 0, x2: 1000, y2: 1000 });
  run(frames);
  expect([marks.canvasOf(3), marks.paints, marks.deferredPages]).toEqual([canvas, 1, [4]]);
  run(idles);
  expect(marks.recentPaints).toEqual([0, 4]);
  // Page 4 has no entry in the map, so its canvas is unmounted.
  marks.remapPages(new Map([[3, 0]]));
  expect(marks.mountedPages).toEqual([0]);
});

test("paints the other pages after one that failed", () => {
  const marks = new Marks();
  const canvas = mounted(marks, viewAt(1));
  marks.mount(1, document.createElement("div"), viewAt(1), EVERYWHERE);
  const paint = vi.spyOn(marks as unknown as { paintPage(): void }, "paintPage");
  paint.mockImplementationOnce(() => {
    throw new Error("broken");
  });
  // The failed page has already left the queue and is not retried; page 1 is still in it, so
  // another frame is requested before the error gets out.
  expect(() => run(frames)).toThrow("broken");
  run(frames);
  expect(pixel(marks.canvasOf(1)!, 110, 660)).toBe(RED);
  expect(pixel(canvas, 110, 660)).toBe(CLEAR);
});
