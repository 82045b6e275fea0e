/*
 * Checks reading files in slices, scanning them in windows, tracking which bytes are current, and
 * what is drawn from file names. Small blobs and small slice sizes bring out the borders. Picked
 * files are remembered in a map shared by the whole module, so the order of the picks decides the
 * result.
 */
import { expect, test, vi } from "vitest";
import { recallFile, rememberFile, revisionOfName, safeDecodeUri } from "./drawingNames";
import { readFileBytes, readTrackedFile, scanFile, scanFileWindows, VersionTracker } from "./fileReading";

/**
 * The values repeat after 251, which is no multiple of 16, so a swapped or repeated slice shows.
 */
const numbers = (length: number) => Uint8Array.from({ length }, (_, index) => index % 251);

// 50 bytes make three full slices and one of 2; an empty file still takes one.
test.each([
  [0, 1],
  [16, 1],
  [17, 2],
  [50, 4],
])("a file of %i bytes is read in %i slices of 16", async (size, slices) => {
  const file = new Blob([numbers(size)]);
  const slice = vi.spyOn(file, "slice");
  expect(await readFileBytes(file, 16)).toEqual(numbers(size));
  expect(slice).toHaveBeenCalledTimes(slices);
});

test("a file that was cut while it was read is no drawing with zeros at its end", async () => {
  // The second slice gives 3 bytes where 16 are due, as if the file had shrunk.
  const file = { size: 40, slice: (start: number) => new Blob([numbers(start < 16 ? 16 : 3)]) };
  await expect(readFileBytes(file, 16)).rejects.toThrow("changed while it was being read");
});

test("a pattern that lies across two windows is found in one of them", async () => {
  const bytes = new Uint8Array(30_000);
  // The run goes from 9,990 up to 14,086, across the 10,000 mark. `holdsAll` needs all 4096 bytes
  // in one window, so windows must overlap.
  bytes.fill(7, 9_990, 9_990 + 4096);
  const holdsAll = (window: Uint8Array) => window.filter((byte) => byte === 7).length === 4096;
  expect(await scanFileWindows(new Blob([bytes]), holdsAll, 10_000)).toBe(true);
  expect(await scanFileWindows(new Blob([bytes]), () => false, 1)).toBe(false);
  expect(await scanFileWindows(new Blob([]), () => true)).toBe(false);
});

test("a file is scanned only when the quick check fails or has no answer", async () => {
  const file = new Blob(["%PDF"]);
  // False is an answer and stands. Null and a rejection lead to the scan, which says true here.
  const answers = [() => false, () => null, () => Promise.reject(new Error("unreadable"))].map((quickCheck) =>
    scanFile(file, () => true, quickCheck),
  );
  expect(await Promise.all(answers)).toEqual([false, true, true]);
});

test("bytes that were read while others became current aren't current", async () => {
  const tracker = new VersionTracker();
  const before = tracker.adopt(new Uint8Array(1));
  const kept = await readTrackedFile(new Blob(["a"]), tracker);
  // Not awaited, so that `clear` comes while this read is still under way.
  const reading = readTrackedFile(new Blob(["b"]), tracker);
  expect([before, kept].map((bytes) => tracker.isCurrent(bytes))).toEqual([true, true]);
  tracker.clear();
  expect([before, kept, await reading].map((bytes) => tracker.isCurrent(bytes))).toEqual([false, false, false]);
});

test("the last hundred picked files are found by name", () => {
  const pick = (name: string) => rememberFile(new File([], name));
  pick("Plan.pdf");
  pick("Old.pdf");
  // The same key as "Plan.pdf", now the newest. The 99 picks that follow make 101 names, and
  // "old.pdf" is dropped as the oldest.
  pick("plan.PDF");
  for (let n = 1; n < 100; n++) pick(`${n}.pdf`);
  expect(recallFile("C:\\Site\\PLAN.pdf")?.name).toBe("plan.PDF");
  expect(recallFile("old.pdf")).toBeNull();
});

// Seven digits are too many, and only ".pdf" may follow the bracket.
test.each([
  ["Plan (revision 12).pdf", "Revision 12"],
  ["Plan (Revision 3)", "Revision 3"],
  ["Plan (revision 1234567).pdf", undefined],
  ["Plan (revision 3) final.pdf", undefined],
])("the revision of %s is %s", (name, revision) => {
  expect(revisionOfName(name)).toBe(revision);
});

test("bad escapes give nothing", () => {
  // The "%" in "100%" has no two hex digits behind it, so decoding throws.
  expect([safeDecodeUri("a%20b"), safeDecodeUri("100%")]).toEqual(["a b", null]);
});
