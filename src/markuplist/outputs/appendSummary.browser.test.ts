import { makeAdapter } from "@app/adapter/engine";
import { startEngine } from "@app/adapter/engine/startUp";
import { installTimeline, undo } from "@app/drawings/undo-timeline";
import { appStore } from "@app/state/app-store";
import { inTurn } from "@app/state/drawing";
import { setCurrentAdapter } from "@app/state/engine-access";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { expect, test, vi } from "vitest";
import { appendSummaryPages } from "./appendSummary";

test("the totals become pages at the end, markups stay, and undo takes the pages back", async () => {
  const adapter = makeAdapter();
  setCurrentAdapter(adapter);
  await startEngine(adapter);
  const endTimeline = installTimeline();
  const host = document.createElement("div");
  host.style.cssText = "width:800px;height:600px;position:relative";
  document.body.append(host);
  adapter.mount(host);
  const drawing = await inTurn((turn) => adapter.open(testDrawing(["", ""]), "plan.pdf", turn));
  await vi.waitFor(() => expect(drawing.ownMarkups).toBe("read"), 5000);
  const state = () => [appStore.get().doc.pages.length, drawing.store.all().map(({ page }) => page)];

  expect(await appendSummaryPages()).toBe(true);
  expect([state(), appStore.get().toast?.text]).toEqual([[2, []], "No measurements to add."]);

  adapter.addCountMarks49(2, [{ x: 10, y: 10 }], "doors");
  await vi.waitFor(() => expect(appStore.get().markups).toHaveLength(1));
  expect(await appendSummaryPages()).toBe(true);
  expect([state(), appStore.get().toast?.text]).toEqual([[3, [1]], "Summary added as 1 page at the end."]);
  await undo();
  expect(state()).toEqual([2, [1]]);

  await inTurn((turn) => adapter.close(turn));
  endTimeline();
  host.remove();
});
