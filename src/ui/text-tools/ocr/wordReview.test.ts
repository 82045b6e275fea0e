/*
 * Checks the word review without a dialog or a drawing: the order of the list, what edits make of
 * recognised and of saved words, and the case of suggestions. Each test passes small made-up words
 * through the functions and compares the plain results.
 */
import { cleanWord, reviewedWords, reviewListOf } from "@app/commands/ocr/reviewList";
import type { OcrWord } from "@quorvel/text/ocr/textLayer";
import { expect, test } from "vitest";
import { suggestionFor } from "./reviewSpelling";
import { savedTextCorrections, unknownWords } from "./savedText";

const word = (text: string, conf: number): OcrWord => ({ text, x: 1, y: 2, dx: 1, dy: 0, width: 9, size: 8, conf });

test("the least sure words come first; edits change the text alone, and emptied words are left out", () => {
  const listed = reviewListOf(
    new Map([
      [0, [word("Tlie", 40), word("door", 96)]],
      [2, [word("|", 31.2)]],
    ]),
  );
  expect(listed.map(({ text, confidence }) => `${text} ${confidence}`)).toEqual(["| 31", "Tlie 40", "door 96"]);
  // Ids follow the pages, not the sorted list: 0 is "Tlie" and 2 is "|", though "|" is listed
  // first. Emptying it takes its whole page out of the result.
  const edits = new Map([
    [0, " The\n"],
    [2, " "],
  ]);
  expect([...reviewedWords(listed, edits)]).toEqual([[0, [word("The", 40), word("door", 96)]]]);
  expect(cleanWord(`a\u0000b${"x".repeat(99)}`)).toHaveLength(80);
});

test("saved words are corrected with the signs around them, each in its place", () => {
  const texts = [
    { page: 0, text: "teh, and teh," },
    { page: 1, text: "(wrod-teh) fine" },
  ];
  const listed = unknownWords(texts, new Set(["teh", "wrod"]));
  expect(listed.map(({ id, page, text }) => `${id} ${page} ${text}`)).toEqual([
    "0 0 teh",
    "1 0 teh",
    "2 1 wrod",
    "3 1 teh",
  ]);
  // The blank edit leaves the first "teh," alone, so just the one at place 1 is corrected.
  const edits = new Map([
    [0, " "],
    [1, "the"],
    [2, "word"],
    [3, "the"],
  ]);
  // Corrections are gathered from the last word back, so page 1 comes out first and has to be
  // sorted.
  expect([...savedTextCorrections(listed, edits)].sort(([a], [b]) => a - b)).toEqual([
    [0, [{ from: "teh,", to: "the,", place: 1 }]],
    [1, [{ from: "(wrod-teh)", to: "(word-the)", place: 0 }]],
  ]);
});

test.each([
  ["RECIEVE", "receive", "RECEIVE"],
  ["Recieve", "receive", "Receive"],
  ["recieve", "receive", "receive"],
  ["door", "Door", null],
  ["door", undefined, null],
])("for %s the dictionary's %s becomes %s", (typed, better, shown) => expect(suggestionFor(typed, better)).toBe(shown));
