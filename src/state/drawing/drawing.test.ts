/*
 * Checks that unsaved changes, the copies of them in the tabs and the main store, and the drawing
 * in front stay in step. Every test starts with two new drawings in tabs and the first one in
 * front. The later tests follow what listeners are told when the front changes, and when something
 * tied to a drawing has to close.
 */
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { beforeEach, expect, test, vi } from "vitest";
import { appStore } from "../app-store/appStore";
import { viewerStore } from "../viewer-store/viewerStore";
import { isUnsaved, noteChange, noteSaved, tabOf } from "./changes";
import { type Drawing, makeDrawing, newPageIds } from "./drawing";
import { closeWithDrawing, drawingSeen, frontDrawing, onFrontChange, onOtherDrawing, setFrontDrawing } from "./front";
import { inTurn, Turn } from "./turns";

const plan = (name: string) => makeDrawing({ name, bytes: new Uint8Array(1), pageIds: newPageIds(2) });
/**
 * `setFrontDrawing` throws outside a running turn, so each change of the front gets a turn of its
 * own.
 */
const show = (drawing: Drawing | null) => inTurn((turn) => setFrontDrawing(drawing, turn));
const shownAsUnsaved = () =>
  viewerStore
    .get()
    .tabs.tabs.filter(({ dirty }) => dirty)
    .map(({ name }) => name);

let first: Drawing;
let second: Drawing;
beforeEach(async () => {
  first = plan("first.pdf");
  second = plan("second.pdf");
  // The tabs must hold these very drawings: a change finds its tab by the identity of the drawing,
  // not by its name.
  viewerStore.set({ tabs: { tabs: [tabOf(first), tabOf(second)], active: first.id } });
  await show(first);
});

test("what was drawn while a save ran stays unsaved", () => {
  noteChange(first);
  // Say the count is 1 here. The next change makes it 2, and saving the picture sets
  // `savedChanges` to 1, so the two still differ.
  const picture = first.changes;
  noteChange(first);
  noteSaved(first, picture);
  expect(isUnsaved(first)).toBe(true);
  noteSaved(first, first.changes);
  expect(isUnsaved(first)).toBe(false);
});

test("tabs and the main store show a copy of what the drawings tell", async () => {
  noteChange(second);
  expect(shownAsUnsaved()).toEqual(["second.pdf"]);
  expect(appStore.get().dirty).toBe(false); // it speaks of the drawing in front
  await show(second);
  expect(appStore.get().dirty).toBe(true);

  // Setting the name tells nobody. The tab gets it with `noteSaved`, which compares name and mark
  // with the tab's copy.
  second.name = "saved as.pdf";
  noteSaved(second, second.changes);
  expect(viewerStore.get().tabs.tabs[1]).toEqual(tabOf(second));
  expect(appStore.get().dirty).toBe(false);

  noteChange(first);
  // With nothing in front the main store has no changes to speak of, while the tab of the first
  // drawing keeps its mark.
  await show(null);
  expect(appStore.get().dirty).toBe(false);
  expect(shownAsUnsaved()).toEqual(["first.pdf"]);
});

test("the front changes only inside a turn, and tells what was there before", async () => {
  const told = vi.fn();
  const remove = onFrontChange(told);
  const over = new Turn();
  over.isOver = true;
  expect(() => setFrontDrawing(second, over)).toThrow("only inside a turn");
  await show(first);
  expect(told).not.toHaveBeenCalled();
  await show(second);
  expect(told).toHaveBeenCalledExactlyOnceWith({ drawing: second, before: first });
  expect(frontDrawing()).toBe(second);
  remove();
});

test("a drawing that is shown anew is no other one", async () => {
  const told = vi.fn();
  const remove = onOtherDrawing(told);
  // The first drawing is in front at the start. Passing through null doesn't count, so null and
  // first tell nothing, the first second tells once, its return tells nothing, and the last first
  // tells again.
  for (const drawing of [null, first, null, second, null, second, first]) await show(drawing);
  expect(told.mock.calls).toEqual([[second], [first]]);
  remove();
});

test("what belongs to a drawing closes with it, and not when that is shown anew", async () => {
  const setPhase = (phase: "ready" | "empty" | "error") => appStore.set({ doc: { ...appStore.get().doc, phase } });
  // Registers `close` for what is shown now, takes the steps in order and tells whether it ran
  // exactly once. A second call would give false as well.
  const closes = async (...steps: (() => unknown)[]) => {
    const close = vi.fn();
    const remove = closeWithDrawing(close);
    for (const step of steps) await step();
    remove();
    return close.mock.calls.length === 1;
  };
  const left = () => show(null);
  const [firstShown, secondShown] = [() => show(first), () => show(second)];
  await firstShown();
  setPhase("ready");
  expect(await closes(left, firstShown)).toBe(false);
  expect(await closes(left, secondShown, firstShown)).toBe(true);
  await left();
  expect(await closes(firstShown)).toBe(false); // it was opened during a page edit
  // An empty front alone closes nothing, since the same drawing may return. The phase "error"
  // settles that it won't.
  expect(await closes(left, () => setPhase("error"))).toBe(true);
  await firstShown();
  setPhase("ready");
  // Taken before the switch, so that `closeWithDrawing` can tell that the second drawing has come
  // since and call `late` at once.
  const seen = drawingSeen();
  await secondShown();
  const late = vi.fn();
  closeWithDrawing(late, seen); // it was asked for on the first one
  expect(late).toHaveBeenCalledOnce();
  setPhase("error");
  // Nothing is open: what is shown now belongs to the next drawing, whichever that is.
  expect(await closes(secondShown, () => setPhase("ready"))).toBe(false);
  setPhase("empty");
  // Registered while nothing is open, it belongs to the first drawing that gets ready, and closes
  // when the second one takes that one's place.
  expect(await closes(firstShown, () => setPhase("ready"), left, secondShown)).toBe(true);
});

test("a drawing remembers every markup that it ever held", () => {
  const [markup] = first.store.add([
    createAnnotation("square", { page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 }),
  ]);
  first.store.remove([markup.id]);
  expect([...first.heldIds]).toEqual([markup.id]);
  // Two drawings with two pages each: four different IDs mean that no page shares one, not even
  // across drawings.
  expect(new Set([...first.pageIds, ...second.pageIds]).size).toBe(4);
});
