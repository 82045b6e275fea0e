/*
 * Runs the TrueType reader on one real font from node_modules and on tiny fonts put together in
 * memory, where a case holds little beyond the bytes it is about. The cases go from whole files
 * that are read or refused, through the character map and the font's name, to outlines as PDF path
 * text. A glyph id is the position of the glyph in the list given to makeTrueType.
 */
import { readFileSync } from "node:fs";
import { describe, expect, test } from "vitest";
import { readCmap } from "./cmap";
import { readTrueType } from "./readTrueType";
import { SfntReader } from "./sfnt";
import {
  cmapFormat4,
  cmapFormat12,
  cmapTable,
  compositeGlyph,
  joinBytes,
  makeSfnt,
  makeTrueType,
  simpleGlyph,
  words,
} from "./testFonts";

const BLANK = new Uint8Array(0);
const TRIANGLE = simpleGlyph([
  [0, 0, true],
  [100, 0, true],
  [0, 100, true],
]);

const ascii = (text: string) => Uint8Array.from(text, (char) => char.charCodeAt(0));
/**
 * Path operators end their lines, so "m" counts contours and "l" straight lines.
 */
const count = (text: string, operator: string) => text.split("\n").filter((line) => line.endsWith(operator)).length;

test("reads a whole font as its makers describe it", () => {
  const font = readTrueType(
    readFileSync("node_modules/@expo-google-fonts/inter/700Bold_Italic/Inter_700Bold_Italic.ttf"),
  );
  expect(font).toMatchObject({ postScriptName: "Inter-BoldItalic", unitsPerEm: 2048, weight: 700, fixedPitch: false });
  expect(font.italicAngle).toBeCloseTo(-9.4, 1);
  const letter = font.glyphFor(0x48);
  expect(font.advance(letter)).toBeGreaterThan(1000);
  expect(font.glyphBox(letter)?.[3]).toBe(font.capHeight);
  expect(font.outline(letter)).toMatch(/^[-\d.]+ [-\d.]+ m\n.*\nh$/s);
  expect(font.glyphBox(font.glyphFor(0x20))).toBeNull();
  expect(font.outline(font.glyphFor(0x20))).toBe("");
});

// makeTrueType puts cmap last, so a file that is one byte short breaks that table and no other.
test.each([
  ["a CFF font", makeSfnt({}, ascii("OTTO")), "parseTrueType: a CFF (OTTO) font is not supported"],
  ["another file", ascii("%PDF-1.7 and so on"), "parseTrueType: not a TrueType font"],
  ["an empty file", BLANK, "parseTrueType: not a TrueType font"],
  ["a missing table", makeSfnt({ head: words(0), hhea: words(0) }), "parseTrueType: no maxp table"],
  ["a cut file", makeTrueType({ glyphs: [BLANK] }).subarray(0, -1), "parseTrueType: table cmap runs past the file"],
])("refuses %s", (_, bytes, message) => expect(() => readTrueType(bytes)).toThrow(message));

test("falls back where a table gives no figure", () => {
  // 78 octets end before the capital height field. The ascent and descent differ from the 800 and
  // -200 in hhea, so they show which table was used.
  const os2 = new Uint8Array(78);
  os2.set(words(0, 0, 300), 0);
  os2.set(words(755, -245), 68);
  const font = readTrueType(makeTrueType({ glyphs: [BLANK, BLANK, BLANK], unitsPerEm: 0, tables: { "OS/2": os2 } }));
  expect(font).toMatchObject({ unitsPerEm: 1000, ascent: 755, descent: -245, capHeight: 529, weight: 300 });
  expect(font).toMatchObject({ postScriptName: "Font", italicAngle: 0, bbox: [-10, -200, 900, 800] });
  // One long metric serves all three glyphs; ids outside the font give 0.
  expect([0, 1, 2, 3, -1].map(font.advance)).toEqual([500, 500, 500, 0, 0]);
});

describe("character map", () => {
  const lettersAt = (first: number) => cmapFormat4([first, first + 25, 1 - first]);
  const mapOf = (cmap: Uint8Array) => readCmap(new SfntReader(cmap), { offset: 0, length: cmap.length });
  // Code 0x42 is glyph 7 + 1 = 8 in the format 12 group but 2 in format 4, so the result tells
  // which subtable was read. In the last case 0xFFFF + 20 would wrap to glyph 19, yet that code
  // must stay unmapped.
  test.each([
    ["format 4", cmapTable([3, 1, lettersAt(0x41)]), 0x42, 2],
    ["format 12 before format 4", cmapTable([3, 1, lettersAt(0x41)], [3, 10, cmapFormat12([0x41, 0x42, 7])]), 0x42, 8],
    ["the symbol codes of a font without a Unicode map", cmapTable([3, 0, lettersAt(0xf041)]), 0xf042, 2],
    [
      "no symbol codes beside a Unicode map",
      cmapTable([3, 0, lettersAt(0xf041)], [0, 3, lettersAt(0x41)]),
      0xf042,
      undefined,
    ],
    ["nothing of a Macintosh map alone", cmapTable([1, 0, lettersAt(0x41)]), 0x42, undefined],
    ["no code 0xFFFF in format 4", cmapTable([3, 1, cmapFormat4([0xfff0, 0xffff, 20])]), 0xffff, undefined],
  ])("gives %s", (_, cmap, code, glyph) => expect(mapOf(cmap).get(code)).toBe(glyph));

  test("takes 65,536 codes of a group, and not all that a table claims", () => {
    // Each group claims 100,001 codes. One alone is cut to 65,536, and all seventeen together stop
    // at twice that.
    const groups = Array.from({ length: 17 }, (_, plane) => [plane << 16, (plane << 16) + 100_000, 1] as const);
    expect(mapOf(cmapTable([3, 10, cmapFormat12(groups[0]!)])).size).toBe(65_536);
    expect(mapOf(cmapTable([3, 10, cmapFormat12(...groups)])).size).toBe(131_072);
  });

  test("reads glyph ids through range offsets, and none that the font lacks", () => {
    // The range offset 4 counts from its own place and skips two words, to the list 5, 0, 6, 30.
    // The delta 10 turns 5 and 6 into 15 and 16, a 0 stays 0, and 30 becomes 40, beyond the 20
    // glyphs.
    const subtable = words(4, 0, 0, 4, 0, 0, 0, 0x44, 0xffff, 0, 0x41, 0xffff, 10, 1, 4, 0, 5, 0, 6, 30);
    const glyphs = Array.from({ length: 20 }, () => BLANK);
    const font = readTrueType(makeTrueType({ glyphs, cmap: cmapTable([0, 3, subtable]) }));
    expect([0x41, 0x42, 0x43, 0x44].map(font.glyphFor)).toEqual([15, 0, 16, 0]);
  });
});

test("takes the Windows name before others, without what a PDF name can't hold", () => {
  const mac = ascii("Old");
  const windows = words(...ascii("New Face (Bold)"));
  // Three records of 12 octets follow the 6 of the header, so the strings start at 42. The Windows
  // record stands between two Macintosh ones: neither the first nor the last may win by its place.
  const table = joinBytes(
    words(0, 3, 6 + 36),
    words(1, 0, 0, 6, mac.length, 0),
    words(3, 1, 0x409, 6, windows.length, mac.length),
    words(1, 0, 0, 6, 1, 0),
    mac,
    windows,
  );
  expect(readTrueType(makeTrueType({ glyphs: [BLANK], tables: { name: table } })).postScriptName).toBe("NewFaceBold");
});

describe("outlines", () => {
  // The glyph sits between two triangles, so a component can name 2 for a triangle or 1 for the
  // glyph itself.
  const outlineOf = (glyph: Uint8Array, unitsPerEm = 1000) =>
    readTrueType(makeTrueType({ glyphs: [TRIANGLE, glyph, TRIANGLE], unitsPerEm })).outline(1);

  // Quadratic curves become cubic, with control points two thirds of the way to the old one: from
  // 30 0 by 60 0 to 60 30 gives 50 0 and 60 10. The scaled component takes 100 to 100 × 1.5 + 5 =
  // 155 in x and to 100 × -0.5 - 5 = -55 in y.
  test.each([
    [
      "two points",
      simpleGlyph([
        [10, 20, true],
        [30, 40, true],
      ]),
      "10 20 m\n30 40 l\nh",
    ],
    [
      "control points alone",
      simpleGlyph([
        [0, 0, false],
        [60, 0, false],
        [60, 60, false],
        [0, 60, false],
      ]),
      "30 0 m\n50 0 60 10 60 30 c\n60 50 50 60 30 60 c\n10 60 0 50 0 30 c\n0 10 10 0 30 0 c\nh",
    ],
    [
      "a start off the curve",
      simpleGlyph([
        [30, 30, false],
        [60, 0, true],
        [0, 0, true],
      ]),
      "60 0 m\n0 0 l\n20 20 40 20 60 0 c\nh",
    ],
    [
      "a component that is scaled, then moved",
      compositeGlyph([{ gid: 2, dx: 5, dy: -5, flags: 0x0042, scales: [1.5, -0.5] }]),
      "5 -5 m\n155 -5 l\n5 -55 l\nh",
    ],
    [
      "a component turned by a matrix",
      compositeGlyph([{ gid: 2, flags: 0x0082, scales: [0, 1, -1, 0] }]),
      "0 0 m\n0 100 l\n-100 0 l\nh",
    ],
    [
      "a component placed by point numbers",
      compositeGlyph([{ gid: 2, dx: 1, dy: 2, flags: 0 }]),
      "0 0 m\n100 0 l\n0 100 l\nh",
    ],
  ])("draws %s", (_, glyph, path) => expect(outlineOf(glyph)).toBe(path));

  test("scales to a thousandth of the em", () =>
    expect(outlineOf(TRIANGLE, 2048)).toBe("0 0 m\n48.83 0 l\n0 48.83 l\nh"));

  test("ends composites that hold themselves", () => {
    // Each level draws one triangle and then enters itself, so 8 contours mean 8 levels.
    expect(count(outlineOf(compositeGlyph([{ gid: 2 }, { gid: 1 }])), "m")).toBe(8);
    // A limit on depth alone would let the work grow a hundredfold per level, so the total must be
    // bounded too.
    const hundredfold = [{ gid: 2 }, ...Array.from({ length: 100 }, () => ({ gid: 1 }))];
    expect(count(outlineOf(compositeGlyph(hundredfold)), "m")).toBeLessThan(1024);
  });

  test("fails for a damaged glyph alone", () => {
    // The four octets cut off are the last two y steps. The font still opens, because the outline
    // is read only when asked for.
    const font = readTrueType(makeTrueType({ glyphs: [TRIANGLE, TRIANGLE.subarray(0, -4), TRIANGLE] }));
    expect(() => font.outline(1)).toThrow();
    expect(count(font.outline(2), "l")).toBe(2);
  });
});
