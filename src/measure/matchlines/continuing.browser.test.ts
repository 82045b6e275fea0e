/*
 * Checks in a real browser that carrying on a length presses once at the right place, and that
 * joining stays on only if it was on before. The adapter is a fake over an element that fills the
 * window, so the hit tests and animation frames are those of the browser.
 */
import { appStore } from "@app/state/app-store/appStore";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { expect, test, vi } from "vitest";
import { continueRun, continueRunOnSheet } from "./continuing";

const element = document.createElement("div");
Object.assign(element.style, { position: "fixed", inset: "0" });
/**
 * Page and screen coordinates are the same here, and every place counts as page 2, which lets the
 * page check before the click pass.
 */
const adapter = fakeAdapter({
  engineHandles: () => ({ viewer: { element } }) as never,
  pdfToClient: (_page, x, y) => ({ x, y }),
  clientToPdf: (x, y) => ({ page: 2, x, y }),
});
const show = (name: string) =>
  inTurn((turn) => adapter.showDrawing(makeDrawing({ name, bytes: new Uint8Array(1), pageIds: newPageIds(2) }), turn));
const frames = async (count: number) => {
  for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame);
};

test("a run goes on with one click, but never on another drawing", async () => {
  setCurrentAdapter(adapter);
  document.body.append(element);
  const presses = vi.fn();
  element.addEventListener("pointerdown", ({ clientX, clientY }) => presses(clientX, clientY));
  await show("site.pdf");
  appStore.set({ tool: "length", scales: { 2: {} } as never });
  continueRunOnSheet(2, { x: 50, y: 60 });
  // The first frame notes the place and the second finds it unchanged and clicks, so five frames
  // leave room to spare.
  await frames(5);
  expect(presses.mock.calls).toEqual([[50, 60]]);
  continueRunOnSheet(2, { x: 50, y: 60 });
  // The other drawing comes to the front before a frame has run. Tool and scale are then set as
  // before, so it is the change of drawing that has to stop the click.
  await show("other.pdf");
  appStore.set({ tool: "length", scales: { 2: {} } as never });
  await frames(5);
  expect(presses).toHaveBeenCalledOnce();
  element.remove();
});

test("only the next length goes on, unless the person joins them all", () => {
  setCurrentAdapter(adapter);
  const offer = { join: "j", fromPage: 1, toPage: 2, at: { x: 1, y: 1 }, next: { x: 2, y: 2 } };
  const joinsAfter = (joinRun: boolean) => {
    measureStore.set({ joinRun });
    continueRun(offer);
    expect(measureStore.get().joinRun).toBe(true);
    // Clearing the mark is what the subscription made by `continueRun` waits for.
    measureStore.set({ continueOffer: null, continueMark: null }); // as when the next one is there
    return measureStore.get().joinRun;
  };
  expect([joinsAfter(false), joinsAfter(true)]).toEqual([false, true]);
});
