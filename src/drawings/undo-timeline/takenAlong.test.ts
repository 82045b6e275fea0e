/*
 * Checks that undo and redo of markups taken along touch just what the change itself did, and
 * leave remote edits made in between. takeMarkupsAlong works on the store in front, so the adapter
 * and the front drawing are set before it is called. The front is emptied again at the end.
 */
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { expect, test } from "vitest";
import { takeMarkupsAlong } from "./takenAlong";

test("undo leaves alone what others have done to the markups since", async () => {
  setCurrentAdapter(fakeAdapter());
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds: newPageIds(1) });
  await inTurn((turn) => setFrontDrawing(drawing, turn));
  const { store } = drawing;
  const box = { x1: 0, y1: 0, x2: 9, y2: 9 };
  const square = (id: string) => createAnnotation("square", { id, page: 0, box, rotation: 0, opacity: 1 });
  store.add(["changed", "answered", "deleted"].map(square));
  // Four changes are held: three opacities from 1 to 0.5, and "new" with null before it, so that
  // undo removes it.
  const changed = takeMarkupsAlong("rescale", () => {
    for (const { id } of store.all()) store.update(id, { opacity: 0.5 });
    store.add([square("new")]);
  });
  store.update("answered", { subject: "By Bob" }, { origin: "remote" });
  store.remove(["deleted"], { origin: "remote" });
  const told = () => store.all().map(({ id, opacity, subject }) => [id, opacity, subject].filter(Boolean).join(" "));
  changed.undo();
  expect(told()).toEqual(["changed 1", "answered 1 By Bob"]);
  changed.redo();
  // Redo turns round what the undo gave back, not the first list, so "deleted" stays away.
  expect(told()).toEqual(["changed 0.5", "answered 0.5 By Bob", "new 1"]);
  changed.undo();
  expect(told()).toEqual(["changed 1", "answered 1 By Bob"]);
  await inTurn((turn) => setFrontDrawing(null, turn));
});
