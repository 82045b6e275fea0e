/*
 * Tries the search for sheet numbers and titles on words laid out by hand. `wordsOf` turns lines
 * of text into placed words, and the tables run them against an index of four sheets, whose
 * positions are the targets. Results are compared as short strings: ">" before the target, "#"
 * before a detail, "?" where several sheets would do.
 */
import { buildTitleIndex } from "@app/model/sheets/detailTitles";
import { buildSheetIndex } from "@app/model/sheets/title-blocks/sheetReferences";
import { expect, test } from "vitest";
import { findNumbers, findTitles, type ReferenceWord } from "./referencesInText";

const SHEETS = [
  { number: "A-101", title: "Ground floor plan" },
  { number: "A-102", title: "Roof plan" },
  { number: "A-501", title: "Roof plan details" },
  { number: "S-1", title: "Details" },
];
const index = buildSheetIndex(SHEETS);
const titles = buildTitleIndex(SHEETS);

/** Words of 10 by 10 in lines, parted by blanks of 5; "_" is a blank of 45 more. */
function wordsOf(...lines: string[]): ReferenceWord[] {
  return lines.flatMap((line, row) =>
    line.split(" ").flatMap((text, column): ReferenceWord[] => {
      // In "A _ 102" the last word is column 2 behind one wide blank: 2 × 15 + 45 = 75, so 65 lie
      // between the words, not 5.
      const x =
        column * 15 +
        45 *
          line
            .split(" ")
            .slice(0, column)
            .filter((word) => word === "_").length;
      return text === "_" ? [] : [{ text, line: row, rect: { x1: x, y1: -20 * row, x2: x + 10, y2: 10 - 20 * row } }];
    }),
  );
}

test.each<[lines: string | string[], page: number, found: string[]]>([
  ["See A-102, (a102) and A-999.", 0, ["A-102,>1", "(a102)>1"]],
  ["A-101 A-102", 0, ["A-102>1"]],
  ["5/A-501 A-501/12", 0, ["5/A-501>2#5", "A-501/12>2#12"]],
  ["A-501 /7. A-501 / 8 A-501 / x", 0, ["A-501>2#7", "A-501>2#8", "A-501>2"]],
  ["A 102 A- 501/3", 0, ["A102>1", "A-501/3>2#3"]],
  ["A _ 102", 0, []],
  [["A", "102"], 0, []],
])("the numbers in %s", (lines, page, found) => {
  // `page` is the sheet the words stand on; its own number isn't found, as the second row shows.
  const references = findNumbers(wordsOf(...[lines].flat()), page, index);
  expect(references.map(({ text, target, detail }) => `${text}>${target}${detail ? `#${detail}` : ""}`)).toEqual(found);
});

test.each<[lines: string | string[], page: number, found: string[]]>([
  ["see GROUND FLOOR – PLAN here", 1, ["GROUND FLOOR PLAN>0"]],
  [["roof", "plan"], 0, []],
  ["the roof plan details", 0, ["roof plan details>2"]],
  ["the roof plan details", 2, []],
  ["wall details", 0, ["details?3"]],
  ["A-102 roof plan", 0, []],
])("the titles in %s on page %i", (lines, page, found) => {
  const words = wordsOf(...[lines].flat());
  // Numbers are found first, as `findTitles` takes them in: "A-102 roof plan" gives no title of
  // its own.
  const references = findTitles(words, page, titles, findNumbers(words, page, index));
  expect(references.map(({ text, target, choices }) => `${text}${choices ? "?" : ">"}${target}`)).toEqual(found);
});

test("a sheet isn't linked to its older issue by its own number", () => {
  // The second A-101 is sheet 4, the page being read, so the first, sheet 0, must not become a
  // target.
  const issues = buildSheetIndex([...SHEETS, { number: "A-101", title: "Ground floor plan" }]);
  expect(findNumbers(wordsOf("A-101 A-102"), 4, issues).map(({ text }) => text)).toEqual(["A-102"]);
});

test("a page has 400 references at most", () => {
  expect(findNumbers(wordsOf("A-102 ".repeat(500).trim()), 0, index)).toHaveLength(400);
});
