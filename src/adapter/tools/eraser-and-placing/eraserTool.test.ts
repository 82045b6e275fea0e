import { appStore } from "@app/state/app-store/appStore";
import { dragAlong, toolSurroundings } from "@quorvel/tools/drawing/testTools";
import { squareAt, storeOf } from "@quorvel/tools/testMarkups";
import { expect, test } from "vitest";
import { makeEraserTool } from "./eraserTool";

test("whoever wipes only over what has to stay is told why", () => {
  const wall = squareAt("wall", 100, 100);
  const store = storeOf({ ...wall, flags: { ...wall.flags, locked: true } }, squareAt("door", 150, 100));
  const { context, events } = toolSurroundings(store);
  const eraser = makeEraserTool(() => false);
  eraser.activate(context, events);
  const wipe = (from: number, to: number) => {
    appStore.set({ toast: null });
    dragAlong(
      eraser,
      [from, (from + to) / 2, to].map((x) => ({ x, y: 105 })),
    );
    return [store.all().map(({ id }) => id), appStore.get().toast?.text];
  };
  expect(wipe(10, 50)).toEqual([["wall", "door"], undefined]);
  expect(wipe(100, 100)).toEqual([["wall", "door"], "Not erased: it is locked."]);
  expect(wipe(100, 150)).toEqual([["wall"], undefined]);
});
