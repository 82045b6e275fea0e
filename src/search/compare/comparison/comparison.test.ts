/*
 * Checks how a comparison copes with sheets that throw, and when two issues tell by themselves
 * which is older.
 */
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { expect, test, vi } from "vitest";
import type { ComparedSide } from "./comparedSide";
import { Comparison } from "./comparison";
import { type Issue, isOrderKnown } from "./issues";

test("a sheet that fails is named, and the others are compared", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const broken = new Set([1]);
  const geometry = (page: number) => {
    if (broken.has(page)) throw new Error("damaged");
    return { cropBox: { x1: 0, y1: 0, x2: 100, y2: 100 } };
  };
  const side = { name: "plan.pdf", backend: { geometry } } as unknown as ComparedSide;
  // No pair has an original, so each sheet takes the path for sheets that only one drawing has.
  // That path asks a side for nothing but geometry, so the stub needs no text or rendering.
  const pairs = [0, 1, 2].map((page) => ({ old: null, new: page }));
  const comparison = new Comparison({ sides: { old: side, new: side }, pairs, names: null, markedOnly: false });
  // The build publishes by patching this state; without it the patches would be dropped.
  viewerStore.set({ compare: { busy: true } as never });
  await comparison.build();
  const { compare } = viewerStore.get();
  expect(compare).toMatchObject({ busy: false, error: null, failedSheets: [2] });
  expect(compare?.changes.map(({ sheet }) => sheet)).toEqual([1, 3]);
  // Now all three sheets throw, and only then does the message become the error of the whole
  // comparison.
  for (const page of [0, 2]) broken.add(page);
  await comparison.build();
  expect(viewerStore.get().compare).toMatchObject({ busy: false, error: "damaged", changes: [] });
});

test("people are asked for the order of two issues that don't tell it", () => {
  const issue = (date: number | null): Issue => ({ name: "plan.pdf", date, pageCount: 1, sheets: null });
  const isKnown = (chosen: number | null, open: number | null, isOlder = false) =>
    isOrderKnown({ content: new Uint8Array(), drawing: null, chosen: issue(chosen), open: issue(open), isOlder });
  // Equal dates settle nothing; the third case is known through isOlder alone.
  expect([isKnown(1, 2), isKnown(2, 1), isKnown(1, 1, true)]).toEqual([true, true, true]);
  expect([isKnown(null, 2), isKnown(1, null), isKnown(1, 1)]).toEqual([false, false, false]);
});
