/*
 * Loads an XFDF file that holds one markup, a page scale and a viewport with its own scale into a
 * running test engine, then walks the undo timeline back and forth. The scales make a step of
 * their own on top of the markup's, so undoing takes them away first and redoing brings them back
 * last.
 */
import { TestScreen } from "@app/adapter/engine/testScreen";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, beforeEach, expect, test } from "vitest";
import { installTimeline } from "../undo-timeline/timeline";
import { redo, undo } from "../undo-timeline/undoing";
import { loadXfdfFile } from "./saveMarkups";

let screen: TestScreen;
let off: () => void;
beforeEach(async () => {
  screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  off = installTimeline();
  await screen.open(testDrawing(["", ""]));
});
afterEach(async () => {
  // The timeline is taken off while the engine still runs, in reverse order of the setup.
  off();
  await screen.end();
});

test("scales that came with somebody's markups go again", async () => {
  const scale = { pageValue: 1, pageUnit: "mm", worldValue: 500, worldUnit: "mm", label: "1:500", source: "preset" };
  const scales = `<quorvel-page-scales>${JSON.stringify([{ page: 2, ...scale }])}</quorvel-page-scales>`;
  const part = { id: "a", page: 0, name: "Detail", box: [0, 0, 50, 50], scale: "1 mm = 200 mm" };
  const parts = `<quorvel-viewports>${JSON.stringify([part])}</quorvel-viewports>`;
  const note = '<square page="0" rect="10,10,50,50" name="note"/>';
  const xfdf = `<xfdf xmlns="http://ns.adobe.com/xfdf/"><annots>${note}</annots>${scales}${parts}</xfdf>`;
  // Label of page 2's scale, number of viewports, number of markups: all three there gives
  // ["1:500", 1, 1].
  const now = () => [
    appStore.get().scales[2]?.label,
    screen.adapter.currentTakeoff()?.viewports.size,
    appStore.get().markups.length,
  ];

  await loadXfdfFile(new File([xfdf], "theirs.xfdf"));
  expect(now()).toEqual(["1:500", 1, 1]);
  // One undo removes both kinds of scale together and leaves the markup, hence [undefined, 0, 1].
  await undo();
  expect(now()).toEqual([undefined, 0, 1]);
  await undo();
  expect(now()).toEqual([undefined, 0, 0]);
  await redo();
  await redo();
  expect(now()).toEqual(["1:500", 1, 1]);
});
