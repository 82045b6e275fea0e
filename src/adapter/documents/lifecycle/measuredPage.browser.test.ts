import type { AppState } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { expect, test, vi } from "vitest";
import { samplePlan, TestScreen } from "../../engine/testScreen";

test("the scales that are told with the sheet are those that are read after it", async () => {
  const screen = await TestScreen.start();
  const told: AppState["comingScales"][] = [];
  const unfollow = appStore.subscribe(() => {
    const { doc, comingScales } = appStore.get();
    if (doc.phase === "ready" && comingScales) told.push(comingScales);
  });
  await screen.open(await samplePlan());
  await vi.waitFor(() => expect(appStore.get().areMarkupsAwaited).toBe(false));
  unfollow();
  const scale = appStore.get().scales[1];
  const viewports = measureStore.get().viewports.filter(({ page }) => page === 1);
  expect([scale?.label, viewports.length]).toEqual(["1:50", 2]);
  expect(told[0]).toEqual({ page: 1, scales: { 1: scale }, viewports });
});
