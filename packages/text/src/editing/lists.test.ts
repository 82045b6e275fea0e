/*
 * Checks the list commands by rows of before and after. `edited` turns a marked string into text
 * and offsets and runs one command on them; `marked` writes the result back in the same notation.
 * A null result passes through and means that the command does not apply there.
 */
import { expect, test } from "vitest";
import { indentList, type ListEdit, listBackspace, listEnter, toggleList } from "./lists";

/** The selection is marked with bars; lines are parted by slashes. */
function marked(edit: ListEdit | null): string | null {
  if (!edit) return null;
  const { text, start, end } = edit;
  const selected = start === end ? "|" : `|${text.slice(start, end)}|`;
  return (text.slice(0, start) + selected + text.slice(end)).replaceAll("\n", "/");
}

function edited(typed: string, edit: (text: string, start: number, end: number) => ListEdit | null): string | null {
  const text = typed.replaceAll("/", "\n");
  const start = text.indexOf("|");
  const end = text.lastIndexOf("|");
  // Taking out the first bar shifts the end by one: in `|a/b|` the bars stand at 0 and 4, so the
  // selection runs from 0 to 3. A single bar is a caret and needs no shift.
  return marked(edit(text.replaceAll("|", ""), start, end === start ? end : end - 1));
}

test.each([
  ["1. one|", "1. one/2. |"],
  ["1. o|ne/2. two", "1. o/2. |ne/3. two"],
  ["1|. one", "1. /2. |one"],
  ["  • a/  • |", "  • a/|"],
  ["NOTES/12. a|/13. b/more/1. c", "NOTES/12. a/13. |/14. b/more/1. c"],
  ["plain|", null],
  ["12345. a|", null],
  ["1.a|", null],
])("Enter in %s gives %s", (typed, result) => expect(edited(typed, listEnter)).toBe(result));

test.each([
  ["1. a/2. |/3. c", "1. a/|/1. c"],
  ["1. a|", null],
  ["|1. ", null],
])("Backspace in %s gives %s", (typed, result) => expect(edited(typed, listBackspace)).toBe(result));

test.each([
  ["|a/b|", "numbered", "1. |a/2. b|"],
  ["• |a/• b|", "bullet", "|a/b|"],
  ["• |a/b|", "bullet", "• |a/• b|"],
  ["  a. x|y", "bullet", "  • x|y"],
  ["1. a|", "plain", "a|"],
] as const)("%s as %s is %s", (typed, kind, result) => {
  expect(edited(typed, (text, start, end) => toggleList(text, start, end, kind))).toBe(result);
});

test.each([
  ["1. a/2. b|", 1, "1. a/  a. b|"],
  ["        1. a|", 1, "        a. a|"],
  ["• a|", -1, "• a|"],
  ["a|", 1, null],
] as const)("%s moved by %i is %s", (typed, delta, result) => {
  expect(edited(typed, (text, start, end) => indentList(text, start, end, delta))).toBe(result);
});

test("each level counts by itself, in its own numbers", () => {
  const items = (blanks: string, count: number) => Array<string>(count).fill(`${blanks}1. x`).join("\n");
  const typed = [items("", 2), items("  ", 27), items("    ", 4), "1. x", "plain", "7. x"].join("\n");
  const caret = typed.indexOf("plain");
  // A plain line made plain stays as it is, so only the renumbering shows.
  const markers = toggleList(typed, caret, caret, "plain")
    .text.split("\n")
    .map((line) => line.replace(/ x$/, ""));
  // Letters start over after z, so the 27th item is "a." again. The outer list goes on with 3
  // behind the nested ones, while the list after the plain line begins at 1 despite its 7.
  expect([markers[1], markers[2], markers[27], markers[28]]).toEqual(["2.", "  a.", "  z.", "  a."]);
  expect(markers.slice(-5)).toEqual(["    iii.", "    iv.", "3.", "plain", "1."]);
});
