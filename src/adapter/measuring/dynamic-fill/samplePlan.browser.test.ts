import { appStore } from "@app/state/app-store/appStore";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { samplePlan, TestScreen } from "../../engine/testScreen";

let screen: TestScreen;
beforeEach(async () => {
  screen = await TestScreen.start();
  await screen.open(await samplePlan());
  screen.adapter.setPageScale(1, customScale(1, "mm", 50, "mm"));
});
afterEach(() => screen.end());

/** Where the plan's grid lines 1 and A cross on the page, and how many page units a metre has there. */
const [LEFT, BOTTOM, METRE] = [317.48, 688.82, 56.69];

test("rooms of the sample plan have the areas that stand on the sheet", async () => {
  screen.choose("dynamicFill");
  for (const [x, y, area] of [
    [16, 12.3, 36.6], // boards, chairs and a dimension
    [21.9, 10.25, 18], // machines
    [14, 1.25, 4.9], // glass walls
    [22.4, 8, 2.3], // tiles
    [18, 2.5, 18.1], // doors as heavy as the walls
    [14, 5.9, 38.6], // up to the walls: the sheet's own 29.5 leaves out the stairs
  ]) {
    const known = appStore.get().markups.length;
    screen.click(LEFT + x * METRE, BOTTOM + y * METRE);
    await vi.waitFor(() => expect(appStore.get().markups).toHaveLength(known + 1));
    const values = appStore.get().markups.map(({ measurement }) => measurement?.value ?? 0);
    expect(values).toContainEqual(expect.closeTo(area, 1));
  }
});

test("presses while a busy sheet is searched are heard in their turn, a double click as one", async () => {
  screen.choose("dynamicFill");
  const known = appStore.get().markups.length;
  const rooms = [
    [21.9, 10.25],
    [21.9, 10.25], // a double click
    [22.4, 8],
  ] as const;
  for (const [x, y] of rooms) screen.click(LEFT + x * METRE, BOTTOM + y * METRE);
  await vi.waitFor(() => expect(appStore.get().markups).toHaveLength(known + 2));
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(appStore.get().markups).toHaveLength(known + 2);
});
