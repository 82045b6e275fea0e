/*
 * Checks the way from placed runs to finished text, character boxes and line data, with each case
 * going through `buildPageText`. By the boxes expected here, a plain test character is 6 units
 * wide and reaches from 2 below its baseline to 8 above. With the default options a gap above 1.8
 * units is therefore a space, one above 24 cuts the line, and runs of height 10 may lie up to 5
 * apart in height and still share a line.
 */
import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { describe, expect, test } from "vitest";
import { testLines, testRun } from "../testRuns";
import { buildPageText } from "./buildPageText";
import { characterQuad } from "./characterBoxes";
import { INSERTED_SPACE, LINE_BREAK } from "./pageText";

/**
 * Held in reading order, so index 0 is the letter that stands furthest right on the page.
 */
const HEBREW = "שלום";

/** The box of one character, rounded, as x1, y1, x2, y2. */
function boxAt(pageText: ReturnType<typeof buildPageText>, index: number): number[] {
  const { x1, y1, x2, y2 } = rectFromQuad(characterQuad(pageText, index));
  // Adding 0 turns a rounded -0 into 0, since `toEqual` tells the two apart.
  return [x1, y1, x2, y2].map((number) => Math.round(number * 100) / 100 + 0);
}

describe("the text of a page", () => {
  // `door` ends at 24, so `way` at 25.7 leaves 1.7 and joins, at 25.9 leaves 1.9 and gets a space,
  // and at 49 leaves 25 and starts a line. The narrow columns are 10 apart, which cuts them
  // because a file's line end with the next run right below lowers the limit to 9. `26` and `Tax`
  // are 10 apart too, but the run after `26` lies above it, so 24 holds. `A-301` first draws both
  // texts beside it into its band, and they part again after the cut.
  test.each([
    ["runs with a narrow gap are one word", [testRun("door", 0, 0), testRun("way", 25.7, 0)], "doorway"],
    ["a wider gap is a space", [testRun("door", 0, 0), testRun("way", 25.9, 0)], "door way"],
    ["a gap next to a blank adds none", [testRun("door ", 0, 0), testRun("way", 40, 0)], "door way"],
    ["a gap above four characters starts another line", [testRun("door", 0, 0), testRun("way", 49, 0)], "door\nway"],
    ["text drawn twice counts once", [testRun("door", 0, 0), testRun("door", 1, 1)], "door"],
    ["the same word again further on stays", [testRun("door", 0, 0), testRun("door", 30, 0)], "door door"],
    [
      "small characters are raised and lowered within a line",
      [
        testRun("CO", 0, 0),
        testRun("2", 12, -3, { height: 7 }),
        testRun("kg/m", 22, 0),
        testRun("3", 46, 4, { height: 7 }),
      ],
      "CO2 kg/m3",
    ],
    ["lines come from the top", [testRun("low", 0, 0), testRun("high", 0, 50)], "high\nlow"],
    ["turned text follows", [testRun("up", 0, 0, { matrix: [0, 10, -10, 0, 0, 0] }), testRun("b", 50, 9)], "up\nb"],
    ["blank runs alone are no text", [testRun(" ", 0, 0), testRun("  ", 50, 50)], ""],
    [
      "columns are read one after the other",
      [...testLines("a 1\na 2\na 3"), ...testLines("b 1\nb 2", 90)],
      "a 1\na 2\na 3\nb 1\nb 2",
    ],
    [
      "narrow columns are told by the file's own lines",
      [
        testRun("left 1", 0, 0, { endOfLine: true }),
        testRun("left 2", 0, -12, { endOfLine: true }),
        testRun("left 3", 0, -24, { endOfLine: true }),
        testRun("right 1", 46, 0),
        testRun("right 2", 46, -12),
      ],
      "left 1\nleft 2\nleft 3\nright 1\nright 2",
    ],
    [
      "a line that was drawn in parts stays one",
      [testRun("26", 0, 0, { endOfLine: true }), testRun("8", 0, 90), testRun("Tax", 22, 0)],
      "8\n26 Tax",
    ],
    [
      "a sheet's number is no part of the note beside it",
      [
        testRun("See notes", 0, 0, { endOfLine: true }),
        testRun("A-101", 100, 0, { height: 40, matrix: [40, 0, 0, 40, 100, 0], width: 120 }),
      ],
      "See notes\nA-101",
    ],
    [
      "a tall text joins no lines that stand far from it",
      [
        testRun("Site plan", 0, 100),
        testRun("Scale 1:200", 0, 85),
        testRun("A-301", 900, 95, { height: 50, matrix: [50, 0, 0, 50, 900, 95] }),
      ],
      "Site plan\nScale 1:200\nA-301",
    ],
    [
      "unplaced runs are left out",
      [testRun("x", Number.NaN, 0), testRun("y", 0, 0, { matrix: [0, 0, 0, 9, 0, 0] })],
      "",
    ],
  ])("%s", (_, runs, text) => expect(buildPageText(0, runs).text).toBe(text));

  test("knows where each character came from and where it stands", () => {
    // An all-zero matrix gives the run no place, yet its two units still count in `glyphs`, which
    // is why `a` comes from 2 and not 0.
    const flat = testRun("??", 0, 0, { matrix: [0, 0, 0, 0, 0, 0] });
    const pageText = buildPageText(3, [flat, testRun("ab", 10, 20), testRun("😀c", 40, 20), testRun("d", 10, 0)]);
    expect(pageText.text).toBe("ab 😀c\nd");
    expect([...pageText.glyphs]).toEqual([2, 3, INSERTED_SPACE, 4, 5, 6, LINE_BREAK, 7]);
    expect(boxAt(pageText, 1)).toEqual([16, 18, 22, 28]);
    // The inserted space has no box of its own and takes that of `b` before it.
    expect(boxAt(pageText, 2)).toEqual(boxAt(pageText, 1));
    // Index 4 is the second UTF-16 unit of the emoji; both units carry the box of the whole
    // character.
    expect(boxAt(pageText, 4)).toEqual([40, 18, 46, 28]);
    // The break at index 6 belongs to neither line: the first ends before it and the second starts
    // after it.
    expect(pageText.lines.map(({ start, end, flow, paragraph }) => [start, end, flow, paragraph])).toEqual([
      [0, 6, 0, 0],
      [7, 8, 0, 0],
    ]);
    expect(pageText.words.map(({ start, end, line }) => [start, end, line])).toEqual([
      [0, 2, 0],
      [3, 6, 0],
      [7, 8, 1],
    ]);
    expect(pageText.rtlChars).toBeUndefined();
  });

  test("uses the font's own height, and shares a width out by default when advances are missing", () => {
    const plain = { advances: undefined, ascent: 1, descent: -0.3 };
    // The default weights are 0.25 for `i` and 0.85 for `m`, so a width of 11 is shared out as 2.5
    // and 8.5.
    const pageText = buildPageText(0, [testRun("im", 0, 0, { ...plain, width: 11 })]);
    expect(boxAt(pageText, 0)).toEqual([0, -3, 2.5, 10]);
    expect(boxAt(pageText, 1)).toEqual([2.5, -3, 11, 10]);
  });

  test("centres the characters of vertical text on its column", () => {
    const pageText = buildPageText(0, [testRun("縦書", 50, 100, { direction: "ttb", width: 20 })]);
    expect(pageText.lines[0].angle).toBe(270);
    // Each character takes 10 of the 20 units downwards from 100, so the second spans 90 to 80,
    // and its width of 10 lies evenly around x = 50.
    expect(boxAt(pageText, 1)).toEqual([45, 80, 55, 90]);
  });
});

describe("text from right to left", () => {
  test("is laid out from the right", () => {
    const pageText = buildPageText(0, [testRun(HEBREW, 0, 0, { direction: "rtl" })]);
    expect(pageText).toMatchObject({ text: HEBREW, lines: [{ rtl: true, angle: 180 }] });
    expect(pageText.lines[0].mixed).toBeUndefined();
    expect(boxAt(pageText, 0)).toEqual([18, -2, 24, 8]);
    expect([...pageText.rtlChars!]).toEqual([1, 1, 1, 1]);
  });

  test("marks Latin letters of a right-to-left run too", () => {
    const pageText = buildPageText(0, [testRun("abc", 0, 0, { direction: "rtl" })]);
    expect(boxAt(pageText, 0)).toEqual([12, -2, 18, 8]);
    expect([...pageText.rtlChars!]).toEqual([1, 1, 1]);
  });

  test("keeps words whole around vowel marks that were drawn on their own", () => {
    const rtl = { direction: "rtl" } as const;
    // The mark has no width and stands at 8, inside the letter that spans 4 to 10. Measured from
    // the mark, the next letter at 10 would seem 2 units away, enough for a space, though the
    // letters touch.
    const mark = testRun("\u05b8", 8, 0, { ...rtl, width: 0 });
    expect(buildPageText(0, [testRun("ל", 4, 0, rtl), mark, testRun("ש", 10, 0, rtl)]).text).toBe("ש\u05b8ל");
  });

  test("reads letters that were drawn one by one, though blanks lie over them and digits outnumber them", () => {
    const letters = [...HEBREW].map((letter, index) => testRun(letter, 54 - 6 * index, 0, { direction: "rtl" }));
    // The blank spans 36 to 60, over all four letters, and is dropped because the next run starts
    // before its middle. The five digits don't count towards the line's direction, so four letters
    // decide it.
    const runs = [...letters, testRun(" ", 36, 0, { width: 24 }), testRun("12345", 0, 0)];
    expect(buildPageText(0, runs).text).toBe(`${HEBREW} 12345`);
  });

  test("turns brackets back to the typed ones where the file holds them as they are drawn", () => {
    const rtl = { direction: "rtl" } as const;
    // Here no right-to-left run holds a bracket, so the single ones are taken as drawn and turned;
    // in `typed` the Hebrew run holds one, so all stay as they are.
    const drawn = [testRun("(", 0, 0), testRun("15", 6, 0), testRun(")", 18, 0), testRun(`${HEBREW} `, 24, 0, rtl)];
    const typed = [testRun(")", 0, 0), testRun("15", 6, 0), testRun(`${HEBREW} (`, 18, 0, rtl)];
    expect([drawn, typed].map((runs) => buildPageText(0, runs).text)).toEqual(Array(2).fill(`${HEBREW} (15)`));
  });

  test("puts the runs of a mixed line into reading order", () => {
    const rtl = { direction: "rtl" } as const;
    const pageText = buildPageText(0, [testRun(HEBREW, 0, 0, rtl), testRun("15", 30, 0), testRun(HEBREW, 48, 0, rtl)]);
    expect(pageText.text).toBe(`${HEBREW} 15 ${HEBREW}`);
    expect(pageText.lines).toMatchObject([{ rtl: true, mixed: true }]);
    // Both words are equal, so only the box shows that the right one, from 48 to 72, is read
    // first.
    expect(boxAt(pageText, 0)[0]).toBe(66);
  });
});
