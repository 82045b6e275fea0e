import { makeDrawing } from "@app/state/drawing/drawing";
import { expect, test, vi } from "vitest";
import { keptFileId } from "../drafts/draftKeys";
import { listKeptFiles } from "../drafts/keptFiles";
import { FileCopy } from "./fileCopy";

test("a save that comes while the file is still being copied leaves no copy of it behind", async () => {
  const copy = new FileCopy();
  const tell = vi.fn();
  const file = (bytes: Uint8Array) => ({ bytes, plain: bytes, from: bytes });
  const change = (bytes: Uint8Array) =>
    copy.keep(makeDrawing({ name: "plan.pdf", pageIds: ["1"], bytes, disk: file(bytes) }), tell);
  const [opened, saved] = [Uint8Array.of(1), Uint8Array.of(2, 2)];
  change(opened);
  await Promise.resolve();
  copy.drop();
  expect(copy.id).toBeNull();
  change(saved);
  await vi.waitFor(() => expect(tell).toHaveBeenCalledExactlyOnceWith(null));
  expect(copy.id).toBe(keptFileId(saved));
  await vi.waitFor(async () => expect((await listKeptFiles()).map(({ id }) => id)).toEqual([copy.id]));
  copy.drop();
  await vi.waitFor(async () => expect(await listKeptFiles()).toEqual([]));
});
