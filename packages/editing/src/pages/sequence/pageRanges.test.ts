/*
 * Range texts go through the reader, the writer and the ambiguity check here, with pages counted
 * from 0 outside the texts, so "1-3, 5" stands beside [0, 1, 2, 4].
 */
import { expect, test } from "vitest";
import { ambiguousRangeItems, formatPageRange, parsePageRange } from "./pageRanges";

const SHEETS = ["A-101", "A-102", "A-103"];

test.each([
  ["1-3, 5", 10, [], [0, 1, 2, 4], []],
  ["3-; ,-2", 4, [], [0, 1, 2, 3], []],
  ["9-7", 10, [], [6, 7, 8], []],
  ["0, 11, x, -, odd x", 10, [], [], ["0", "11", "x", "-", "odd x"]],
  ["odd", 5, [], [0, 2, 4], []],
  ["EVEN 1-6", 10, [], [1, 3, 5], []],
  ["1-6 even", 10, [], [1, 3, 5], []],
  ["odd", 3, ["i", "Odd"], [1], []],
  ["a-101-A-103", 3, SHEETS, [0, 1, 2], []],
  ["A-102-", 3, SHEETS, [1, 2], []],
  ["5, 3", 3, ["1", "2", "5"], [2], []],
  ["B", 1, ["A", "B"], [], ["B"]],
  // Sheets have hyphens that nobody types.
  ["200-00 - 201-00", 3, ["100\u201000", "200\u201000", "201\u201000"], [1, 2], []],
  // The ends of a span are both labels or both numbers, and repeated numbers are no labels.
  ["4-6", 8, ["i", "ii", "1", "2", "3", "4", "5", "6"], [5, 6, 7], []],
  ["2-4, 3", 5, ["1", "2", "3", "A", "B"], [1, 2, 3], []],
  ["2-4, 5", 6, ["1", "2", "3", "1", "2", "3"], [1, 2, 3, 4], []],
])("%s of %i pages", (text, pageCount, labels, pages, invalid) => {
  expect(parsePageRange(text, pageCount, labels)).toEqual({ pages, invalid });
});

test("items are ambiguous that name one page by label and another by number", () => {
  const labels = ["3", "1", "2"];
  // "1" is the label of the second page and the number of the first. "x-3" has no page before its
  // hyphen and "4" lies past the end, so neither is ambiguous.
  expect(ambiguousRangeItems("1, 2-, x-3, 4", 3, labels)).toEqual(["1", "2-"]);
  expect(ambiguousRangeItems("3, 5", 3, ["1", "2", "5"])).toEqual([]);
  // Both ends of "1-2" are labels, so it means the last two pages, not the first two. "4" is no
  // label, which makes "1-4" a span of numbers with a single meaning.
  expect(ambiguousRangeItems("1-2, 1-4", 4, ["i", "ii", "1", "2"])).toEqual(["1-2"]);
});

// Only runs of three or more pages get a hyphen, so 7 and 8 stay separate items.
test.each([
  [[0, 1, 2, 4, 6, 7], [], "1-3, 5, 7, 8"],
  [[4, 4, 3], [], "4, 5"],
  [[0, 1, 2], ["i", "ii", "iii"], "i-iii"],
  [[0, 1, 2], SHEETS, "A-101-A-103"],
  [[], SHEETS, ""],
  // Labels that would read back as another page, as two items or as nothing.
  [[3], ["1", "2", "1", "2"], "4"],
  [[0, 2], ["Plan, east", "", ""], "1, 3"],
  [[0, 1, 2], ["a", "b", "c", "a-c"], "1-3"],
])("%j is written as a text", (pages, labels, text) => {
  expect(formatPageRange(pages, labels)).toBe(text);
});
