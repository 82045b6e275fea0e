/*
 * Checks the path from characters to display order: code points become classes, classes become
 * levels, and levels become an order of places. Level cases run through `levelsOf`, which joins
 * the real class lookup to `bidiLevels`, so a wrong class can fail a level test too. Direction
 * counting and mirroring are tested apart from levels.
 */
import { describe, expect, test } from "vitest";
import { type BidiClass, bidiClassOf } from "./bidiClass";
import { bidiLevels } from "./levels";
import { mirrorChar, mirrorText } from "./mirror";
import { visualOrder } from "./order";
import { hasRtlText, textDirection } from "./textDirection";

const SHIN = "\u05e9";
const ALEF = "\u0627";

/**
 * Returns one digit for each code point, not for each UTF-16 unit. Levels of 10 or more would run
 * together, so expected results must stay below that.
 */
function levelsOf(text: string, paragraphLevel: number, options: { brackets?: boolean; lineEnd?: boolean } = {}) {
  const codePoints = Array.from(text, (char) => char.codePointAt(0)!);
  const { brackets = true, lineEnd } = options;
  const levels = bidiLevels(codePoints.map(bidiClassOf), paragraphLevel, {
    ...(brackets && { codePoints }),
    ...(lineEnd !== undefined && { lineEnd }),
  });
  return [...levels].join("");
}

test.each<[string, BidiClass]>([
  ["7", "EN"],
  ["\u0667", "AN"],
  ["\u06f7", "EN"],
  ["-", "ES"],
  ["\u00a0", "CS"],
  ["\u20ac", "ET"],
  ["\u0301", "NSM"],
  [SHIN, "R"],
  ["\u{1e900}", "R"],
  [ALEF, "AL"],
  ["\u4e2d", "L"],
  ["\u2029", "B"],
  ["\u2003", "WS"],
  ["\u060c", "ON"],
  ["\u2068", "FSI"],
])("%j is %s", (char, name) => expect(bidiClassOf(char.codePointAt(0)!)).toBe(name));

describe("levels", () => {
  // Worked through for the shin, space, "1,2%" and space case at level 0: the comma and percent
  // sign join the digits at level 2, the first space lies between two right-to-left neighbours and
  // gets 1, and the trailing space is reset to 0.
  test.each([
    ["abc", 0, "000"],
    [SHIN + SHIN, 0, "11"],
    [`${ALEF}12`, 0, "122"],
    [`${SHIN} 1,2% `, 0, "1122220"],
    [`a${SHIN}\t${SHIN}b`, 1, "21112"],
    // Brackets follow what they hold, whichever form of the angle brackets is used.
    [`${SHIN}a(b)`, 1, "12222"],
    [`a\u2329b\u3009${SHIN}`, 1, "22221"],
    [`a\u298db\u2990${SHIN}`, 1, "22221"],
    [`${ALEF}\u061f b`, 0, "1100"],
    // An isolate without an end holds the rest of the text.
    [`a\u2067b ${SHIN}`, 0, "00211"],
    [`\u2069${SHIN}`, 0, "01"],
    // Embeddings beyond the deepest level are counted, so that their ends close nothing else.
    [`${"\u202b".repeat(70)}${"\u202c".repeat(69)}${SHIN}\u202ca`, 0, `${"0".repeat(139)}110`],
  ])("%j in a paragraph of level %s", (text, level, levels) => expect(levelsOf(text, level)).toBe(levels));

  test("without code points brackets are plain neutrals", () => {
    expect(levelsOf(`${SHIN}(a)`, 0)).toBe("1000");
    // The opening bracket stands between two shins and turns right to left, while the closing one
    // follows "a" and stays at 0. With code points, the "a" inside would put both at 0.
    expect(levelsOf(`${SHIN}(${SHIN}a)`, 0, { brackets: false })).toBe("11100");
  });

  test("blanks keep the level of their text where the line goes on", () => {
    expect(levelsOf(`${SHIN} `, 0)).toBe("10");
    expect(levelsOf(`a${SHIN} `, 1, { lineEnd: false })).toBe("211");
    // The space has "L" before it and the end of a level 1 sequence, which counts as "R", after
    // it. They disagree, so it takes the level's own direction.
    expect(levelsOf("a ", 1, { lineEnd: false })).toBe("21");
  });
});

test("orders runs from the highest level down", () => {
  // Level 2 first swaps places 2 and 3, then level 1 reverses places 1 to 4, which restores 2 and
  // 3 to their reading order.
  expect(visualOrder([0, 1, 2, 2, 1, 0])).toEqual([0, 4, 2, 3, 1, 5]);
  expect(visualOrder([0, 2, 2])).toEqual([0, 1, 2]);
});

test("tells a text's direction by its letters and digits", () => {
  // The last text has two letters each way, and a tie counts as left to right.
  expect([textDirection("123"), textDirection(" - "), textDirection(`${SHIN}${ALEF}ab`)]).toEqual(["ltr", null, "ltr"]);
  expect(textDirection(`${SHIN}${ALEF}\u0661ab`)).toBe("rtl");
  // U+10840 is recognised by its high surrogate alone; that of the emoji is outside the tested
  // range.
  expect([`a${SHIN}`, "a\u{10840}", "a\u2067", "a\u4e2d\u{1f600}"].map(hasRtlText)).toEqual([true, true, true, false]);
});

test("mirrors brackets and their like", () => {
  const mirrored = Array.from("(a\u00bb\u2264", (char) => String.fromCodePoint(mirrorChar(char.codePointAt(0)!)));
  expect(mirrored.join("")).toBe(")a\u00ab\u2265");
  expect(mirrorText("(\u{1f600}\n\u2264")).toBe(")\u{1f600}\n\u2265");
});
