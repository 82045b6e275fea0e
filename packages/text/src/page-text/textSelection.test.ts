/*
 * Checks how points and boxes on a page become text ranges and how ranges become boxes again, on
 * small pages built from runs at known places. Pointer cases go through the selecting functions,
 * markup cases through quads. Both mostly compare the text that textOfRange gives, so a change in
 * copying can fail them too. Cases that need other gaps, directions or characters build their own
 * page.
 */
import type { Point, Quad } from "@quorvel/core/geometry/geometry";
import { quadFromRect, rectFromQuad } from "@quorvel/core/geometry/quad";
import type { TextRun } from "@quorvel/viewer/document/textRun";
import { describe, expect, test } from "vitest";
import { buildPageText } from "./building/buildPageText";
import type { TextRange } from "./building/pageText";
import { testLines, testRun } from "./testRuns";
import { glyphAt, isOverText } from "./text-selection/hitTesting";
import { adjustSelection, rangeFromQuads, textDirectionAt } from "./text-selection/quadRanges";
import { rangeQuads } from "./text-selection/rangeQuads";
import { extendSelection, selectByClicks, textRangeBetween } from "./text-selection/selecting";
import { textOfRange } from "./textSelection";

const HEBREW = "שלום";

/** Characters are 6 wide; the lines lie at y 700 and 688, the lone word at 600. */
const NOTES = buildPageText(0, [...testLines("Hello big world\nsecond line"), testRun("alone", 0, 600)]);
const EMPTY = buildPageText(0, []);

/**
 * The usual y of 703 lies inside the first line, whose boxes reach from 698 to 708.
 */
const at = (x: number, y = 703): Point => ({ x, y });
/**
 * Passes null and undefined through, so a case that selects nothing can expect null itself.
 */
const textOf = (range: TextRange | null | undefined, pageText = NOTES) => range && textOfRange(pageText, range);

function boxesOf(quads: readonly Quad[]): number[][] {
  return quads.map((quad) => Object.values(rectFromQuad(quad)).map((number) => Math.round(number * 100) / 100));
}

function highlight(text: string, pageText = NOTES): Quad[] {
  const start = pageText.text.indexOf(text);
  return rangeQuads(pageText, { page: 0, start, end: start + text.length });
}

describe("selecting with the pointer", () => {
  // x 38 is in the left half of the b (36 to 42), so the caret goes before it; x 35 on the second
  // line puts it behind the d. A drag needs just one end near the text: (20, 650) is far off but
  // still counts as the place after "sec".
  test.each([
    ["a drag past both ends of a line", at(-5), at(200), 1, "Hello big world"],
    ["a drag over two lines", at(38), at(35, 691), 1, "big world\nsecond"],
    ["a drag back", at(30), at(0), 1, "Hello"],
    ["a drag that starts off the text", at(20, 650), at(61), 1, "world\nsec"],
    ["a drag that stays off the text", at(300, 650), at(400, 640), 1, null],
    ["a drag that doesn't move", at(10), at(10), 1, null],
    ["a double click", at(40), at(40), 2, "big"],
    ["a double click dragged to another word", at(40), at(10, 691), 2, "big world\nsecond"],
    ["a double click on a space", at(33), at(33), 2, null],
    ["a triple click", at(40), at(40), 3, "Hello big world\nsecond line"],
    ["a triple click off the text", at(300), at(300), 3, null],
  ])("%s", (_, anchor, point, clicks, text) => {
    expect(textOf(selectByClicks(NOTES, anchor, point, clicks))).toBe(text);
  });

  // x 2 is in character 0 and moves the start there, x 85 is in character 14 and moves the end to
  // 15, and x 300 hits nothing.
  test.each([
    [at(2), "Hello big"],
    [at(85), "big world"],
    [at(300), "big"],
  ])("a shift-click at %o grows the selection", (point, text) => {
    expect(textOf(extendSelection(NOTES, { page: 0, start: 6, end: 9 }, point))).toBe(text);
  });

  test("finds the character under the pointer", () => {
    expect(glyphAt(NOTES, at(8))).toBe(1);
    expect(glyphAt(NOTES, at(-1))).toBe(-1);
    expect([isOverText(NOTES, at(-1)), isOverText(NOTES, at(-3))]).toEqual([true, false]);
  });

  test("never cuts a character of two units", () => {
    // The emoji takes units 1 and 2, so an end at 2 would split it. A start dragged far past the
    // end still leaves it whole.
    const pageText = buildPageText(0, [testRun("a😀", 0, 700)]);
    expect(textOf(extendSelection(pageText, { page: 0, start: 0, end: 1 }, at(9)), pageText)).toBe("a😀");
    const moved = adjustSelection(pageText, highlight("a😀", pageText), "start", at(100));
    expect(textOf(moved?.range, pageText)).toBe("😀");
  });
});

describe("text from right to left", () => {
  const rtl: Partial<TextRun> = { direction: "rtl" };
  const plain = buildPageText(0, [testRun(HEBREW, 0, 700, rtl)]);
  const mixed = buildPageText(0, [testRun("abcdefgh", 0, 700), testRun(HEBREW, 49, 700, rtl)]);

  test("is selected in reading order", () => {
    // The first letter is the rightmost, from 18 to 24. x 11 is in the right half of the third
    // one, so the caret stays before that and two letters are selected.
    expect(textOf(textRangeBetween(plain, at(24), at(11)), plain)).toBe(HEBREW.slice(0, 2));
    // The caret goes after a letter in whose left half the pointer is.
    expect(textOf(textRangeBetween(mixed, at(72), at(68)), mixed)).toBe(HEBREW[0]);
    expect(textOf(textRangeBetween(mixed, at(0), at(72)), mixed)).toBe("abcdefgh");
  });

  test("gives text markups their direction", () => {
    const quads = rangeQuads(mixed, { page: 0, start: 0, end: mixed.text.length });
    expect([textDirectionAt(mixed, quads), textDirectionAt(mixed, quads, "end")]).toEqual(["ltr", "rtl"]);
    expect(textDirectionAt(plain, highlight(HEBREW, plain))).toBe("rtl");
    expect(textDirectionAt(EMPTY, quads)).toBe("ltr");
  });
});

test("turned signs of vertical lines are copied as they were typed", () => {
  const pageText = buildPageText(0, [testRun("﹁壁﹂︵三︶︒", 0, 700)]);
  expect(textOf({ page: 0, start: 0, end: 7 }, pageText)).toBe("「壁」（三）。");
});

describe("boxes", () => {
  test("join on a line, but not over wide gaps or between lines", () => {
    // The gap of 7 before the c is bridged, the gap of 8.5 before the d isn't. The end of 99 lies
    // past the text.
    const gapped = buildPageText(0, [testRun("ab", 0, 700), testRun("c", 19, 700), testRun("d", 33.5, 700)]);
    expect(boxesOf(rangeQuads(gapped, { page: 0, start: 0, end: 99 }))).toEqual([
      [0, 698, 25, 708],
      [33.5, 698, 39.5, 708],
    ]);
    expect(boxesOf(highlight("world\nsecond"))).toEqual([
      [60, 698, 90, 708],
      [0, 686, 36, 696],
    ]);
  });

  test("of turned text join too", () => {
    const [cos, sin] = [Math.cos(0.5) * 10, Math.sin(0.5) * 10];
    const turned = buildPageText(0, [testRun("turned text", 50, 50, { matrix: [cos, sin, -sin, cos, 50, 50] })]);
    const quads = rangeQuads(turned, { page: 0, start: 0, end: 11 });
    expect(quads).toHaveLength(1);
    // Eleven characters of 0.6 times the font size are 6.6 sizes long; their x part is about 57.9.
    expect(quads[0][1].x - quads[0][0].x).toBeCloseTo(6.6 * cos);
  });

  test("give back the text that they cover", () => {
    expect(textOf(rangeFromQuads(NOTES, highlight("world\nsecond")))).toBe("world\nsecond");
    const box = quadFromRect({ x1: 0, y1: 600, x2: 12, y2: 608 });
    // Without width it covers no character, so it neither widens the range of the other box nor
    // gives one alone.
    const flat = quadFromRect({ x1: 0, y1: 0, x2: 0, y2: 900 });
    expect(textOf(rangeFromQuads(NOTES, [flat, box]))).toBe("al");
    expect(rangeFromQuads(NOTES, [flat])).toBeNull();
    expect(rangeFromQuads(NOTES, Array(2049).fill(box))).toBeNull();
  });

  // An edge dragged past the other one leaves one character: the end at x 0 keeps the b, the start
  // at x 90 the g.
  test.each([
    ["end", at(92), "big world"],
    ["end", at(58), "big"], // not the space before the next word
    ["end", at(0), "b"],
    ["start", at(0), "Hello big"],
    ["start", at(28), "big"],
    ["start", at(90), "g"],
  ] as const)("move their %s to %o", (which, point, text) => {
    const moved = adjustSelection(NOTES, highlight("big"), which, point);
    expect(textOf(moved?.range)).toBe(text);
    expect(moved?.quads).toEqual(highlight(text));
  });
});

test("copies Arabic as plain letters, without characters that the font doesn't tell", () => {
  // The zero is dropped and the ligature at the end becomes two letters, so three units still give
  // three letters.
  const pageText = buildPageText(0, [testRun("\ufecb\0\ufefb", 0, 0, { direction: "rtl" })]);
  expect(textOf({ page: 0, start: 0, end: 3 }, pageText)).toBe("\u0639\u0644\u0627");
});
