import { pageLabels } from "@quorvel/editing/pages/sequence/labelTexts";
import { expect, test } from "vitest";
import { firstNumber, labelledByTexts, numberedPages, presentNumbering } from "./newLabels";

const plain = { ranges: [], count: 6 };
const labels = (ranges: Parameters<typeof pageLabels>[1]) => pageLabels(6, ranges).join(" ");

test("pages are numbered one after the other, and the others keep their labels", () => {
  const numbered = numberedPages(plain, [1, 3, 4, 6], { style: "roman-lower", prefix: "A", first: 2 });
  expect(labels(numbered)).toBe("Aii 2 Aiii Aiv 5 Av");
  expect(labels(numberedPages(plain, [2, 3], { style: "none", prefix: "M-", first: 1 }))).toBe("1 M- M- 4 5 6");
  expect(["3", "0", "-4", "", "2.6", "x"].map(firstNumber)).toEqual([3, 1, 1, 1, 3, 1]);
});

test("texts on the pages become their labels", () => {
  const texts = ["  A-101\n Ground   floor ", " ", "DWG NO:\n200\u201000 REV:", "Sheet A-102"];
  const read = labelledByTexts(plain, [2, 4, 5, 6], texts);
  expect(pageLabels(6, read)).toEqual(["1", "A-101 Ground floor", "3", "4", "200\u201000", "A-102"]);
  expect(labelledByTexts(plain, [1, 2], ["", " "])).toEqual([]);
});

test("the numbering that pages have is found again, where they have one", () => {
  const numbering = { style: "decimal", prefix: "A-", first: 101 } as const;
  const ranges = numberedPages(plain, [2, 3, 5], numbering);
  const found = (...pages: number[]) => presentNumbering({ ranges, count: 6 }, pages);
  expect([found(2, 3, 5), found(3, 5)]).toEqual([numbering, { ...numbering, first: 102 }]);
  expect([found(1, 2), found(2, 5), found()]).toEqual([null, null, null]);
});
