/*
 * Drives `FileCopy` through `keep`, `drop` and `found` and compares its id with the files that are
 * really kept. Both methods return before their queued step has run, so results are awaited with
 * `vi.waitFor`. The queue, the kept files and `viewerStore` are shared, so each test drops its
 * copies and waits for an empty list, or the next one would count leftovers.
 */
import { tabOf } from "@app/state/drawing/changes";
import { type Drawing, makeDrawing } from "@app/state/drawing/drawing";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { expect, test, vi } from "vitest";
import { copyIdFor, listKeptFiles } from "../drafts/keptFiles";
import { FileCopy } from "./fileCopy";

function planOf(bytes: Uint8Array, draftKey = "a"): Drawing {
  const [pageIds, disk] = [["1"], { bytes, plain: bytes, from: bytes }];
  return makeDrawing({ name: "plan.pdf", pageIds, bytes, disk, drafts: [{ key: draftKey, pageIds }] });
}

test("a save that comes while the file is still being copied leaves no copy of it behind", async () => {
  const [opened, saved] = [planOf(Uint8Array.of(1)), Uint8Array.of(2, 2)];
  const copy = new FileCopy(opened);
  const tell = vi.fn();
  copy.keep(tell);
  await Promise.resolve();
  // `drop` clears the id at once, but its deletion waits in the queue behind the copying and reads
  // the id only then. The first `keep` no longer finds its copy current, so `tell` hears only of
  // the second.
  copy.drop();
  expect(copy.id).toBeNull();
  opened.disk = planOf(saved).disk;
  copy.keep(tell);
  await vi.waitFor(() => expect(tell).toHaveBeenCalledExactlyOnceWith(null));
  expect(copy.id).toBe(copyIdFor(saved, "a"));
  await vi.waitFor(async () => expect((await listKeptFiles()).map(({ id }) => id)).toEqual([copy.id]));
  copy.drop();
  await vi.waitFor(async () => expect(await listKeptFiles()).toEqual([]));
});

test("of two drawings with equal files one that is saved leaves the other its copy", async () => {
  const drawings = [planOf(Uint8Array.of(3)), planOf(Uint8Array.of(3), "b")];
  // `drop` looks through the open tabs for another drawing with the same id before it deletes.
  viewerStore.set({ tabs: { tabs: drawings.map(tabOf), active: null } });
  const copies = drawings.map((drawing) => new FileCopy(drawing));
  for (const copy of copies) copy.keep(() => {});
  await vi.waitFor(() => expect(copies[1].id).not.toBeNull());
  copies[0].drop();
  drawings[0].disk = planOf(Uint8Array.of(4, 4)).disk;
  copies[0].keep(() => {});
  // The deletion was queued before this copy, so it is over once the id is there.
  await vi.waitFor(() => expect(copies[0].id).not.toBeNull());
  expect(await listKeptFiles()).toHaveLength(2);
  viewerStore.set({ tabs: { tabs: [], active: null } });
  for (const copy of copies) copy.drop();
  await vi.waitFor(async () => expect(await listKeptFiles()).toEqual([]));
});

test("a drawing is told when its copy makes room for another", async () => {
  const drawings = ["a", "b", "c", "d"].map((key, index) => planOf(Uint8Array.of(6, index), key));
  viewerStore.set({ tabs: { tabs: drawings.map(tabOf), active: null } });
  const copies = drawings.map((drawing) => new FileCopy(drawing));
  const told: string[] = [];
  for (const [index, copy] of copies.entries()) {
    // A copy that succeeds tells null, which is left out here.
    copy.keep((note) => note && told.push(`${index}: ${note}`));
    await vi.waitFor(() => expect(copy.id).not.toBeNull());
  }
  await vi.waitFor(() => expect(told).toEqual([expect.stringMatching(/^0: .*pick the same file again/)]));
  expect([copies[0].id, (await listKeptFiles()).length]).toEqual([null, 3]);
  viewerStore.set({ tabs: { tabs: [], active: null } });
  for (const copy of copies) copy.drop();
  await vi.waitFor(async () => expect(await listKeptFiles()).toEqual([]));
});

test("a copy that drafts tell of, but that made room for others, is made again", async () => {
  const [file, tell] = [Uint8Array.of(5), vi.fn()];
  const copy = new FileCopy(planOf(file));
  // The first round finds no such file and makes it, telling null; the second finds it there and
  // tells nothing.
  for (let opened = 1; opened <= 2; opened++) {
    copy.found(copyIdFor(file, "a"));
    copy.keep(tell);
    await vi.waitFor(async () => expect(await listKeptFiles()).toHaveLength(1));
  }
  expect(copy.id).toBe(copyIdFor(file, "a"));
  copy.drop();
  await vi.waitFor(async () => expect(await listKeptFiles()).toEqual([]));
  expect(tell).toHaveBeenCalledExactlyOnceWith(null);
});
