/*
 * Checks how a page's measurement labels are laid out, kept and laid out again, against a partial
 * host over a real annotation store. Three lines are placed within the call, while 1500 exceed the
 * limit of 1000 and are placed in pieces, so those tests wait for the host's invalidation before
 * they look. Store changes do not invalidate anything here: a test has to call `layout` again to
 * see them.
 */
import { measureOverlayItems } from "@quorvel/annotations/measuring/takeoff/measureOverlay";
import { ViewportSet } from "@quorvel/annotations/model/quantities/viewports";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { expect, test, vi } from "vitest";
import { lengthAt, scaleOf } from "../testMeasuring";
import { holdsMeasurements, PageLabels } from "./measureLabels";
import type { TakeoffHost } from "./takeoffHost";

/** So many measured lines on one page; `invalidated` waits until that is to be painted anew. */
function labelsOf(count: number, isInFront = () => true) {
  const store = new AnnotationStore();
  const lines = Array.from({ length: count }, (_, index) => {
    const y = 20 * index;
    return lengthAt(`line ${index}`, scaleOf(100), { start: { x: 0, y }, end: { x: 200, y } });
  });
  store.add(lines, { origin: "import" });
  const listeners: (() => void)[] = [];
  const invalidated = () => new Promise<void>((resolve) => listeners.push(resolve));
  const invalidate = () => {
    // Emptying the list first means each waiter is resolved by one invalidation; a later one needs
    // a new call to `invalidated`.
    for (const listener of listeners.splice(0)) listener();
  };
  const host: Partial<TakeoffHost> = {
    ...{
      store,
      text: null,
      invalidate,
      overlayChanged: invalidate,
      isInFront,
      geometry: () => null,
      shownRotation: () => 0,
    },
    ...{ selectedIds: () => [], handleBoxes: () => [] },
    drawable: (page) => store.onPage(page),
    hasMeasurements: (page) => holdsMeasurements(store.onPage(page)),
  };
  return { store, invalidated, labels: new PageLabels(host as TakeoffHost, new ViewportSet()) };
}

/**
 * A timeout runs after pending microtasks, and one of those ends the time in which a layout is
 * handed back without comparing its sources.
 */
const nextPaint = () => new Promise((resolve) => setTimeout(resolve));

test("labels are worked out again only when something on the page has changed", async () => {
  const { store, labels } = labelsOf(3);
  const before = labels.layout(0, 1);
  expect(before.labels).toHaveLength(3);
  await nextPaint();
  expect(labels.layout(0, 1)).toBe(before);
  // Halves the line from 200 to 100 points: 100 / 72 × 25.4 mm is 35.2778 mm on paper, and
  // 3,527.78 mm at 1:100.
  store.update("line 1", { end: { x: 100, y: 20 } });
  await nextPaint();
  expect(labels.layout(0, 1).labels.find(({ id }) => id === "line 1")?.text).toBe("3,527.78 mm");
  store.remove("line 1");
  await nextPaint();
  expect(labels.layout(0, 1).labels).toHaveLength(2);
});

test("those of thousands get their places while the page answers, and keep the last ones until then", async () => {
  const { store, invalidated, labels } = labelsOf(1500);
  expect(labels.layout(0, 1).labels).toEqual([]);
  await invalidated();
  const first = labels.layout(0, 1);
  expect(first.labels).toHaveLength(1500);
  // At a new zoom all 1500 must be placed again, so the very same list stands in meanwhile.
  expect(labels.layout(0, 2).labels).toBe(first.labels);
  store.remove("line 7");
  await invalidated();
  const { labels: placed } = labels.layout(0, 2);
  expect(placed.map(({ id }) => id)).toEqual(store.ids);
  const [{ fontSize }] = measureOverlayItems([store.all()[0]], { unitsPerPixel: 2, fontPixels: 13 }).labels;
  expect(placed[0].fontSize).toBe(fontSize);
  await nextPaint();
  store.update("line 3", { end: { x: 100, y: 60 } });
  // One changed line among many at a known zoom is not put off, so the new text is there without
  // waiting.
  expect(labels.layout(0, 2).labels.find(({ id }) => id === "line 3")?.text).toBe("3,527.78 mm");
});

test("after labels could not be placed, the next change places them", async () => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  const fail = () => {
    throw new Error("torn");
  };
  // The first call throws inside the placing in pieces, which rejects it; later calls answer true.
  const isInFront = vi.fn(() => true).mockImplementationOnce(fail);
  const { store, invalidated, labels } = labelsOf(1500, isInFront);
  labels.layout(0, 1);
  await invalidated();
  expect(logged).toHaveBeenCalledOnce();
  const calls = isInFront.mock.calls.length;
  // With unchanged sources the failed layout is given back and no new try starts, so the call
  // count stays put.
  expect([labels.layout(0, 1).labels, isInFront.mock.calls.length]).toEqual([[], calls]);
  store.remove("line 7");
  labels.layout(0, 1);
  await invalidated();
  expect(labels.layout(0, 1).labels).toHaveLength(1499);
  logged.mockRestore();
});
