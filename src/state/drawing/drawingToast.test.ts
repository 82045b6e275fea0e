import { expect, test } from "vitest";
import { appStore } from "../app-store/appStore";
import { noteSaved } from "./changes";
import { makeDrawing } from "./drawing";
import { showToastOf, showToastUntilSaved } from "./drawingToast";
import { setFrontDrawing } from "./front";
import { inTurn } from "./turns";

test("what is told of a drawing ends when that is left, or saved where it asks for that, and is never told over another", async () => {
  const [plan, detail] = ["plan.pdf", "detail.pdf"].map((name) =>
    makeDrawing({ name, bytes: new Uint8Array(), pageIds: [] }),
  );
  const show = (drawing: typeof plan) => inTurn(async (turn) => setFrontDrawing(drawing, turn));
  const told = () => appStore.get().toast?.text;
  appStore.set({ doc: { phase: "ready", name: "plan.pdf", error: null, pages: [] } });
  await show(plan);

  showToastOf(plan, "Undone");
  noteSaved(plan, 0);
  expect(told()).toBe("Undone");
  showToastUntilSaved(plan, "Save to keep them.");
  noteSaved(detail, 0);
  expect(told()).toBe("Save to keep them.");
  noteSaved(plan, 0);
  expect(told()).toBeUndefined();

  showToastOf(plan, "Save to keep them.");
  await show(detail);
  expect(told()).toBeUndefined();
  showToastOf(plan, "Save to keep them.");
  expect(told()).toBeUndefined();
});
