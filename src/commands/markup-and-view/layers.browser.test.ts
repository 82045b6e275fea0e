import { TestScreen } from "@app/adapter/engine/testScreen";
import { installTimeline, redo, undo } from "@app/drawings/undo-timeline";
import { appStore } from "@app/state/app-store";
import { setCurrentAdapter } from "@app/state/engine-access";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, beforeEach, expect, test } from "vitest";
import { switchMarkupLayer } from "./layers";
import { selectPageMarkups } from "./markups";

let screen: TestScreen;
let off: () => void;
beforeEach(async () => {
  screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  off = installTimeline();
});
afterEach(async () => {
  off();
  await screen.end();
});

test("a hidden layer comes back with one undo, and nothing on it is selected meanwhile", async () => {
  await screen.open(testDrawing([""]));
  screen.choose("rectangle");
  screen.drag([20, 20], [40, 40], [60, 60]);
  screen.choose("select");
  const shown = () => appStore.get().layers.map(({ visible }) => visible);

  switchMarkupLayer(appStore.get().layers[0]!, { visible: false });
  selectPageMarkups();
  expect([shown(), appStore.get().selection]).toEqual([[false], []]);
  await undo();
  expect([shown(), appStore.get().markups.length]).toEqual([[true], 1]);
  await redo();
  expect(shown()).toEqual([false]);
  await undo();
  selectPageMarkups();
  expect(appStore.get().selection).toHaveLength(1);
});
