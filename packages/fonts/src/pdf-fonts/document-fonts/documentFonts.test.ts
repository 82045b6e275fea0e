/*
 * Checks how fonts are read from PDF dictionaries, mostly in small files built in memory. Most
 * tests hand object 1 to `readPdfFont` and compare the codes, or the widths that `fontCharWidth`
 * finds through them. Those on a whole document's fonts call `documentFont` instead, where results
 * and limits are kept for each `PdfObjects`, so each of these tests opens its own.
 */
import { readFileSync } from "node:fs";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfRef } from "@quorvel/pdf/objects/syntax/pdfValue";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { describe, expect, test, vi } from "vitest";
import { cmapFormat12, cmapTable, makeTrueType, words } from "../../programs/truetype/testFonts";
import { gsubTable, swapGlyphs } from "../testGsub";
import { fontCharWidth } from "./documentFont";
import { dropDocumentFonts, fontReadBudget } from "./fontCache";
import { documentFont, readPdfFont } from "./readPdfFont";
import { standardFaceOf, usableCaptionFont } from "./standardFace";
import { readWidthArray } from "./widthArrays";

const refTo = (num: number): PdfRef => ({ kind: "ref", num, gen: 0 });

/** Object 1 is the font, 2 its program and 3 its ToUnicode map; the rest is up to the test. */
function open(font: string, build: (file: TestFile) => void = () => {}): PdfObjects {
  const file = new TestFile().object(1, `<< ${font} >>`).stream(2, "", "program");
  // Runs last, so that a test can write object 2 again and put a real program in place of the
  // filler.
  build(file);
  return PdfObjects.open(file.write("trailer << /Root 1 0 R >>").bytes());
}

const read = (...file: Parameters<typeof open>) => readPdfFont(open(...file), refTo(1));
const widthsOf = (font: ReturnType<typeof read>, text: string) =>
  font && [...text].map((character) => fontCharWidth(font, character.codePointAt(0)!));

describe("simple fonts", () => {
  const font = (descriptor: string, widths: string) =>
    `/Subtype /TrueType /FirstChar 65 /Widths [${widths}] /FontDescriptor << ${descriptor} >>`;

  test("are measured by code", () => {
    const embedded = read(font("/FontFile2 2 0 R /MissingWidth 250", "600 700"));
    // The widths start at code 65. @ is 64 and é is 233, at index -1 and 168, so both get the
    // missing width.
    expect(widthsOf(embedded, "AB@é")).toEqual([600, 700, 250, 250]);
  });

  // In the first case K takes code 65 from A, while C, which the differences leave alone, stays at
  // 67. In the last, code 0x41 shows U+0050, so P is written as 65 and A has no code. The map is
  // in every file, but only that case refers to it.
  test.each([
    ["a glyph's name", "/Encoding << /Differences [65 /K /eacute] >>", { K: 65, é: 66, A: undefined, C: 67 }],
    ["the encoding of a Macintosh", "/Encoding /MacRomanEncoding", { A: 65, é: 142, "€": 219 }],
    ["the encoding of Windows", "/Encoding /WinAnsiEncoding", { é: 233, "€": 128 }],
    ["a map of a subset's own codes", "/ToUnicode 3 0 R", { P: 65, A: undefined }],
  ])("are written in the codes of %s", (_, entries, expected) => {
    const dict = `${font("/FontFile2 2 0 R /MissingWidth 250", "600 700")} ${entries}`;
    const codes = read(dict, (file) => file.stream(3, "", "beginbfchar <41> <0050> endbfchar"))?.codes;
    const characters = Object.keys(expected);
    expect(Object.fromEntries(characters.map((text) => [text, codes?.get(text.codePointAt(0)!)]))).toEqual(expected);
  });

  test.each([
    ["that aren't embedded", font("/FontFile2 9 0 R", "600")],
    ["with a width out of range", font("/FontFile2 2 0 R", "600 20000")],
    ["without widths", font("/FontFile2 2 0 R", "")],
  ])("%s are refused", (_, dict) => expect(read(dict)).toBeNull());
});

test("Type 3 fonts have widths in a space of their own, for the glyphs that they draw", () => {
  const font = (matrix: string, encoding: string) =>
    `/Subtype /Type3 /FirstChar 65 /Widths [50 150 50 50] /CharProcs << /a 2 0 R /b 2 0 R /d 2 0 R >> ` +
    `/FontMatrix [${matrix}] /Encoding << ${encoding} >>`;
  // A width is scaled by the matrix and given in thousandths: 50 × 0.01 × 1000 = 500. C is 0
  // because /c has no drawing among the /CharProcs.
  expect(widthsOf(read(font("0.01 0 0 0.01 0 0", "/Differences [65 /a /b /c /d]")), "ABCD")).toEqual([
    500, 1500, 0, 500,
  ]);
  // Here B would be 150 × 0.1 × 1000 = 15000. It counts as 0 and the font is still read, unlike a
  // simple font with a width out of range.
  expect(widthsOf(read(font("0.1 0 0 0.1 0 0", "")), "ABC")).toEqual([5000, 0, 5000]);
  expect(read(font("0 0 0 1 0 0", ""))).toBeNull();
});

describe("composite fonts", () => {
  // Object 2 stands under both program keys, so the same helper serves either subtype of
  // descendant.
  const font = (encoding: string, descendant: string, rest = "") =>
    `/Subtype /Type0 /Encoding ${encoding} ${rest} /DescendantFonts [<< ${descendant} ` +
    "/FontDescriptor << /FontFile2 2 0 R /FontFile3 2 0 R >> >>]";
  // Eight empty glyphs are enough, as only their numbers matter. Each group holds a first
  // character, a last one and the glyph of the first: A to C are glyphs 1 to 3, U+3001 is 4 and
  // U+20000 is 6.
  const program = (tables = {}) =>
    makeTrueType({
      glyphs: Array.from({ length: 8 }, () => new Uint8Array(0)),
      cmap: cmapTable([3, 10, cmapFormat12([0x41, 0x43, 1], [0x3001, 0x3001, 4], [0x20000, 0x20000, 6])]),
      tables,
    });

  test("take their codes from ToUnicode and their widths by CID", () => {
    const toUnicode = "beginbfchar <0001> <0041> <0002> <0042> <0003> <0043> endbfchar";
    const dict = font("/Identity-H", "/Subtype /CIDFontType0 /DW 900 /W [1 [500 600]]", "/ToUnicode 3 0 R");
    const read3 = read(dict, (file) => file.stream(3, "", toUnicode));
    // The /W array starts at CID 1, so A and B get 500 and 600. C has a code but no entry and
    // falls back to /DW; D has no code at all, which gives 0.
    expect(widthsOf(read3, "ABCD")).toEqual([500, 600, 900, 0]);
    expect(read3).toMatchObject({ codeBytes: 2, ref: { num: 1 } });
  });

  test("without one take the codes of the program's glyphs, the vertical ones in vertical writing", () => {
    const tables = { GSUB: gsubTable([["vert", [0]]], [{ type: 1, subtable: swapGlyphs([1, 5], [4, 5]) }]) };
    const codesOf = (encoding: string, map: string) => {
      const dict = font(encoding, `/Subtype /CIDFontType2 /DW2 [880 -700] /W2 [5 [-300 0 0]] ${map}`);
      const font0 = read(dict, (file) => file.stream(2, "", program(tables)).stream(4, "", words(0, 0, 5, 1, 1)));
      return [Object.fromEntries(font0?.codes ?? []), font0?.verticalAdvances];
    };
    expect(codesOf("/Identity-H", "")).toEqual([{ 65: 1, 66: 2, 67: 3, 12289: 4 }, undefined]);
    // Down counts as positive here, so the -700 of /DW2 becomes 700 and the -300 that /W2 gives
    // CID 5 becomes 300. Code 4 is absent because U+3001 moved to its vertical glyph, 5.
    const advances = new Map([1, 2, 3, 5].map((code) => [code, code === 5 ? 300 : 700]));
    expect(codesOf("/Identity-V", "")).toEqual([{ 65: 1, 66: 2, 67: 3, 12289: 5 }, advances]);
    // The map gives CIDs 0 to 4 the glyphs 0, 0, 5, 1 and 1. A is glyph 1, which CID 3 is the
    // first to show; no CID leads to the glyphs of the other characters.
    expect(codesOf("/Identity-H", "/CIDToGIDMap 4 0 R")[0]).toEqual({ 65: 3 });
  });

  test("in UTF-16 write the characters themselves", () => {
    const dict = font("/UniGB-UTF16-H", "/Subtype /CIDFontType2 /W [6 [400]]");
    const utf16 = read(dict, (file) => file.stream(2, "", program()));
    // U+20000 is written as its two units, 0xD840 and 0xDC00, joined in one number. U+20001 isn't
    // in the program and gets no code.
    expect(["中", "\u{20000}", "\u{20001}"].map((text) => utf16?.codes?.get(text.codePointAt(0)!))).toEqual([
      0x4e2d,
      0xd840dc00,
      undefined,
    ]);
    expect(widthsOf(utf16, "中\u{20000}")).toEqual([1000, 400]);
  });

  test("find the characters of an OpenType program with CFF outlines", () => {
    const face = new Uint8Array(
      readFileSync(new URL("../../../../../public/fonts/cjk/NotoSansKR-Regular.otf", import.meta.url)),
    );
    const codes = ["H", "V"].map((direction) => {
      const dict = font(`/Identity-${direction}`, "/Subtype /CIDFontType0");
      return read(dict, (file) => file.stream(2, "", face))?.codes;
    });
    // A missing code becomes 0, so it fails the expectations below instead of passing as two equal
    // undefined values.
    const codeOf = (text: string) => codes.map((map) => map?.get(text.codePointAt(0)!) ?? 0);
    const [[across, down], [bracketAcross, bracketDown]] = [codeOf("한"), codeOf("（")];
    expect(across).toBeGreaterThan(0);
    expect(down).toBe(across);
    expect(bracketDown).not.toBe(bracketAcross);
  });

  // In the last case the numbers are so large that adding 1 leaves them unchanged. A loop that
  // counted up through such a range would never end.
  test.each([
    ["[0 70000 300]", 65_537],
    ["[1.5 [300]]", 0],
    ["[1 [300 20000 300] 9 8 300 20 [300]]", 2],
    [`[${"9".repeat(40)} ${"9".repeat(40)} 300]`, 1],
  ])("widths %s", (array, size) => {
    const objects = open(`/W ${array}`);
    expect(readWidthArray(objects, objects.dict(refTo(1))?.entries.get("W")).size).toBe(size);
  });
});

describe("the fonts of a document", () => {
  const font = "<< /Subtype /Type1 /FirstChar 65 /Widths [600] /FontDescriptor << /FontFile 2 0 R >> >>";

  test("are read once each, and 128 of them at most until they are dropped", () => {
    const objects = open("", (file) => {
      for (let num = 10; num < 140; num++) file.object(num, font);
    });
    const readFont = (num: number) => documentFont(objects, refTo(num));
    // These 128 reads use up the document's limit. Font 10 can still be had afterwards because it
    // is kept, and dropping the fonts clears both the count and the null kept for 138.
    for (let num = 10; num < 138; num++) expect(readFont(num)).not.toBeNull();
    expect(readFont(138)).toBeNull();
    expect(readFont(10)).not.toBeNull();
    dropDocumentFonts(objects);
    expect(readFont(138)).not.toBeNull();
    // A dictionary passed directly is refused, even for a font that was just read through its
    // reference.
    expect(documentFont(objects, objects.get(138))).toBeNull();
  });

  test("stay unread once the others took seconds", () => {
    const objects = open("", (file) => file.object(10, font).object(11, font));
    let time = 0;
    // Each look at the clock adds 5000 ms, so the first font alone takes the whole time allowed.
    // It is still returned, since the time is checked only before a read.
    const clock = vi.spyOn(performance, "now").mockImplementation(() => (time += 5000));
    expect(documentFont(objects, refTo(10))).not.toBeNull();
    expect(documentFont(objects, refTo(11))).toBeNull();
    clock.mockRestore();
  });

  test("stay unread when their program expands too far", () => {
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    const descendant = "<< /Subtype /CIDFontType2 /FontDescriptor << /FontFile2 2 0 R >> >>";
    const objects = open(`/Subtype /Type0 /Encoding /Identity-H /DescendantFonts [${descendant}]`, (file) => {
      // The declared 100 bytes allow 100 + 65,536 = 65,636, fewer than the 100,000 here.
      file.stream(2, "/Length1 100", new Uint8Array(100_000));
    });
    expect([documentFont(objects, refTo(1)), documentFont(objects, refTo(1))]).toEqual([null, null]);
    // The warning is given once per load of the module, not per document. An earlier test in which
    // a program stayed unread would use it up, and this count would be 0.
    expect(warn).toHaveBeenCalledOnce();
    expect(fontReadBudget(100, [])).toBe(1_048_576);
    // The declared 400,000 plus a quarter is the smallest bound here. The calls around it show the
    // floor, as 100 × 100 is too little, and the ceiling, as 100 × 1,000,000 is too much.
    expect(fontReadBudget(1_000_000, [400_000, undefined])).toBe(500_000);
    expect(fontReadBudget(1_000_000, [])).toBe(33_554_432);
  });
});

// SansSerif also contains "Serif" but must not end up as Times. Symbol fonts still get a base
// face, with their own named beside it.
describe("caption faces", () => {
  test.each([
    ["Helv", "ABCDEF+Arial-BoldItalicMT", "Helvetica-BoldOblique", undefined],
    ["TiRo", undefined, "Times-Roman", undefined],
    ["F1", "NotoSerif", "Times-Roman", undefined],
    ["F1", "SansSerif", "Helvetica", undefined],
    ["F1", "RobotoMono-Light", "Courier", undefined],
    ["ZaDb", undefined, "Helvetica", "ZapfDingbats"],
    ["F1", "SymbolMT", "Helvetica", "Symbol"],
  ])("%s with %s is drawn with %s", (resource, baseFont, base, symbolic) => {
    const face = standardFaceOf(resource, baseFont);
    expect([face.base, face.symbolic]).toEqual([base, symbolic]);
  });

  test("keep the file's font only where it has every character", () => {
    // Only A has a width. An empty caption lacks nothing and keeps the font, while the B in "AB"
    // sends the whole caption to the standard face.
    const embedded = { ref: refTo(1), firstChar: 65, widths: [600], missing: 0 };
    const font = { ...standardFaceOf("Helv"), embedded };
    expect(["AA", "", "AB"].map((caption) => usableCaptionFont(font, caption))).toEqual([
      font,
      font,
      standardFaceOf("Helv"),
    ]);
  });
});
