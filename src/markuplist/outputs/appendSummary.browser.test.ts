/*
 * Runs the summary on a drawing of two pages, first with nothing measured, then with one count
 * mark, and at last undoes it, comparing pages and markups after each step.
 */
import { openForCommands } from "@app/commands/pages/testCommands";
import { undo } from "@app/drawings/undo-timeline/undoing";
import { appStore } from "@app/state/app-store/appStore";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { expect, test, vi } from "vitest";
import { appendSummaryPages } from "./appendSummary";

test("the totals become pages at the end, markups stay, and undo takes the pages back", async () => {
  const { adapter, drawing, end } = await openForCommands(testDrawing(["", ""]));
  // Markup pages count from 0 here: [3, [1]] means three pages and one mark on the second.
  const state = () => [appStore.get().doc.pages.length, drawing.store.all().map(({ page }) => page)];

  expect(await appendSummaryPages()).toBe(true);
  expect([state(), appStore.get().toast?.text]).toEqual([[2, []], "No measurements to add."]);

  adapter.addCountMarks49(2, [{ x: 10, y: 10 }], "doors");
  // The list in app state may follow the store with a delay.
  await vi.waitFor(() => expect(appStore.get().markups).toHaveLength(1));
  expect(await appendSummaryPages()).toBe(true);
  expect([state(), appStore.get().toast?.text]).toEqual([[3, [1]], "Summary added as 1 page at the end."]);
  await undo();
  expect(state()).toEqual([2, [1]]);

  await end();
});
