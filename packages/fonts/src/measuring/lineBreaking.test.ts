/*
 * Checks line wrapping and its helpers with measurers that count characters, so a limit reads as a
 * number of columns. Besides the resulting lines, some tests watch the calls to the measurer: how
 * many there are, and which offsets they get.
 */
import { expect, test, vi } from "vitest";
import { breakPieces, keepFittingCompounds, longestFittingPrefix, restoreDashes, wrapText } from "./lineBreaking";

/** Every character is one unit wide; soft hyphens aren't drawn. */
const columns = (text: string) => text.replaceAll("\u00ad", "").length;
const font = { size: 10 };
const wrap = (text: string, limit: number) => wrapText(text, limit, font, columns);

// In the case with limit 5 that ends in "A-12", five characters would put the full stop at the
// start of a line, so the cut goes back to four. The next five end between "A" and the hyphen,
// where no break is allowed, so that cut also moves back by one.
test.each<[string, string, number, string[]]>([
  ["a fitting paragraph as it is", "  a\u00ad b  ", 7, ["  a\u00ad b  "]],
  ["hard breaks of every kind", "one\r\n\rtwo\n", 9, ["one", "", "two", ""]],
  ["a paragraph without a limit", "one two three", 0, ["one two three"]],
  ["at spaces, which it drops", "one two  three four", 7, ["one two", "three", "four"]],
  ["keeping the spaces at both ends", " one two three ", 8, [" one two", "three "]],
  ["a compound that fits whole onto the next line", "see the twenty-one", 10, ["see the", "twenty-one"]],
  ["a long word without parting letters from their marks", "ที่นี่ที่นี่", 5, ["ที่", "นี่", "ที่", "นี่"]],
  ["no sign of several characters", "漢\u{e0100}字👍🏽👍🏽", 4, ["漢\u{e0100}字", "👍🏽", "👍🏽"]],
  ["a longer compound after its dash", "see twenty-seven", 9, ["see", "twenty-", "seven"]],
  ["a soft hyphen that shows where the line ends", "foun\u00adda\u00adtion x", 8, ["foun\u00adda-", "tion x"]],
  ["a word wider than a line", "a 0123456789abc de", 5, ["a", "01234", "56789", "abc", "de"]],
  ["a word cut inside, whose rest takes the next word", "01234567 de", 5, ["01234", "567", "de"]],
  ["characters wider than the line, without empty lines", "ab c", 0.5, ["a", "b", "c"]],
  [
    "no bracket or full stop away from its words",
    "壁の高さは（12.5）である。",
    6,
    ["壁の高さは", "（12.5）", "である。"],
  ],
  ["no full stop or number away from Japanese words", "窓を開ける。図面A-12", 5, ["窓を開け", "る。図面", "A-12"]],
  ["no character in two", "\u{1f3d7}\u{1f3d7}\u{1f3d7}", 3, ["\u{1f3d7}", "\u{1f3d7}", "\u{1f3d7}"]],
])("wraps %s", (_, text, limit, lines) => expect(wrap(text, limit)).toEqual(lines));

test("lines of a million words are measured a few times only", () => {
  const measure = vi.fn(columns);
  const lines = wrapText("wall ".repeat(40_000), 77_777, font, measure);
  // A line of n words is 5n - 1 wide, so 15,555 words make 77,774. The last 8,890 keep their
  // trailing space: 44,450.
  expect(lines.map(({ length }) => length)).toEqual([77_774, 77_774, 44_450]);
  // Measuring after each word would take tens of thousands of long calls; past 1000 characters the
  // words are added in steps that double, then halve.
  expect(measure.mock.calls.filter(([text]) => text.length > 2000).length).toBeLessThan(100);
});

test("keeps a word that fits a line whole, though its hyphenated part would not", () => {
  // An "i" is half a unit wide, so the whole word takes 3.5 and fits, while its first part, shown
  // as "abc-", takes 4.
  const narrowI = (text: string) => columns(text) - text.replace(/[^i]/g, "").length / 2;
  expect(wrapText("to abc\u00adi", 3.5, font, narrowI)).toEqual(["to", "abc\u00adi"]);
});

test("measures styled runs by their place in the whole text", () => {
  const text = "aa\r\nbb cc-dd";
  const measured = vi.fn((piece: string, offset: number) => {
    expect(text.startsWith(piece, offset)).toBe(true);
    return piece.length;
  });
  // The plain measurer gives NaN, which fits no limit, so these lines can only come from the run
  // measurer.
  expect(wrapText(text, 4, font, () => Number.NaN, measured)).toEqual(["aa", "bb", "cc-", "dd"]);
  // "\r\n" counts as two characters: "bb" starts at 4, "cc-" at 7 and "dd" at 10.
  expect(measured).toHaveBeenCalledWith("dd", 10);
});

// A run of dashes breaks only after its last one, a hyphen before a digit is a minus, and a dash
// at the end leaves no empty piece behind.
test.each<[string, string[]]>([
  ["a-b", ["a-", "b"]],
  ["a-1", ["a-1"]],
  ["a--b-", ["a--", "b-"]],
  ["a\u20131", ["a\u2013", "1"]],
  ["a?b", ["a?", "b"]],
  ["a?)b", ["a?)b"]],
  ["", [""]],
])("finds the break points of %j", (word, pieces) => expect(breakPieces(word)).toEqual(pieces));

test("finds the longest part that fits with few measurements", () => {
  const fits = vi.fn((prefix: string) => prefix.length <= 700);
  expect(longestFittingPrefix("x".repeat(5000), fits)).toBe(700);
  // Doubling from 1 to 1024 takes 11 calls, and halving the gap between 512 and 1024 takes 9 more.
  expect(fits.mock.calls.length).toBeLessThan(25);
});

test("holds the dashes of compounds that fit, and gives them back", () => {
  const text = "twenty-one a\u2013b co\u00adop some-very-long-word\nx-1";
  const held = keepFittingCompounds(text, 12, font, columns);
  // An en dash stays and gets a mark after it, while the other two dashes are replaced. The long
  // compound is wider than 12 and "x-1" is a single piece, so neither changes.
  expect(held).toBe("twenty\u2011one a\u2013\ufeffb co\u2060op some-very-long-word\nx-1");
  expect(restoreDashes(held)).toBe(text);
});
