import { expect, test } from "vitest";
import {
  budgetForMemory,
  chunkBudget,
  imageAreaBudget,
  imageAreaChanged,
  operatorListBytes,
  pagesToRelease,
  remapPageMap,
  vectorPagesToRelease,
  viewerBudgets,
  wholeReadAllowed,
} from "./memoryBudget";

const MIB = 1_048_576;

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
  const areas = [100, 2 * MIB, 100 * MIB, Number.NaN].map((pixels) => imageAreaBudget(pixels, budget) / MIB);
  expect(areas).toEqual([4, 8, 32, 32]);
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
  expect([0, 128 * MIB - 1, 128 * MIB, -1, Number.NaN].map(wholeReadAllowed)).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
});

const used = (...pages: number[]) => new Map(pages.map((page, index) => [page, index]));

test.each<[string, Parameters<typeof pagesToRelease>, number[]]>([
  ["outside the window", [used(0, 1, 2, 3, 4, 5, 6, 7, 8, 9), 5, 5, 1, 2], [0, 1, 2, 3, 8, 9]],
  ["beyond the most held", [used(4, 5, 6, 7), 5, 5, 1, 2, 3], [7]],
  ["never the page drawn or looked at", [used(5, 40), 40, 5, 1, 2, 1], []],
])("releases pages %s", (_name, args, released) => {
  expect(pagesToRelease(...args).sort((a, b) => a - b)).toEqual(released);
});

test("of the big pages only the nearest keeps its drawing list", () => {
  const sizes = new Map([
    [3, 20 * MIB],
    [6, 30 * MIB],
    [9, MIB],
    [5, 90 * MIB],
  ]);
  expect(vectorPagesToRelease(sizes, 5)).toEqual([3]);
});

test("page records follow their pages", () => {
  const moved = remapPageMap(
    new Map([
      [0, "a"],
      [1, "b"],
      [2, "c"],
    ]),
    new Map([
      [0, 2],
      [2, 0],
    ]),
  );
  expect(moved).toEqual({
    held: new Map([
      [2, "a"],
      [0, "c"],
    ]),
    dropped: [1],
  });
});

test("estimates drawing lists, long ones by their beginning", () => {
  const path = [91, [new Float32Array(100)], new Float32Array(4)];
  // Per path: its operation, three members, one nested member and both arrays.
  const pathBytes = 4 + 3 * 8 + 8 + 400 + 16;
  expect(operatorListBytes({ fnArray: [91, 10], argsArray: [path, null] })).toBe(pathBytes + 4);
  expect(operatorListBytes({ fnArray: [10, 11] })).toBe(8);

  const many = { fnArray: new Array(100_000).fill(91), argsArray: new Array(100_000).fill(path) };
  const estimate = operatorListBytes(many, 1000);
  expect(Math.abs(estimate / (pathBytes * 100_000) - 1)).toBeLessThan(0.01);
});
