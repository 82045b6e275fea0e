/*
 * Checks helpers for text search, file limits, pages, boxes and captions, mostly through tables of
 * input and expected result. The helpers are called directly, without rendering anything. Where a
 * helper can answer with a sentence, its exact wording is part of the test.
 */
import { expect, test } from "vitest";
import { authorAndTime, standardFontCss } from "./authorAndTime";
import { type DetailPattern, findPatterns } from "./findPatterns";
import { limitFilePick } from "./limitFilePick";
import { checkLongPageStack, parsePageChoice } from "./pageChoices";
import { type BoxHandle, resizeBoxByHandle } from "./resizeBoxByHandle";

// An open range runs to the first or last page, here 1 or 10. Pages named twice come once, and the
// answer ascends whatever the order typed. A string as the expected value stands for a message.
test.each([
  ["3-", [3, 4, 5, 6, 7, 8, 9, 10]],
  ["-2", [1, 2]],
  ["1, 1,2", [1, 2]],
  ["9 - 10, 4", [4, 9, 10]],
  ["2-1", "Pages run from 1 to 10."],
  ["11", "Pages run from 1 to 10."],
  ["x", '"x" is not a page or a range.'],
  ["1 2", '"1 2" is not a page or a range.'],
  ["-", '"-" is not a page or a range.'],
  [" , ", "Type the pages, for example 1-3, 5."],
])("the typed pages %o", (typed, expected) => {
  const answer = parsePageChoice("pages", { currentPage: 1, pageCount: 10, typed });
  expect(answer).toEqual(typeof expected === "string" ? { message: expected } : { pages: expected });
});

// Five groups of 3600 are taken as one run of twenty digits and fall out, as a phone number has at
// most thirteen. For cards, 4111 1111 1111 1111 has a weighed sum of 30 and passes, while the one
// ending in 2 has 31. With 12/26 behind it, the first expression takes eighteen digits with a sum
// of 34, which fails; the second finds the sixteen alone.
test.each([
  ["email", "Ask i.okoro+site@plan-work.co.uk, or a@b", ["i.okoro+site@plan-work.co.uk"]],
  [
    "phone",
    "+44 (0)20 7946 0958, 07700900123, 07700 900123, (01632) 960983; not 2026-03-16, 12.5 or 4111111111111111",
    ["+44 (0)20 7946 0958", "07700900123", "07700 900123", "(01632) 960983"],
  ],
  [
    "phone",
    "01632 960983 01632 960984 555-123-4567 555-123-4568 +31 6 12345678 0044 20 7946 0958; not 3600 3600 3600 3600 3600 or +12.500 +13.200",
    ["01632 960983", "01632 960984", "555-123-4567", "555-123-4568", "+31 6 12345678", "0044 20 7946 0958"],
  ],
  [
    "phone",
    "Call 0431\n5567 8821 or +49 431\n556788. Received 03.01.2027 10:19, 2027-01-03 10:19; 0431 556 788\n12 Mill Lane, 0431-55-67-88",
    ["0431\n5567 8821", "+49 431\n556788", "0431 556 788", "0431-55-67-88"],
  ],
  ["email", "To ann@\nquill.org.\nThe", ["ann@\nquill.org"]],
  ["card", "4111 1111 1111 1111, not 4111 1111 1111 1112", ["4111 1111 1111 1111"]],
  [
    "card",
    "4111 1111 1111 1111 12/26, 5555-5555-5555-4444 123, 4111111111111111 123, 3782 822463 10005 04/27",
    ["4111 1111 1111 1111", "5555-5555-5555-4444", "4111111111111111", "3782 822463 10005"],
  ],
  ["ni", "AB 12 34 56 C and QQ123456C", ["AB 12 34 56 C"]],
] as const satisfies [DetailPattern, string, string[]][])("finds %s", (pattern, text, expected) => {
  expect(findPatterns(text, { patterns: [pattern] }).map((match) => match.text)).toEqual(expected);
});

// Three or more groups that all divide by five are round, and a gap or a neighbouring number makes
// a row. So 800 200 100 is only round and stays as doubtful, 900 1215 690 across gaps is both and
// goes, and "Tel" before such a row keeps it. In 28013 912 345 678 all fourteen digits are too
// many, so the last nine are found by themselves, doubtful for the number before them.
test.each([
  ["912 345 678", "912 345 678", "sure"],
  ["98765 43210", "98765 43210", "sure"],
  ["06 10 15 12 07", "06 10 15 12 07", "sure"],
  ["06_10_15_12_07", "06 10 15 12 07", "doubtful"],
  ["01632_960983", "01632 960983", "sure"],
  ["753_115_695", "753 115 695", "doubtful"],
  ["800 200 100", "800 200 100", "doubtful"],
  ["Tel_800_200_100", "800 200 100", "doubtful"],
  ["28013 912 345 678", "912 345 678", "doubtful"],
  ["01001\n01002", "01001\n01002", "doubtful"],
  ["3600\n4200 1200", null, "left out"],
  ["900_1215_690", null, "left out"],
  ["300 300 300 300 300 300 300 300", null, "left out"],
])("of %o, where _ is a gap between texts, the phone number %o is %s", (drawn, number, answer) => {
  // Each underscore becomes one blank, so a place in the text is the same place in the drawn
  // string.
  const found = findPatterns(drawn.replaceAll("_", " "), { patterns: ["phone"], isGap: (at) => drawn[at] === "_" });
  const expected = number === null ? [] : [[number, answer === "doubtful"]];
  // A match that was never in doubt may lack the field, which counts as false here.
  expect(found.map(({ text, isDoubtful = false }) => [text, isDoubtful])).toEqual(expected);
});

test("terms and expressions are found in any case, and what overlaps is one match", () => {
  // The two blanks in the name are meant: the term has one and still has to match.
  const text = "Mats  LINDHOLT wrote to mats@lindholt.no";
  const found = findPatterns(text, {
    patterns: ["email"],
    terms: ["mats lindholt", "to mats", " "],
    regex: "/WROTE/i",
  });
  // "to mats" and the address overlap, so they become one match that runs to the end of the
  // address and keeps the pattern of the one that starts first. The blank term is trimmed to
  // nothing and adds no match.
  expect(found.map((match) => [match.pattern, match.text])).toEqual([
    ["text", "Mats  LINDHOLT"],
    ["regex", "wrote"],
    ["text", "to mats@lindholt.no"],
  ]);
  // An expression that does not compile finds nothing instead of throwing.
  expect(findPatterns(text, { regex: "(" })).toEqual([]);
  // The dot in a term stands for itself, so "axb" is no match.
  expect(findPatterns("a.b axb", { terms: ["a.b"] })).toHaveLength(1);
  expect(findPatterns("All dimen-\nsions", { terms: ["dimensions"] })).toMatchObject([{ text: "dimen-\nsions" }]);
});

test("a long run of letters is searched in no time", () => {
  // No @ ever comes, so a name of any length would be followed to the end from every letter, some
  // 20 billion steps. Bounded to 255 characters, it is about 51 million.
  const start = performance.now();
  findPatterns("a".repeat(200_000), { patterns: ["email", "phone", "card", "ni"] });
  expect(performance.now() - start).toBeLessThan(2000);
});

test("a pick leaves out what passes the limits, and says why", () => {
  const limits = { files: 2, eachBytes: 2 * 1024 * 1024, totalBytes: 2 * 1024 * 1024 };
  const file = (name: string, size: number) => ({ name, size });
  // big.pdf is over the 2,097,152 bytes allowed for each file. It takes no place, so a.pdf and
  // b.pdf fill the two and c.pdf is one too many.
  const files = [file("big.pdf", 3_000_000), file("a.pdf", 10), file("b.pdf", 10), file("c.pdf", 10)];
  const pick = limitFilePick(files, limits);
  expect(pick.kept.map(({ name }) => name)).toEqual(["a.pdf", "b.pdf"]);
  expect(pick.note).toBe("big.pdf and c.pdf were left out: over 2.0 MB, more than 2 files at a time");
  expect(limitFilePick(files.slice(1, 3), limits).note).toBeNull();
  // Two files taken before fill the limit, so even the first is left out, and the shared reason is
  // told once.
  expect(limitFilePick(files.slice(1), limits, 2).note).toBe(
    "a.pdf, b.pdf and c.pdf were left out: more than 2 files at a time",
  );
});

test("pages stack into one that PDF allows", () => {
  const page = { width: 5000, height: 10000 };
  // A height of 20,000 points over 14,400 rounds up to a unit of 2, which halves the page's sides
  // but not the corners, as these stay in points. The first page lies on top, and the narrower one
  // is centred at (5000 - 3000) / 2.
  expect(checkLongPageStack([page, { ...page, width: 3000 }])).toEqual({
    ...{ userUnit: 2, width: 2500, height: 10000, realWidth: 5000, realHeight: 20000 },
    at: [
      { x: 0, y: 10000 },
      { x: 1000, y: 0 },
    ],
  });
  // 150,000 points would need a unit of 11, and 10 is the most.
  expect(checkLongPageStack(Array(15).fill(page))).toEqual({
    message: "The pages are too long to stack: the page would be over 144,000 points",
  });
  // The number of pages is checked before their length, which would fail here too.
  expect(checkLongPageStack(Array(201).fill(page))).toEqual({ message: "At most 200 pages can be stacked" });
});

// With y upwards, moving "sw" by 10, 10 shrinks both sides by 10. For "ne" the width grows by 1.5,
// and the kept aspect takes the height from 50 to 75. The last two would turn the box inside out,
// so the width stops at 4, measured from the edge that stays.
test.each([
  ["sw", 10, 10, false, { x1: 10, y1: 10, x2: 100, y2: 50 }],
  ["ne", 50, 0, true, { x1: 0, y1: 0, x2: 150, y2: 75 }],
  ["e", -200, 5, false, { x1: 0, y1: 0, x2: 4, y2: 50 }],
  ["nw", 200, 10, false, { x1: 96, y1: 0, x2: 100, y2: 60 }],
] as const satisfies [BoxHandle, ...unknown[]][])(
  "the handle %s moved by %i, %i, keeping the aspect: %s",
  (handle, dx, dy, keepsAspect, expected) => {
    expect(resizeBoxByHandle({ x1: 0, y1: 0, x2: 100, y2: 50 }, handle, { dx, dy }, { keepsAspect })).toEqual(expected);
  },
);

test("captions and fonts", () => {
  // Months count from 0, so this is 16 March 2026, 17:00 in local time, as are the dates below.
  const now = new Date(2026, 2, 16, 17).getTime();
  const caption = (...date: [number, number, number, number?, number?]) =>
    authorAndTime(" Ines ", new Date(...date).getTime(), now);
  // The same day shows the time, the same year the day and month, and another year is written out.
  expect(caption(2026, 2, 16, 9, 5)).toBe("Ines, 09:05");
  expect(caption(2026, 0, 3)).toBe("Ines, 3 Jan");
  expect(caption(2024, 11, 31)).toBe("Ines, 31 Dec 2024");
  expect(authorAndTime("Ines", null, now)).toBe("Ines");
  expect(standardFontCss("doc:PT Serif")).toBe('"PT Serif", serif');
  // The quote inside the name is dropped, so all that follows stays part of the quoted name.
  expect(standardFontCss('Open Sans Serif"; x: url(y)')).toBe('"Open Sans Serif; x: url(y)", sans-serif');
});
