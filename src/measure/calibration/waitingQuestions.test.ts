/*
 * Drives keepMeasureQuestions through the real stores: questions are put on one drawing, another
 * comes to the front, and the first returns with other pages or another tool. `show` empties the
 * stores between two drawings, so whatever `now` finds after a return was put back by the code
 * under test.
 */
import { appStore } from "@app/state/app-store/appStore";
import { type Drawing, makeDrawing } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { expect, test } from "vitest";
import { keepMeasureQuestions } from "./waitingQuestions";

test("what was half made on a drawing waits with it, on its page", async () => {
  const stop = keepMeasureQuestions();
  const [plan, other] = ["plan.pdf", "other.pdf"].map((name) =>
    makeDrawing({ name, bytes: new Uint8Array(1), pageIds: ["first", "second"] }),
  );
  const show = (drawing: Drawing) =>
    inTurn((turn) => {
      // With nothing in front first, the questions of the drawing that leaves are stored before
      // the two resets below wipe them.
      setFrontDrawing(null, turn);
      appStore.set({ calibration: null });
      measureStore.reset();
      setFrontDrawing(drawing, turn);
    });
  const now = () => [
    appStore.get().calibration?.page,
    measureStore.get().knownLength,
    measureStore.get().pendingViewport,
  ];
  await show(plan);
  const knownLength = { text: "12.5", unit: "ft", bareUnit: "ft" } as const;
  const pendingViewport = { page: 1, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, name: "Boiler room" };
  appStore.set({ tool: "calibrate" });
  appStore.set({ calibration: { page: 2, lengthPdf: 100, start: { x: 0, y: 0 }, end: { x: 100, y: 0 } } });
  measureStore.set({ knownLength, pendingViewport });

  await show(other);
  expect(now()).toEqual([undefined, null, null]);
  // Page 2 is still "second", so the calibration stays on 2. Page 1 was "first", which is gone, so
  // the viewport is dropped; the typed length names no page and survives.
  plan.pageIds = ["new", "second"];
  await show(plan);
  expect(now()).toEqual([2, knownLength, null]);
  await show(other);
  appStore.set({ tool: "length" }); // beside the question nothing that is drawn with it could be finished
  await show(plan);
  expect(now()).toEqual([undefined, knownLength, null]);
  stop();
});
