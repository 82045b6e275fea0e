/*
 * Checks how the sheets of two issues are paired and how a person's choice changes the pairs. The
 * first group runs `matchSheets` through its stages, from numbers down to position and size, and
 * compares the whole result, including sheets left alone. The last test takes one list of pairs
 * through the helpers of `sheetPairs` step by step, so its later expectations build on the earlier
 * choice.
 */
import { describe, expect, test } from "vitest";
import { matchSheets } from "./sheetMatching";
import {
  assignSheet,
  type IssuedSheet,
  isPlainSheetPairing,
  issuedSheetText,
  plainSheetPairs,
  reverseSheetPairs,
  type SheetPair,
  sheetPairsToCompare,
} from "./sheetPairs";

const sheet = (number: string | null, title: string | null = null, label: string | null = null): IssuedSheet => {
  return { number, title, label };
};
/**
 * Flattens a pair to old page, new page, reason and confidence. The lists expect the new pages in
 * order, followed by the old ones without a partner.
 */
const told = (pairs: readonly SheetPair[]) => pairs.map((pair) => [pair.old, pair.new, pair.by, pair.confidence]);

// Confidences follow from shared words. "Ground floor plan" and "Ground floor" share 2 words of 3
// and 2, which is 4/5, so one number gives 0.8 + 0.2 * 0.8 = 0.96. "Site plan north" and "Site
// plan south" reach only 4/6, below the 0.7 asked for when both have numbers that differ.
describe("sheets of two issues", () => {
  test.each([
    [
      "one number",
      [sheet("A-101", "Ground floor plan"), sheet("A-102")],
      [sheet("A-102"), sheet("a101", "Ground floor")],
      [
        [1, 0, "number", 1],
        [0, 1, "number", expect.closeTo(0.96)],
      ],
    ],
    [
      "a number that is used twice",
      [sheet("A1"), sheet("A1")],
      [sheet("A1"), sheet("A1")],
      [
        [0, 0, "number", 0.8],
        [1, 1, "number", 0.8],
      ],
    ],
    [
      "titles, which must be nearer when the numbers differ",
      [sheet(null, "Roof plan"), sheet("A1", "Site plan north")],
      [sheet("B1", "Site plan south"), sheet("B2", "Roof plan")],
      [
        [null, 0, null, 0],
        [0, 1, "title", 0.9],
        [1, null, null, 0],
      ],
    ],
    [
      "labels that are used once",
      [sheet(null, null, "iv"), sheet(null, null, "x"), sheet(null, null, "x")],
      [sheet(null, null, "x"), sheet(null, null, "IV")],
      [
        [null, 0, null, 0],
        [0, 1, "label", 0.6],
        [1, null, null, 0],
        [2, null, null, 0],
      ],
    ],
    [
      "what stands around scans, which have no names",
      [sheet("A1"), sheet(null), sheet(null), sheet("A2"), sheet(null)],
      [sheet("A0"), sheet("A1"), sheet(null), sheet(null), sheet("A2"), sheet(null), sheet(null)],
      [
        [null, 0, null, 0],
        [0, 1, "number", 1],
        [1, 2, "index", 0.3],
        [2, 3, "index", 0.3],
        [3, 4, "number", 1],
        [null, 5, null, 0],
        [null, 6, null, 0],
        [4, null, null, 0],
      ],
    ],
    [
      "what stands around sheets that somebody has only labelled since",
      [sheet("A1"), sheet(null), sheet("A2"), sheet(null, null, "x")],
      [sheet("A1"), sheet(null, null, "A2.R"), sheet("A2"), sheet(null, null, "y")],
      [
        [0, 0, "number", 1],
        [1, 1, "index", 0.3],
        [2, 2, "number", 1],
        [null, 3, null, 0],
        [3, null, null, 0],
      ],
    ],
    [
      "their size, when a letter was put before a drawing without a name",
      [{ ...sheet(null), size: { width: 1191, height: 842 } }],
      [
        { ...sheet(null), size: { width: 595, height: 842 } },
        { ...sheet(null, null, "x"), size: { width: 1190.6, height: 841.9 } },
      ],
      [
        [null, 0, null, 0],
        [0, 1, "index", 0.3],
      ],
    ],
    ["nothing but their count", [sheet("A1")], [sheet("B1")], [[0, 0, "index", 0.3]]],
    [
      "nothing at all",
      [sheet("A1")],
      [sheet("B1"), sheet("B2")],
      [
        [null, 0, null, 0],
        [null, 1, null, 0],
        [0, null, null, 0],
      ],
    ],
  ])("match by %s", (_, old, renewed, pairs) => expect(told(matchSheets(old, renewed))).toEqual(pairs));

  test("are paired by position where too many have one number", () => {
    // 60 times 50 is 3000 comparisons, above the limit of 2500, so pages are paired in order with
    // a flat 0.5.
    const pairs = matchSheets(Array(60).fill(sheet("A1")), Array(50).fill(sheet("A1")));
    expect(told(pairs.slice(0, 50))).toEqual(Array.from({ length: 50 }, (_, page) => [page, page, "number", 0.5]));
    // 50 new sheets, each with a partner, and the 10 old ones left over.
    expect(pairs).toHaveLength(60);
  });

  test("are matched by an index of words with the same result, and at once for whole sets", () => {
    const words = ["plan", "section", "north", "south", "roof", "floor", "stair", "detail"];
    // The zone word belongs to one page of an issue and the level word to four in a row, while the
    // first two words recur often. That gives the index both rare and common words to choose from.
    const title = (page: number) => `${words[page % 8]} ${words[(page >> 3) % 8]} zone${page} level${page >> 2}`;
    const issue = (count: number, more = "") =>
      Array.from({ length: count }, (_, page) => sheet(null, title(page) + more));
    // " revised" keeps any two titles from being equal, so the index itself has to find the pairs.
    // The reversed order shows up a match made by position.
    const [old, renewed] = [issue(60), issue(60, " revised").toReversed()];
    // 3600 comparisons would be done plainly by default, so both ways are asked for by name.
    expect(matchSheets(old, renewed, { titles: "indexed" })).toEqual(matchSheets(old, renewed, { titles: "plain" }));
    const started = performance.now();
    // 2000 by 2000 is far above 40,000 comparisons, which switches to the index without an option.
    const pairs = matchSheets(issue(2000), issue(2000, " revised"));
    expect(pairs.every((pair) => pair.old === pair.new && pair.by === "title")).toBe(true);
    // The time includes building both issues and checking the pairs.
    expect(performance.now() - started).toBeLessThan(2000);
  });
});

test("a choice by hand frees the sheets that it parts", () => {
  const pairs = plainSheetPairs(2, 3);
  expect(isPlainSheetPairing(pairs, 2, 3)).toBe(true);
  // Old 0 takes new 1, which parts new 0 and old 1 from their partners. These two end alone with
  // confidence 0, while new 2, which the choice doesn't touch, keeps its 1.
  const chosen = assignSheet(pairs, 0, 1);
  expect(told(chosen)).toEqual([
    [null, 0, null, 0],
    [0, 1, "number", 1],
    [null, 2, null, 1],
    [1, null, null, 0],
  ]);
  // Reversing swaps the sides, so the chosen pair reads 1, 0; the sheets without a partner are
  // gone from the list.
  expect(told(sheetPairsToCompare(reverseSheetPairs(chosen), true))).toEqual([[1, 0, "number", 1]]);
  // Null takes the partner away again. The first entry is cut off and not compared.
  expect(told(assignSheet(chosen, 0, null)).slice(1)).toEqual([
    [null, 1, null, 0],
    [null, 2, null, 1],
    [0, null, null, 0],
    [1, null, null, 0],
  ]);
  // The label serves only where number and title are missing.
  expect([issuedSheetText(sheet("A1", "Roof"), 0), issuedSheetText(sheet(null, null, "iv"), 0)]).toEqual([
    "A1 Roof",
    "iv",
  ]);
  // Pages count from 0 in the code and from 1 in the text.
  expect(issuedSheetText(sheet(null), 4)).toBe("Page 5");
});
