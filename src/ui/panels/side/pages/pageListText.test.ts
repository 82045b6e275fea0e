/*
 * Parses typed page lists and formats the result again, so that each row pins either the tidied
 * list or the exact wording of a refusal.
 */
import { expect, test } from "vitest";
import { formatPageList, parsePageList } from "./pageListText";

/**
 * Page 4's label holds the Unicode hyphen U+2010, yet "b-1" with a plain one must find it.
 */
const labels = ["A-1", "A-2", "A-3", "B\u20101", "5", "cover"];

test.each<[string, string]>([
  ["", ""],
  ["3-", "3-6"],
  ["2, 1,2", "1-2"],
  ["a-1", "1"],
  ["b-1", "4"],
  ["A-1-A-3, Cover", "1-3, 6"],
  ["A-2 - 4", "2-4"],
  ["-3", '"-3" needs a first page.'],
  ["5-2", "5-2 runs backwards. Try 2-5."],
  ["1,,2", "Item 2 is empty."],
  ["7", "Page 7 is out of range: pages are 1 to 6."],
  ["A-1-9", "Page 9 is out of range: pages are 1 to 6."],
  ["roof", '"roof" is not a page number.'],
])("%j gives %j", (text, expected) => {
  const result = parsePageList(text, labels.length, labels);
  expect(result.ok ? formatPageList(result.pages) : result.reason).toBe(expected);
});

test("a drawing of one page says so", () => {
  expect(parsePageList("2", 1, ["1"])).toEqual({ ok: false, reason: "Page 2 is out of range: there is only page 1." });
});
