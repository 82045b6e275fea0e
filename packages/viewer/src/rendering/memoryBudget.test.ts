/*
 * Checks how a device's memory is divided into budgets, and at which sizes images are decoded
 * afresh and files are read whole.
 */
import { expect, test } from "vitest";
import {
  budgetForMemory,
  chunkBudget,
  imageAreaBudget,
  imageAreaChanged,
  viewerBudgets,
  wholeReadAllowed,
} from "./memoryBudget";

const MIB = 1_048_576;

// With 64 MiB for each GiB, 8 gives 512, while 0.25 would give 16 and is raised to the floor of
// 256. 32 would give 2048 and is cut to 1024.
test.each([
  [8, { total: 512, bitmap: 128, thumbnail: 28, image: 128, chunk: 96 }, 3],
  [undefined, { total: 256, bitmap: 64, thumbnail: 12, image: 128, chunk: 64 }, 2],
  [0.25, { total: 256, bitmap: 64, thumbnail: 12, image: 128, chunk: 64 }, 2],
  [32, { total: 1024, bitmap: 256, thumbnail: 60, image: 256, chunk: 96 }, 3],
])("shares out the memory of a device with %s GiB", (deviceMemory, mebibytes, keepPageObjects) => {
  const budget = budgetForMemory(deviceMemory);
  const inMebibytes = {
    total: budget.totalBytes / MIB,
    bitmap: budget.bitmapBytes / MIB,
    thumbnail: budget.thumbnailBytes / MIB,
    image: budget.imageMaxAreaBytes / MIB,
    chunk: chunkBudget(budget) / MIB,
  };
  expect(inMebibytes).toEqual(mebibytes);
  expect(budget.keepPageObjects).toBe(keepPageObjects);
  expect(viewerBudgets(budget, 200 * MIB)).toEqual({ bitmapBytes: 50 * MIB, textPages: 6, pictureBytes: 4 * MIB });
});

test("image areas follow the pixels drawn, between 4 MiB and a quarter of the largest picture", () => {
  const budget = budgetForMemory(4);
  // At four bytes a pixel, 2 Mi pixels need 8 MiB. NaN gets the upper bound, a quarter of 128 MiB.
  const areas = [100, 2 * MIB, 100 * MIB, Number.NaN].map((pixels) => imageAreaBudget(pixels, budget) / MIB);
  expect(areas).toEqual([4, 8, 32, 32]);
  // The pairs sit on either side of growth by half and shrinkage to a sixteenth.
  const changes: [number | undefined, number][] = [
    [undefined, 4],
    [4, 6],
    [4, 5],
    [64, 4],
    [60, 4],
  ];
  expect(changes.map(([previous, next]) => imageAreaChanged(previous, next))).toEqual([
    false,
    true,
    false,
    true,
    false,
  ]);
});

test("whole files are read below 128 MiB only", () => {
  // NaN fails both comparisons, so an unknown size counts as too large.
  expect([0, 128 * MIB - 1, 128 * MIB, -1, Number.NaN].map(wholeReadAllowed)).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
});
