/*
 * Follows one reading of object data through a change of drawing and a change of bytes. The
 * background inspection is mocked, so the test decides when each result arrives. An answer for a
 * drawing no longer in front must not replace the current one, and new data must drop the
 * selection.
 */
import { noteChange } from "@app/state/drawing/changes";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { InspectedObject, InspectionResult } from "@quorvel/text/tagging/inspector/inspectedObjects";
import { expect, test, vi } from "vitest";
import { objectDataReading, pickObjectAt, selectedObject } from "./objectData";

/**
 * Mock factories are lifted above the imports, so the function that they use has to be lifted too.
 */
const inspect = vi.hoisted(() => vi.fn<() => Promise<unknown>>());
vi.mock("@quorvel/text/tagging/background/tagInBackground", () => ({ tagInBackground: inspect }));

const wall = { id: 1, type: "Figure", page: 0, box: { x0: 0, y0: 0, x1: 50, y1: 50 } } as InspectedObject;
const door = { ...wall, id: 2, box: { x0: 10, y0: 10, x1: 20, y1: 20 } };
const found = (...objects: InspectedObject[]): InspectionResult => ({ objects, pieceInfo: [], truncated: false });
const items = () => objectDataReading.store.get().items;

test("objects are those of the drawing in front as it is now", async () => {
  setCurrentAdapter(fakeAdapter());
  const [first, second] = [1, 2].map((size) =>
    makeDrawing({ name: "a.pdf", bytes: new Uint8Array(size), pageIds: newPageIds(1) }),
  );
  let finish = (_: InspectionResult) => {};
  // Keeps the first inspection open until finish is called, long after the drawing has been
  // replaced.
  inspect.mockImplementationOnce(() => new Promise((resolve) => (finish = resolve)));
  await inTurn(async (turn) => setFrontDrawing(first!, turn));
  const slow = objectDataReading.prepare();
  expect(objectDataReading.isReady()).toBe(false);

  await inTurn(async (turn) => {
    setFrontDrawing(null, turn);
    setFrontDrawing(second!, turn);
  });
  inspect.mockResolvedValueOnce(found(wall, door));
  const stop = objectDataReading.follow();
  await objectDataReading.prepare(); // waits for what is being read already
  // The late answer for the first drawing is empty, so it would show in the items if it were
  // taken.
  finish(found());
  await slow;
  expect(items()).toEqual(found(wall, door));
  pickObjectAt(0, 15, 15);
  // The point lies in both boxes; the door, which is inside the wall, is the one picked.
  expect(selectedObject.get().object).toBe(door);

  inspect.mockResolvedValueOnce(found(wall));
  second!.bytes = new Uint8Array(3);
  noteChange(second!);
  await vi.waitFor(() => expect(items()).toEqual(found(wall)));
  expect(selectedObject.get().object).toBeNull();
  // One for the first drawing, one for the second, and one for its new bytes.
  expect(inspect).toHaveBeenCalledTimes(3);
  stop();
});
