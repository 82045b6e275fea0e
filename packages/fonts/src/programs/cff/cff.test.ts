/*
 * Builds tiny CFF programs byte by byte and checks what the readers take from them: characters by
 * glyph for name-keyed programs, ordering and CIDs for CID-keyed ones, and the CFF table inside an
 * OpenType file. `makeCff` joins a header, INDEX structures, a charset and a mere glyph count, so
 * the glyphs have no outlines. Input that is damaged or of another kind must give null.
 */
import { describe, expect, test } from "vitest";
import { joinBytes, makeSfnt, words } from "../truetype/testFonts";
import { glyphNameToUnicode, STANDARD } from "./glyphNames";
import { cffCids, cffOrdering, readOpenTypeCff, tryParseCff } from "./readCff";

const ascii = (text: string) => Uint8Array.from(text, (char) => char.charCodeAt(0));
/**
 * A DICT integer that takes five bytes whatever its value, for values up to 65,535. `makeCff`
 * relies on this fixed width.
 */
const long = (value: number) => [29, 0, 0, value >> 8, value & 0xff];

/**
 * An INDEX with two-byte offsets, which count from 1 and include the end of the last element:
 * lengths 3 and 2 give 1, 4, 6. An empty one is its count alone.
 */
function index(...elements: readonly Uint8Array[]): Uint8Array {
  if (elements.length === 0) return words(0);
  const offsets = [1];
  for (const element of elements) offsets.push(offsets[offsets.length - 1]! + element.length);
  return joinBytes(words(elements.length), Uint8Array.of(2), words(...offsets), ...elements);
}

interface TestCff {
  readonly glyphs: number;
  readonly strings?: readonly string[];
  /** A predefined charset by its number, or a whole charset. */
  readonly charset?: number | Uint8Array;
  /** DICT bytes before the offsets, such as a ROS operator. */
  readonly dict?: readonly number[];
}

function makeCff({ glyphs, strings = [], charset = 0, dict = [] }: TestCff): Uint8Array {
  const build = (charsetAt: number, glyphsAt: number) =>
    joinBytes(
      Uint8Array.of(1, 0, 4, 2),
      index(ascii("Face")),
      index(Uint8Array.of(...dict, ...long(charsetAt), 15, ...long(glyphsAt), 17)),
      index(...strings.map(ascii)),
    );
  // The offsets stand inside the part whose length they depend on, so it is built once with zeros
  // to measure it and again with the real values.
  const end = build(0, 0).length;
  const custom = typeof charset === "number" ? new Uint8Array(0) : charset;
  // A predefined charset goes in as its number in place of an offset. A charset of its own lies at
  // `end`, and the glyph count follows it.
  return joinBytes(build(typeof charset === "number" ? charset : end, end + custom.length), custom, words(glyphs));
}

/**
 * String numbers below 391 are the standard ones, so 391 and 392 name the first two of `strings`:
 * registry and ordering.
 */
const ROS = [...long(391), ...long(392), 139, 12, 30];
/**
 * Ranges of a first CID and the number that follow it: 10 to 12, then from 700. The last range is
 * longer than needed; with glyph 0, five glyphs end at 700.
 */
const JAPANESE = {
  glyphs: 5,
  strings: ["Adobe", "Japan1"],
  dict: ROS,
  charset: joinBytes(Uint8Array.of(2), words(10, 2, 700, 9)),
};

test("lists the standard names in their order", () => {
  const rows = [1, 8, 65, 99, 104, 109, 124, 152, 166, 228].map((id) => Object.values(STANDARD.get(id)!));
  expect(STANDARD.size).toBe(228);
  expect(rows).toEqual([
    ["space", 0x20],
    ["quoteright", 0x2019],
    ["quoteleft", 0x2018],
    ["fraction", 0x2044],
    ["quotesingle", 0x27],
    ["fi", 0xfb01],
    ["grave", 0x60],
    ["mu", 0xb5],
    ["minus", 0x2212],
    ["zcaron", 0x17e],
  ]);
});

test.each([
  ["uni0041", 0x41],
  ["u1F600", 0x1f600],
  ["Aacute", 0xc1],
  ["Euro", 0x20ac],
  ["dcroat", 0x111],
  ["scommaaccent", 0x219],
  ["lessequal", 0x2264],
  ["uni1F600", null],
  ["uniD800", null],
  ["u110000", null],
  ["uni00e9", null],
  ["a.alt", null],
])("names %s", (name, codePoint) => expect(glyphNameToUnicode(name)).toBe(codePoint));

describe("name-keyed programs", () => {
  test("take the standard charset", () => {
    const characters = tryParseCff(makeCff({ glyphs: 300 }));
    expect(characters?.size).toBe(228);
    expect(characters?.get(34)).toBe(0x41);
  });

  test("take names of their own", () => {
    // Names glyphs 1 to 5 in turn. Glyph 1 is the standard "A" and glyph 2 is "uni0416"; the other
    // three names give no character and are left out.
    const charset = joinBytes(Uint8Array.of(0), words(34, 391, 392, 300, 393));
    const strings = ["uni0416", "a.alt", `uni${"0".repeat(62)}`];
    expect([...tryParseCff(makeCff({ glyphs: 6, strings, charset }))!]).toEqual([
      [1, 0x41],
      [2, 0x416],
    ]);
  });

  // Each row spoils one thing: 49 operands are one more than a DICT may hold, and the offsets 1,
  // 9, 2 run backwards.
  test.each([
    ["another major version", Uint8Array.of(2, ...makeCff({ glyphs: 9 }).subarray(1))],
    ["an expert charset", makeCff({ glyphs: 9, charset: 1 })],
    ["one glyph", makeCff({ glyphs: 1 })],
    ["a charset that is cut off", makeCff({ glyphs: 99, charset: Uint8Array.of(1) })],
    ["too many operands", makeCff({ glyphs: 9, dict: [...Array(49).fill(139), 0] })],
    ["a byte without meaning", makeCff({ glyphs: 9, dict: [255, 0] })],
    [
      "offsets that go back",
      joinBytes(Uint8Array.of(1, 0, 4, 2), words(2), Uint8Array.of(1, 1, 9, 2), new Uint8Array(40)),
    ],
    ["a CID-keyed program", makeCff(JAPANESE)],
  ])("give nothing for %s", (_, bytes) => expect(tryParseCff(bytes)).toBeNull());
});

test("CID-keyed programs tell their ordering and CIDs", () => {
  expect(cffOrdering(makeCff(JAPANESE))).toBe("Japan1");
  expect(cffCids(makeCff(JAPANESE))).toEqual([0, 10, 11, 12, 700]);
  // With a predefined charset, even a CID-keyed program yields no CIDs.
  expect(cffCids(makeCff({ ...JAPANESE, charset: 0 }))).toBeNull();
  expect(cffOrdering(makeCff({ glyphs: 9 }))).toBeNull();
  expect(cffCids(makeCff({ glyphs: 9 }))).toBeNull();
});

test("unwraps the CFF table of an OpenType file", () => {
  const cff = makeCff({ glyphs: 9 });
  const file = makeSfnt({ "CFF ": cff, cmap: words(0, 0) }, ascii("OTTO"));
  // The callback passes on the length of the cmap table, four bytes, as the glyph for "A". So the
  // 4 below proves that the right table was handed over, and 0 stands for a character without a
  // glyph.
  const font = readOpenTypeCff(file, (_, table) => new Map([[0x41, table!.len]]));
  expect(font?.cff).toEqual(cff);
  expect([0x41, 0x42].map(font!.glyphFor)).toEqual([4, 0]);

  // Together with the CFF table these make 65 tables, which is too many. The numbers from 10 to 73
  // keep each name at four characters.
  const tables = Array.from({ length: 64 }, (_, i) => [`t${i + 10} `, words(0)]);
  const crowded = makeSfnt({ "CFF ": cff, ...Object.fromEntries(tables) }, ascii("OTTO"));
  expect(readOpenTypeCff(crowded, () => new Map())).toBeNull();
  expect(readOpenTypeCff(makeSfnt({ "CFF ": cff }), () => new Map())).toBeNull();
});
