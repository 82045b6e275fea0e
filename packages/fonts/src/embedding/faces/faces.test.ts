/*
 * Checks font subsets, the parts of PDF fonts and the text of glyphs, using Inter from disk and a
 * generated font of blank glyphs. The subset tests read the written bytes back and compare them
 * with the source through `order`, which leads from a new glyph id to the old one. The face tests
 * hand characters to a face first and ask for `parts()` afterwards, since the parts hold only what
 * was encoded up to then.
 */
import { readFileSync } from "node:fs";
import { describe, expect, test } from "vitest";
import { readTrueType } from "../../programs/truetype/readTrueType";
import { tableChecksum } from "../../programs/truetype/sfnt";
import {
  cmapFormat4,
  cmapTable,
  compositeGlyph,
  makeTrueType,
  simpleGlyph,
  words,
} from "../../programs/truetype/testFonts";
import { EmbeddedFace } from "./embeddedFace";
import { unicodeTextOf } from "./faceParts";
import { subsetTrueType } from "./subsetTrueType";

/**
 * The path is relative to the working directory, so the tests must start in a folder that holds
 * this `node_modules`.
 */
const inter = readTrueType(readFileSync("node_modules/@expo-google-fonts/inter/400Regular/Inter_400Regular.ttf"));

/** Draws U+1001 to U+13E7 as glyphs 1 to 999. */
const manyGlyphs = readTrueType(
  makeTrueType({
    glyphs: Array.from({ length: 1000 }, () => new Uint8Array(0)),
    cmap: cmapTable([3, 1, cmapFormat4([0x1001, 0x13e7, -0x1000])]),
  }),
);
/**
 * In `manyGlyphs` the number is also the glyph id: `chars(9, 1)` is U+1009, drawn as glyph 9.
 */
const chars = (first: number, count: number) =>
  String.fromCodePoint(...Array.from({ length: count }, (_, i) => 0x1000 + first + i));

describe("a subset", () => {
  const glyphs = [..."Ǻgé 1"].map((char) => inter.glyphFor(char.codePointAt(0)!));
  // The x is mapped here but missing from `glyphs`, so the subset must drop its code, and looking
  // it up gives glyph 0.
  const codes = new Map([..."Ǻgé 1x"].map((char) => [char.codePointAt(0)!, inter.glyphFor(char.codePointAt(0)!)]));
  // The last two ids lie outside the font and must be ignored.
  const subset = subsetTrueType(inter, [...glyphs, 70_000, -1], codes);
  const font = readTrueType(subset.bytes);

  test("draws its characters as the whole font does", () => {
    expect(font.numGlyphs).toBe(subset.order.length);
    // One more than the five characters is glyph 0; anything beyond that came in as a component.
    expect(font.numGlyphs).toBeGreaterThan(glyphs.length + 1);
    for (const [code, gid] of codes) {
      const newId = font.glyphFor(code);
      if (code === 0x78) expect(newId).toBe(0);
      else expect(subset.order[newId]).toBe(gid);
    }
    for (const [newId, gid] of subset.order.entries()) {
      // For composite glyphs this holds only if their component ids were rewritten to the new
      // numbering.
      expect(font.outline(newId)).toBe(inter.outline(gid));
      expect(font.advance(newId)).toBe(inter.advance(gid));
    }
    expect(font).toMatchObject({ postScriptName: inter.postScriptName, ascent: inter.ascent, bbox: inter.bbox });
  });

  test("has a whole checksum and leaves the source alone", () => {
    // The adjustment is this constant less the sum taken while the field was 0, so the finished
    // file sums to the constant.
    expect(tableChecksum(subset.bytes)).toBe(0xb1b0afba);
    expect(readTrueType(inter.bytes).numGlyphs).toBe(inter.numGlyphs);
  });

  test("keeps the components of glyph 0 and the bearings past the long metrics", () => {
    const triangle = simpleGlyph([
      [0, 0, true],
      [9, 0, true],
      [0, 9, true],
    ]);
    const composite = (gid: number) => compositeGlyph([{ gid }]);
    const hmtx = words(500, 1, 600, 2, 33, 44);
    // Glyph 0 leads to 4, then 3, then 2, so components of components must be followed; 1 and 5
    // stay out.
    const glyphs = [composite(4), triangle, triangle, composite(2), composite(3), triangle];
    const source = readTrueType(makeTrueType({ glyphs, advances: [500, 600], tables: { hmtx } }));
    const { bytes, order } = subsetTrueType(source, [], new Map());
    expect(order).toEqual([0, 2, 3, 4]);
    expect(readTrueType(bytes).outline(3)).toBe(source.outline(4));
    const directory = new DataView(bytes.buffer);
    // Entries are sorted by tag, and at most seven of the tags that can be written sort before
    // `hmtx`, so nine are enough to search.
    const entry = [...Array(9).keys()].map((i) => 12 + 16 * i).find((at) => directory.getUint32(at) === 0x686d7478)!;
    const at = directory.getUint32(entry + 8);
    // Old glyphs 2, 3 and 4 repeat the last advance, 600. The bearings 33 and 44 belong to 2 and
    // 3; the table ends before 4, which gets 0.
    expect(bytes.subarray(at, at + 16)).toEqual(words(500, 1, 600, 33, 600, 44, 600, 0));
  });
});

describe("a composite face", () => {
  test("writes glyph ids and gives the parts of what it wrote", () => {
    const face = new EmbeddedFace(manyGlyphs, "F1");
    expect(face.isUsed).toBe(false);
    expect(face.parts()).toMatchObject({ cidToGidMap: new Uint8Array(2), widths: [] });
    // The soft hyphen writes nothing, while x, which the font lacks, writes glyph 0 and adds
    // nothing to the parts below.
    expect(face.encode(`${chars(9, 1)}\u00AD${chars(3, 3)}x`)).toBe("00090003000400050000");
    const parts = face.parts();
    expect(parts.widths).toEqual([3, [500, 500, 500], 9, [500]]);
    // Indexed by old glyph id: 3, 4, 5 and 9 become 1, 2, 3 and 4, and the gaps stay 0.
    expect(parts.cidToGidMap).toEqual(words(0, 0, 0, 1, 2, 3, 0, 0, 0, 4));
    expect(parts.toUnicode).toContain(
      "4 beginbfchar\n<0003> <1003>\n<0004> <1004>\n<0005> <1005>\n<0009> <1009>\nendbfchar",
    );
    expect(parts.baseFont).toMatch(/^[A-Z]{6}\+Font$/);

    // The tag is hashed from the sorted ids, so the order of drawing must not change it, but one
    // more glyph must.
    const again = new EmbeddedFace(manyGlyphs, "F2");
    again.encode(chars(3, 3) + chars(9, 1));
    expect(again.parts().baseFont).toBe(parts.baseFont);
    again.encode(chars(10, 1));
    expect(again.parts().baseFont).not.toBe(parts.baseFont);
  });

  test("lists at most a hundred characters a block", () => {
    const face = new EmbeddedFace(manyGlyphs, "F1");
    face.encode(chars(1, 250));
    expect(face.parts().toUnicode.match(/\d+(?= beginbfchar)/g)).toEqual(["100", "100", "50"]);
  });

  test("measures in thousandths of an em and passes soft hyphens over", () => {
    const face = new EmbeddedFace(inter, "F1");
    expect(face.width("H\u00ADi")).toBeCloseTo(face.advance("H") + face.advance("i"));
    expect(face.advance("H")).toBeCloseTo((inter.advance(inter.glyphFor(0x48)) * 1000) / 2048);
    expect(face.inkBox("H")?.[3]).toBeCloseTo((inter.capHeight * 1000) / 2048);
    // A precision of -1 allows a difference of just under 5 units, as the side bearings need not
    // match exactly.
    expect(face.inkMiddle("H")).toBeCloseTo(face.advance("H") / 2, -1);
    expect(face.inkBox(" ")).toBeNull();
    expect([face.hasAll("two\r\nli\u00ADnes"), face.hasAll("\u0628")]).toEqual([true, false]);
  });
});

describe("a Type 3 face", () => {
  const fullFace = () => {
    const face = new EmbeddedFace(manyGlyphs, "F1", null, "type3");
    for (const char of chars(1, 254)) expect(face.take(char.codePointAt(0)!)).toBe(true);
    return face;
  };

  test("hands out 254 codes, and again those that every taker gave back", () => {
    const face = fullFace();
    // Code 0 is what a character without a code is written as, and 32 is left out too, which
    // leaves 254.
    expect([...face.codes.values()]).toEqual([...Array(256).keys()].filter((code) => code !== 0 && code !== 32));
    expect([face.has(0x1001), face.has(0x1100), face.take(0x1100)]).toEqual([true, false, false]);
    expect(face.encode("\u1100")).toBe("00");

    // U+1005 now has two takers, so one release must not free its code.
    face.take(0x1005);
    face.release(0x1005);
    expect(face.has(0x1100)).toBe(false);
    // Once written, a code stays bound to its character, even after its taker releases it.
    face.encode("\u1006");
    face.release(0x1006);
    expect(face.has(0x1100)).toBe(false);
    face.release(0x1005);
    expect(face.take(0x1100)).toBe(true);
    // U+1100 has inherited code 5, U+1006 keeps 6, and U+1005, now without a code, is written as
    // 0.
    expect(face.encode("\u1100\u1006\u1005")).toBe("050600");
  });

  test("gives the procedures of what was written", () => {
    const face = new EmbeddedFace(inter, "F1", null, "type3");
    // A gets code 1 but is not written, so the parts start at code 2.
    face.take(0x41);
    expect(face.encode("i \u{F0800}")).toBe("020304");
    expect(face.width("\u{F0800}")).toBe(600);
    const { type3, baseFont, fontFile } = face.parts();
    expect({ baseFont, size: fontFile.length }).toEqual({ baseFont: "Inter-Regular", size: 0 });
    expect(type3).toMatchObject({ firstChar: 2, lastChar: 4, descriptor: { flags: 4 } });
    expect(type3?.widths).toEqual([Math.round(face.advance("i")), Math.round(face.advance(" ")), 600]);
    expect(type3?.procs.get(2)).toBe(`${type3?.widths[0]} 0 d0\n${inter.outline(inter.glyphFor(0x69))}\nf`);
    expect(type3?.procs.get(3)).toBe(`${type3?.widths[1]} 0 d0`);
    expect(type3?.procs.get(4)).toMatch(/^600 0 d0\n80 0 m\n/);
    expect(type3?.toUnicode).toContain(
      "<00> <FF>\nendcodespacerange\n3 beginbfchar\n<02> <0069>\n<03> <0020>\n<04> <E800>",
    );
  });

  test("needs outlines", () => {
    const { outline: _, ...program } = inter;
    expect(() => new EmbeddedFace(program, "F1", null, "type3")).toThrow("a Type 3 face needs the program's outlines");
  });
});

// Ligature text is expected last character first: U+FEFB decomposes to U+0644 U+0627 and is given
// as U+0627 U+0644. The lone mark decomposes to a space and a mark, which is not purely Arabic, so
// the character itself comes back.
test.each([
  ["a letter", "A", "A"],
  ["a joined form without a presentation form", "\uE801", "\u0620"],
  ["a private character that the user typed", "\u{F0801}", "\uE801"],
  ["a shadda with a kasra", "\uE990", "\u0650\u0651"],
  ["a joined letter", "\uFE91", "\u0628"],
  ["lam with alef", "\uFEFB", "\u0627\u0644"],
  ["the name of God", "\uFDF2", "\u0647\u0670\u0651\u0644\u0644\u0627"],
  ["a lone mark, which decomposes to a blank and itself", "\uFE76", "\uFE76"],
])("gives the text of %s", (_, char, text) => expect(unicodeTextOf(char)).toBe(text));
