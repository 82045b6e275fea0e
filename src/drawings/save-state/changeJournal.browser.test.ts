/*
 * Notes new squares in a journal and counts the writes that the stubbed draft storage gets, first
 * in the same turn and then after a wait. Both cases end with one write; the number of markups
 * decides whether it starts before `note` returns.
 */
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { afterEach, expect, test, vi } from "vitest";
import { draftStorage } from "../drafts/draftStorage";
import { ChangeJournal } from "./changeJournal";

afterEach(() => void vi.restoreAllMocks());

test.each([
  ["hundreds of changed markups are on their way before they are painted", 600, 1],
  ["thousands let the person see the change first", 2000, 0],
])("%s", async (_, count, handedOver) => {
  const append = vi.spyOn(draftStorage(), "appendJournal").mockResolvedValue();
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds: newPageIds(1) });
  drawing.drafts = [{ key: "plan.pdf", pageIds: drawing.pageIds }];
  const box = { x1: 0, y1: 0, x2: 9, y2: 9 };
  const squares = Array.from({ length: count }, () => createAnnotation("square", { page: 0, box, rotation: 0 }));
  drawing.store.add(squares);
  new ChangeJournal(drawing, () => {}).note(drawing.store.all(), []);
  // Nothing is awaited since `note`, so 0 means that 2000, being above `AT_ONCE`, still wait for
  // the paint.
  expect(append).toHaveBeenCalledTimes(handedOver);
  // One place gets one call, however many records it carries: 2000 squares make 40 of 50 each.
  await expect.poll(() => append.mock.calls.length).toBe(1);
});
