import { readFileSync } from "node:fs";
import { dictEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { readTrueType } from "@quorvel/fonts/programs/truetype/readTrueType";
import { PDFRef, type PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { loadPdf, savePdf } from "../../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { decodedStreamBytes } from "../streams/storedStreams";
import { embedStandardFonts } from "./standardFonts";
import { subsetFonts, subsetTag } from "./subsetFonts";
import { MetricsReader, subsetFontFile } from "./trueTypeFiles";

const FILE = new Uint8Array(readFileSync("node_modules/pdfjs-dist/standard_fonts/LiberationSans-Bold.ttf"));
const FONT = readTrueType(FILE);
const glyph = (letter: string) => FONT.glyphFor(letter.codePointAt(0)!);
/**
 * Identity-H reads two bytes per code and the identity map takes that code as the glyph id, so
 * each letter is four hex digits: id 36 would be 0024.
 */
const hex = (text: string) => `<${Array.from(text, (letter) => glyph(letter).toString(16).padStart(4, "0")).join("")}>`;

test("a subset holds its letters under their ids, with all their parts", () => {
  // TrueType counts glyphs in 16 bits, so 99,999 can't exist in the file; such an id must not
  // prevent the subset.
  const subset = readTrueType(subsetFontFile(FILE, [glyph("Ä"), 99_999])!);
  const outlines = (letters: string) => Array.from(letters, (letter) => subset.outline(glyph(letter)) !== "");
  // Only Ä was asked for, but A stays because Ä is built from it; B goes.
  expect(outlines("ÄAB")).toEqual([true, true, false]);
  expect(subset.outline(glyph("Ä"))).toBe(FONT.outline(glyph("Ä")));
  expect(subset.numGlyphs).toBe(FONT.numGlyphs);
  // A file cut short, four zero bytes and a file of ones: each gives null instead of throwing.
  expect(
    [FILE.subarray(0, 999), new Uint8Array(4), Uint8Array.from(FILE, () => 1)].map((file) => subsetFontFile(file, [])),
  ).toEqual([null, null, null]);
});

/** A page that shows text in the composite font F, object 10, whose file is object 13. */
function composite(content: string, objects: Readonly<Record<number, string>> = {}, entries = "") {
  // `objects` comes last, so a test can replace a part, such as the content in 4, or add the form
  // 20, which the page names but which isn't there by default.
  return testPdf({
    3: testPage("/Contents 4 0 R /Resources << /Font << /F 10 0 R >> /XObject << /X 20 0 R >> >>"),
    4: testStream(content, entries),
    10: "<< /Type /Font /Subtype /Type0 /BaseFont /ABCDEF+Sans /Encoding /Identity-H /DescendantFonts [11 0 R] >>",
    11: "<< /Type /Font /Subtype /CIDFontType2 /BaseFont /ABCDEF+Sans /FontDescriptor 12 0 R /CIDToGIDMap /Identity >>",
    12: "<< /Type /FontDescriptor /FontName /ABCDEF+Sans /FontFile2 13 0 R >>",
    13: testStream(Buffer.from(FILE).toString("latin1"), `/Length1 ${FILE.length}`),
    ...objects,
  });
}

async function lettersLeft(bytes: Uint8Array) {
  const document = await loadPdf(bytes);
  const { skipped, subset } = subsetFonts(document);
  expect(faultsOf(await savePdf(document))).toBe("");
  // The cut file is expected under the old object number, 13.
  const font = readTrueType(decodedStreamBytes(document.context.lookup(PDFRef.of(13)) as PDFStream, 1e7)!);
  const letters = Array.from("ABC").filter((letter) => font.outline(glyph(letter)) !== "");
  return { letters: letters.join(""), subset, skipped, names: String(document.context.lookup(PDFRef.of(10))) };
}

test("letters that no page shows are cut out of font files", async () => {
  // The other font is set between q and Q, so A is shown in F again; a reading that forgot to
  // restore the font would miss it.
  const { letters, subset, names } = await lettersLeft(composite(`BT /F 9 Tf q /Other 9 Tf Q ${hex("A")} Tj ET`));
  expect([letters, subset]).toEqual(["A", 1]);
  // The old tag named another set of letters, so it has to give way to a new one.
  expect(names).toMatch(/\/BaseFont \/(?!ABCDEF)[A-Z]{6}\+Sans/);
});

const SHARED = "also drawn by a form, markup or field";
test.each([
  ["a form names the font", { 20: testStream("", "/Subtype /Form /Resources << /Font << /F 10 0 R >> >>") }],
  ["a form uses the fonts of its page", { 20: testStream("BT /F 9 Tf ET", "/Subtype /Form") }],
  [
    "another font shares the file",
    { 21: "<< /Type /Font /Subtype /TrueType /FontDescriptor << /FontFile2 13 0 R >> >>" },
  ],
  ["the page can't be read", { 4: testStream("x", "/Filter /Crypt") }],
])("a font file stays whole when %s", async (_, objects) => {
  const { letters, skipped } = await lettersLeft(composite(`BT /F 9 Tf ${hex("A")} Tj ET`, objects));
  // The page itself shows at most A, so B and C are left only if the file wasn't cut.
  expect(letters).toBe("ABC");
  expect(skipped).toMatchObject({ [SHARED]: 1 });
});

test("tags differ from those in use", () => {
  const used = new Set<string>();
  // The first two inputs are equal, and nothing is added to the set here: the function has to
  // record its tags itself to tell them apart.
  const tags = [1, 1, 2].map((byte) => subsetTag(Uint8Array.of(byte), used));
  expect(new Set(tags).size).toBe(3);
  expect(tags.every((tag) => /^[A-Z]{6}$/.test(tag))).toBe(true);
});

test("standard fonts get a file, and show the letters that they did", async () => {
  const font = (name: string, entries = "") => `<< /Type /Font /Subtype /Type1 /BaseFont /${name} ${entries} >>`;
  const document = await loadPdf(
    testPdf({
      3: testPage(),
      4: font("Helvetica-Bold"),
      5: font("Arial,Bold", "/Encoding /WinAnsiEncoding"),
      6: font("Times-Roman"),
      7: font("Helvetica-Bold", "/Encoding /MacExpertEncoding"),
      8: font(
        "Helvetica-Bold",
        "/Encoding << /Differences [24 /breve /.notdef 39 /quotesingle 128 /bullet 160 /Euro] >>",
      ),
      9: font("Helvetica-Bold", "/Encoding /MacRomanEncoding"),
    }),
  );
  expect(embedStandardFonts(document, undefined)).toEqual([]);
  // The regular file is unreadable, yet the bold one still serves objects 4, 5, 8 and 9. Times and
  // the font with MacExpertEncoding stay as they were.
  expect(embedStandardFonts(document, { bold: FILE, regular: new Uint8Array(99) })).toHaveLength(4);
  expect(faultsOf(await savePdf(document))).toBe("");
  const written = [4, 5, 8, 9, 6, 7].map((num) => String(document.context.lookup(PDFRef.of(num))).replace(/\s+/g, " "));
  const [standard, windows, form, mac, ...others] = written;
  expect(standard).toContain("/BaseFont /LiberationSans-Bold");
  // Without an encoding, 39 and 96 mean the curved quotes, whereas WinAnsiEncoding has straight
  // ones there, so they must be spelled out.
  expect(standard).toMatch(/\/Differences \[ 39 \/quoteright 96 \/quoteleft .* \/guilsinglright \/fi \/fl /);
  expect(windows).toContain("/Encoding /WinAnsiEncoding");
  // Code 25, which was .notdef, and 39, which is quotesingle in WinAnsiEncoding anyway, aren't
  // listed.
  expect(form).toMatch(/\/Differences \[ 24 \/breve 96 \/quoteleft 127 \/space \/bullet .* \/Euro 164 /);
  // Widths start at 24 with breve, 333; seven zeros cover 25 to 31, and 278 is the space at 32.
  expect(form).toMatch(/\/FirstChar 24 .*\/Widths \[ 333 0 0 0 0 0 0 0 278 /);
  expect(mac).toMatch(/\/Differences \[ 127 \/space \/Adieresis \/Aring /);
  expect(others.join("")).not.toContain("Liberation");
});

test("an Arial that plans leave to the reader keeps its letters at their places", async () => {
  const font = (entries: string) => `<< /Type /Font /Subtype /TrueType /BaseFont /Arial-BoldMT ${entries} >>`;
  const widths = "/FirstChar 65 /LastChar 66 /Widths [700 0]";
  const plan = testPdf({ 3: testPage(), 4: font(`/Encoding /WinAnsiEncoding ${widths}`), 5: font(widths) });
  const document = await loadPdf(plan);
  // Object 5 differs only in having no encoding, and is not among the fonts given back.
  expect(embedStandardFonts(document, { bold: FILE })).toEqual([document.context.lookup(PDFRef.of(4))]);
  const written = String(document.context.lookup(PDFRef.of(4)));
  expect(written).toContain("/BaseFont /LiberationSans-Bold");
  // The stated 700 stays although the program's own A is 722 wide; otherwise the text after it
  // would move.
  expect(written.replace(/\s+/g, " ")).toContain("/FirstChar 65 /LastChar 66 /Widths [ 700 0 ]");
});

test("a narrow font that the file lacks gets letters of its height that are narrower", async () => {
  const named = (name: string) => `<< /Type /Font /Subtype /TrueType /BaseFont /${name} /Encoding /WinAnsiEncoding >>`;
  const document = await loadPdf(testPdf({ 3: testPage(), 4: named("ArialNarrow-Bold"), 5: named("Arial-BoldMT") }));
  const fonts = embedStandardFonts(document, { bold: FILE });
  expect(fonts.map((font) => nameEntry(font, "BaseFont"))).toEqual(["SansNarrow-Bold", "LiberationSans-Bold"]);
  const file = entryOf(dictEntry(fonts[0], "FontDescriptor")!, "FontFile2") as PDFStream;
  const narrow = readTrueType(decodedStreamBytes(file, 1e7)!);
  // H is a plain glyph, while Ä has parts whose places must shrink too.
  for (const letter of "HÄ") {
    const [wide, box] = [FONT.glyphBox(glyph(letter))!, narrow.glyphBox(glyph(letter))!];
    // Even places in a box are its left and right sides: 100 becomes 82 there, while bottom and
    // top stay.
    const expected = wide.map((side, index) => (index % 2 === 0 ? Math.round(side * 0.82) : side));
    expect([box, narrow.advance(glyph(letter))]).toEqual([expected, Math.round(FONT.advance(glyph(letter)) * 0.82)]);
  }
  expect(narrow.outline(glyph("H"))).not.toBe("");
  expect(faultsOf(await savePdf(document))).toBe("");
});

test("the figures of a font file", () => {
  const { widths, capHeight, unitsPerEm } = new MetricsReader(FILE).metrics();
  // The list starts at code 32, hence 256 - 32 = 224 entries, with the space first and A at 33.
  // Widths are in thousandths, not in the file's 2048 units.
  expect([widths.length, widths[0], widths["A".charCodeAt(0) - 32], unitsPerEm]).toEqual([224, 278, 722, 2048]);
  expect(capHeight).toBeGreaterThan(650);
  expect(() => new MetricsReader(new Uint8Array(99))).toThrow("no cmap table");
});
