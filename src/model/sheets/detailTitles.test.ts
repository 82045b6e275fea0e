/*
 * Checks how the title of a numbered detail is found among the words of a page, and how sheets are
 * indexed by their titles. The first part works on made-up words whose distances decide the
 * outcome, the second on the order and the ambiguity of the index entries.
 */
import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { describe, expect, test } from "vitest";
import { buildTitleIndex, findDetailTitle, type PageWord } from "./detailTitles";
import { labelAsTitle, titleTokens } from "./titleWords";

/**
 * With identity matrices page space and reader space are the same, so the expected coordinates can
 * be worked out directly.
 */
const PLAIN = { fromPage: IDENTITY_MATRIX, toPage: IDENTITY_MATRIX };
/**
 * Boxes are 10 high, so a label may lie up to 40 away in height and 300 to the side.
 */
const word = (text: string, x: number, y = 100): PageWord => ({ text, rect: { x1: x, y1: y, x2: x + 10, y2: y + 10 } });

describe("the title of a detail", () => {
  test.each([
    ["beside its label", [word("(3)", 100), word("DETAIL:", 130)]],
    ["beside its scale", [word("1:50", 70), word("#3.", 100)]],
    ["beside another scale", [word("3", 100), word("x", 0), word('1/4"', 130)]],
  ])("is found %s", (_, words) => expect(findDetailTitle(words, "3", PLAIN)).not.toBeNull());

  // In the first row the centres are 100 apart in height, beyond the 40 allowed.
  test.each([
    ["no label is near", "3", [word("3", 100), word("DETAIL", 130, 200)]],
    ["it could be two", "3", [word("3", 100), word("DETAIL", 130), word("3", 100, 500), word("DETAIL", 130, 500)]],
    ["the number isn't plain", "12A", [word("12A", 100), word("DETAIL", 130)]],
  ])("is not found when %s", (_, detail, words) => expect(findDetailTitle(words, detail, PLAIN)).toBeNull());

  // The corner is 60 left of the title and 160 above it: 20 - 60 is held at 0, and 110 + 160 gives
  // 270.
  test("is landed on from above and from the left, inside the page", () => {
    expect(findDetailTitle([word("3", 20), word("NTS", 50)], "3", PLAIN)).toEqual({
      rect: { x1: 20, y1: 100, x2: 60, y2: 110 },
      at: { x: 0, y: 270 },
    });
  });
});

test("titles are indexed by their first word, the longest first", () => {
  const { byFirst, groups } = buildTitleIndex([
    { title: "Ground floor \u2013 PLAN", label: "ground FLOOR plan" },
    { title: "Ground floor", label: "12" },
    { title: "Roof plan," },
    { title: "Roof plan", label: "A-101" },
    { title: "one two three four five six seven eight nine ten eleven twelve thirteen" },
  ]);
  // Page 0 counts once though title and label agree. "12" is skipped as mere digits, and "a-101"
  // is ambiguous because it is a single word.
  expect(groups.map(({ tokens, pages, ambiguous }) => [tokens.join(" "), pages, ambiguous])).toEqual([
    ["ground floor plan", [0], false],
    ["ground floor", [1], false],
    ["roof plan", [2, 3], true],
    ["a-101", [3], true],
  ]);
  expect(byFirst.get("ground")?.map(({ tokens }) => tokens.length)).toEqual([3, 2]);
  expect(titleTokens(`${"x".repeat(41)} (b)`)).toEqual(["b"]);
  expect(["", "12", "A-101 Plan", "Plan"].map(labelAsTitle)).toEqual([null, null, null, "Plan"]);
});
