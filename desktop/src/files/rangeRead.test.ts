/*
 * Tests reading files by ranges, partly on a real file of ten bytes and partly through a fake
 * `openFile` that counts calls or fails on demand. The reader keeps a file open between reads,
 * under its path and a state. Most cases therefore depend on the order of reads, on timers, or on
 * what happens to the file while it is held.
 */
import { mkdtemp, rename, rm, truncate, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { MAX_RANGE_BYTES, type RangeFile, RangeReader, shareDelay, shouldOpenRanged } from "./rangeRead";

const MIB = 2 ** 20;
let folder: string;
let plan: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "range-read-"));
  plan = join(folder, "plan.pdf");
  await writeFile(plan, "0123456789");
});
afterEach(async () => {
  vi.useRealTimers();
  await rm(folder, { recursive: true });
});

test.each([
  [128 * MIB - 1, {}, false],
  [128 * MIB, {}, true],
  [8192 * MIB, {}, true],
  [8192 * MIB + 1, {}, false],
  [200 * MIB, { enabled: false }, false],
  [10, { minBytes: 10 }, true],
])("%i bytes are opened by ranges with %j: %s", (size, options, isRanged) => {
  expect(shouldOpenRanged(size, options)).toBe(isRanged);
});

test("gives what the file has of a range, and nothing for a bad one", async () => {
  const reader = new RangeReader();
  const read = async (start: unknown, length: unknown, path = plan) => {
    const bytes = await reader.read(path, start, length);
    return bytes && new TextDecoder().decode(bytes);
  };
  // A read that starts at the end gives an empty array, not null, and returns before the counting.
  // The stats thus have two reads with 3 + 2 bytes.
  expect(await Promise.all([read(2, 3), read(8, MAX_RANGE_BYTES), read(10, 1)])).toEqual(["234", "89", ""]);
  expect(reader.stats).toEqual({ reads: 2, bytes: 5, biggest: 3 });
  const bad = [
    [-1, 1],
    [1.5, 1],
    ["1", 1],
    [0, 0],
    [0, MAX_RANGE_BYTES + 1],
  ] as const;
  expect(await Promise.all(bad.map(([start, length]) => read(start, length)))).toEqual(bad.map(() => null));
  expect(await read(0, 1, folder)).toBeNull();
  // The reader still holds the file with its old size of 10, so it asks for six bytes, gets two
  // and cuts the result to them.
  await truncate(plan, 4);
  expect(await read(2, 6)).toBe("23");
  await reader.closeAll();
});

test("holds one file open for as long as reads keep coming, or a tab shows it", async () => {
  vi.useFakeTimers();
  const close = vi.fn(async () => {});
  const openFile = vi.fn(async (): Promise<RangeFile> => ({ size: 9, read: async (buffer) => buffer.length, close }));
  let shown = "";
  const reader = new RangeReader({ openFile, isShown: (path, state) => shown === `${path} ${state}` });
  // The first call enters the file as held before it waits for anything, so the second one shares
  // its opening.
  await Promise.all([reader.read("a", 0, 1), reader.read("a", 1, 1)]);
  vi.advanceTimersByTime(9000);
  await reader.read("a", 2, 1);
  // 18 seconds have passed in all, but the read in between restarted the idle time of 10 seconds.
  vi.advanceTimersByTime(9000);
  expect([openFile.mock.calls.length, close.mock.calls.length]).toEqual([1, 0]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(close).toHaveBeenCalledOnce();

  openFile.mockRejectedValueOnce(new Error("gone"));
  expect(await reader.read("a", 0, 1)).toBeNull();
  expect(await reader.read("a", 0, 1, "now")).toHaveLength(1);
  shown = "a now";
  // The timer runs out three times here, and each time it is set again because a tab shows the
  // state "now".
  await vi.advanceTimersByTimeAsync(30_000);
  expect(close).toHaveBeenCalledOnce();
  shown = "";
  await vi.advanceTimersByTimeAsync(10_000);
  expect(close).toHaveBeenCalledTimes(2);
});

test("reads on once a disk or share is back that was away", async () => {
  let isAway = false;
  const openFile = async (): Promise<RangeFile> => {
    let isStale = false;
    const read = async ({ length }: Uint8Array) => {
      // A handle that failed once stays bad, so reading works again only through a newly opened
      // one.
      isStale ||= isAway;
      if (isStale) throw new Error("EIO");
      return length;
    };
    return { size: 9, read, close: async () => {} };
  };
  const reader = new RangeReader({ openFile });
  const readTwice = () => Promise.all([reader.read("a", 0, 1), reader.read("a", 1, 1)]);
  await readTwice();
  isAway = true;
  expect(await readTwice()).toEqual([null, null]);
  isAway = false;
  // Both reads fail on the stale handle. The first to notice opens the file anew, and the other
  // finds that one and uses it.
  expect(await readTwice()).toEqual([new Uint8Array(1), new Uint8Array(1)]);
});

test("tells the delay of a slow share", () => {
  // For "50,5", one MiB at 50 MiB per second takes 20 ms, and 5 ms per read make 25. A rate of
  // zero means no delay at all.
  expect(["50,5", "2", "0,5", "", undefined].map((setting) => shareDelay(setting)?.(MIB))).toEqual([
    25,
    500,
    undefined,
    undefined,
    undefined,
  ]);
});

test("a file that another one has taken the place of can still be read, unless somebody wrote into it", async () => {
  const reader = new RangeReader();
  await reader.read(plan, 0, 1, "old");
  await writeFile(`${plan}.new`, "abcdefghij");
  // The rename gives the path to another file, while the handle held for "old" still leads to the
  // first one.
  await rename(`${plan}.new`, plan);
  const textOf = async (read: Promise<Uint8Array | null>) => new TextDecoder().decode((await read) ?? undefined);
  expect(await textOf(reader.readHeld(plan, 2, 3, "old"))).toBe("234");
  expect(await textOf(reader.read(plan, 2, 3, "new"))).toBe("cde");
  expect(await reader.readHeld(plan, 2, 3, "never seen")).toBeNull();
  // This writes into the very file held for "new". Its size drops from 10 to 5, so it no longer
  // counts as intact.
  await writeFile(plan, "short");
  expect(await reader.readHeld(plan, 2, 3, "new")).toBeNull();
  await reader.closeAll();
});
