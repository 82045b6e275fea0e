/*
 * Reads small fonts out of PDFs built in memory and checks the widths, heights, texts and bytes
 * they give. `font` puts the entries into object 4 and a stream into object 5, and `read` passes
 * the dictionary on to `fontFromDict`. Tests that must act between loading and reading, such as
 * registering a CMap, call `font` themselves. The last tests cover the lookup of fonts through
 * nested resources and the meaning of glyph names.
 */
import { PDFDict, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { pageByIndex, pageResources } from "../../../content/stream/pageContents";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { resolveStream } from "../../frame/resolvedValues";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { registerDocumentCMap } from "./cmaps";
import { fontFromDict } from "./fontFromDict";
import { glyphNameText } from "./glyphNames";
import { ResourceScope } from "./resourceScope";

/** A font of these entries, which may refer to the stream 5 with this program. */
async function font(entries: string, program = "") {
  const document = await loadPdf(testPdf({ 3: testPage(), 4: `<< /Type /Font ${entries} >>`, 5: testStream(program) }));
  return { document, dict: document.context.lookup(PDFRef.of(4), PDFDict) };
}

async function read(entries: string, program?: string) {
  const { document, dict } = await font(entries, program);
  return fontFromDict(document, dict);
}

const bytes = (text: string) => new TextEncoder().encode(text);

test("standard fonts bring their own metrics, under their other names as well", async () => {
  // The subset prefix is cut off, and Arial,Bold leads to the metrics of Helvetica-Bold.
  const arial = await read("/Subtype /TrueType /BaseFont /ABCDEF+Arial,Bold /Encoding /WinAnsiEncoding");
  expect(arial).toMatchObject({ standard: true, ascent: expect.closeTo(0.718), descent: expect.closeTo(-0.207) });
  expect([arial.width(65), arial.unicode(0x80)]).toEqual([0.722, "€"]);
  expect(arial.encode("A€")).toEqual(Uint8Array.of(65, 0x80));
  expect(arial.encode("Aж")).toBeNull();
});

// An ascent of 9.464 is taken for points, so both heights come from the box: 1010 and -376. Zeros
// everywhere give the usual 800 and -200. So do 3116 and -2463, which together span 5.579 em, more
// than the 2.5 that letters may reach.
test.each([
  ["/Ascent 900 /Descent -300", [0.9, -0.3]],
  ["/Ascent 9.464 /Descent -2.73 /FontBBox [-627 -376 2000 1010]", [1.01, -0.376]],
  ["/Ascent 0 /Descent 0 /FontBBox [0 0 0 0]", [0.8, -0.2]],
  ["/Ascent 3116 /Descent -2463", [0.8, -0.2]],
])("letters have a height with %s", async (heights, [ascent, descent]) => {
  const { ascent: up, descent: down } = await read(`/Subtype /TrueType /FontDescriptor << ${heights} >>`);
  expect([up, down]).toEqual([expect.closeTo(ascent), expect.closeTo(descent)]);
});

test("a font's own encoding tells its letters", async () => {
  // A number sets the code and the names after it count on: space 32, A 33, B 65, uni0416 66.
  const encoding = "/Encoding << /Differences [32 /space /A 65 /B /uni0416] >>";
  const own = await read(`/Subtype /Type1 /BaseFont /Own /FirstChar 32 /Widths [250 500 0] ${encoding}`);
  // Codes 34 and 39 aren't among the differences and come from the standard encoding, where 39 is
  // the curly quote.
  expect([32, 33, 34, 39, 65, 66].map(own.unicode)).toEqual([" ", "A", '"', "’", "B", "Ж"]);
  // Code 33 is the second from `FirstChar` and takes 500; 99 lies behind the end of `Widths`.
  expect([own.width(33), own.width(99)]).toEqual([0.5, 0]);
  expect(own.encode("A ")).toEqual(Uint8Array.of(33, 32));
  // B has the code 65, but `Widths` ends at 34.
  expect(own.encode("B")).toBeNull();
  const mac = await read("/Subtype /TrueType /BaseFont /Own /Encoding /MacRomanEncoding");
  expect(mac.unicode(0x8a)).toBe("ä");
  // Without an encoding, a Type1 font outside of the file follows the standard encoding, while a
  // TrueType font that isn't flagged as nonsymbolic follows that of Windows. Thus 0xe9 is Ø in one
  // and é in the other.
  const silent = await read("/Subtype /Type1 /BaseFont /Helvetica");
  expect([0xf1, 0xf9, 0xe9].map(silent.unicode)).toEqual(["æ", "ø", "Ø"]);
  const windows = await read("/Subtype /TrueType /BaseFont /Arial");
  expect([0xe9, 0x27].map(windows.unicode)).toEqual(["é", "'"]);
  // The standard encoding has no é, and its straight quote stands at 0xa9, because 0x27 is the
  // curly one.
  expect([silent.encode("é"), silent.encode("ø'")]).toEqual([null, Uint8Array.of(0xf9, 0xa9)]);
});

test("glyphs that are content are measured by their own matrix", async () => {
  // The matrix scales across by .01 and up by .02: 50 becomes a width of 0.5, and the box from -10
  // to 40 becomes -0.2 to 0.8.
  const drawn = await read("/Subtype /Type3 /FontMatrix [.01 0 0 .02 0 0] /FontBBox [0 -10 50 40] /Widths [50]");
  expect([drawn.width(0), drawn.ascent, drawn.descent]).toEqual([0.5, 0.8, -0.2]);
  const codes = "/Encoding << /Differences [97 /a /b] >> /FirstChar 97 /Widths [25 25 25]";
  const partial = await read(`/Subtype /Type3 /FontMatrix [.01 0 0 .01 0 0] /CharProcs << /b 5 0 R >> ${codes}`);
  // Both letters have a name and a width, but only b has a glyph in `CharProcs`.
  expect([partial.encode("a"), partial.encode("b")]).toEqual([null, Uint8Array.of(98)]);
});

test("composite fonts have widths by glyph, and codes by their map to text", async () => {
  // `W` gives CID 1 the width 500, CID 2 600 and CIDs 10 to 20 250. `W2` gives CID 2 its own
  // vertical metrics; others take `DW2`.
  const descendant = "/DescendantFonts [<< /W [1 [500 600] 10 20 250] /DW2 [800 -900] /W2 [2 [-500 100 700]] >>]";
  const told = "<0041> <0058> endbfchar <0043> <0044> <0061> endbfrange";
  const composite = await read(`/Subtype /Type0 /Encoding /Identity-V /ToUnicode 5 0 R ${descendant}`, told);
  expect([2, 15, 30].map(composite.width)).toEqual([0.6, 0.25, 1]);
  // CID 30 has neither a width nor vertical metrics of its own: it hangs from half the default
  // width, 0.5.
  expect([2, 30].map((code) => composite.verticalMetrics?.(code))).toEqual([
    { w1: -0.5, vx: 0.1, vy: 0.7 },
    { w1: -0.9, vx: 0.5, vy: 0.8 },
  ]);
  expect(composite.codes(bytes("\0A")).map(({ code }) => composite.unicode(code))).toEqual(["X"]);
  // The range starts at 0x43 with a, so b is one step on, at 0x44.
  expect(composite.encode("Xb")).toEqual(Uint8Array.of(0, 0x41, 0, 0x44));
  expect(composite.encode("y")).toBeNull();
});

test("a map that gives glyphs as letters still leads to their widths", async () => {
  const program = "1 begincodespacerange <0000> <FFFF> endcodespacerange 1 beginbfchar <0041> <0003> endbfchar";
  const composite = await read("/Subtype /Type0 /Encoding 5 0 R /DescendantFonts [<< /W [3 [250]] >>]", program);
  // 0x41 leads to glyph 3 and its 250. 0x42 isn't mapped, stands for itself and gets the default
  // width.
  expect([0x41, 0x42].map(composite.width)).toEqual([0.25, 1]);
});

test("codes of one font may differ in length", async () => {
  const spaces = "2 begincodespacerange <00> <7F> <C280> <DFBF> endcodespacerange";
  // The same stream serves as encoding and as map to text, so the codespaces and the letters come
  // from one program.
  const entries = "/Subtype /Type0 /Encoding 5 0 R /ToUnicode 5 0 R /DescendantFonts [<< >>]";
  const composite = await read(entries, `${spaces} 2 beginbfchar <41> <0041> <C3A9> <00E9> endbfchar`);
  expect(composite.encode("Aé")).toEqual(Uint8Array.of(0x41, 0xc3, 0xa9));
});

test("codes of predefined CMaps", async () => {
  const unicode = await read("/Subtype /Type0 /Encoding /UniJIS-UCS2-H /DescendantFonts [<< /DW 900 >>]");
  expect([unicode.unicode(0x3042), unicode.width(0x3042), unicode.ascent]).toEqual(["あ", 0.9, 1.16]);
  expect([unicode.encode("あ"), unicode.encode("א")]).toEqual([Uint8Array.of(0x30, 0x42), null]);

  const { document, dict } = await font("/Subtype /Type0 /Encoding /90ms-RKSJ-H /DescendantFonts [<< /W [7 [333]] >>]");
  const codespaces = [{ bytes: 1, low: 0, high: 0x80 } as const, { bytes: 2, low: 0x8100, high: 0x9fff } as const];
  const texts = new Map([
    [0x41, "A"],
    [0x8140, "あ"],
  ]);
  // Must come before `fontFromDict`, which looks the CMap up while it reads the font.
  registerDocumentCMap(document, "90ms-RKSJ-H", { codespaces, unicode: texts, cids: new Map([[0x8140, 7]]) });
  const fetched = fontFromDict(document, dict);
  // 0x8140 leads to CID 7 and its 333. The other two have no CID: 0x41 is below 256 and gets half
  // the font size, 0x9000 the default width.
  expect([fetched.width(0x8140), fetched.width(0x41), fetched.width(0x9000)]).toEqual([0.333, 0.5, 1]);
  expect(fetched.encode("Aあ")).toEqual(Uint8Array.of(0x41, 0x81, 0x40));
});

test("names are looked for in a form, then on its page; a missing font still shows text", async () => {
  // `#41` is the escaped letter A, so the name is FA. G is a number here and no font, while the
  // form has a G of its own.
  const resources = "/Resources << /Font << /F#41 << /BaseFont /Courier >> /G 9 >> /XObject << /X 4 0 R >> >>";
  const form = testStream("", "/Subtype /Form /Resources << /Font << /G << /BaseFont /Symbol >> >> >>");
  const document = await loadPdf(testPdf({ 3: testPage(resources), 4: form }));
  const page = new ResourceScope(document, pageResources(pageByIndex(document, 0)));
  const inner = page.child(resolveStream(document, page.xobject("X"))!);
  const font = (scope: ResourceScope, name: string) => scope.fonts.get(scope.fontDict(name));
  expect(["FA", "G", "H"].map((name) => font(inner, name).baseFont)).toEqual(["Courier", "Symbol", ""]);
  // Form and page give the very same object, not two readings of one font.
  expect(font(inner, "FA")).toBe(font(page, "FA"));
  expect([font(page, "G").width(65), font(page, "G").unicode(65)]).toEqual([0.5, "A"]);
});

// Of uni00410042 the first four digits count. u110000 lies above the last code point, 10FFFF. A
// name of one character that nothing else explains stands for itself.
test.each([
  ["uni00410042", "A"],
  ["u1F600", "\u{1f600}"],
  ["u110000", null],
  ["g123", null],
  ["Euro", "€"],
  ["é", "é"],
])("the glyph name %s", (name, text) => {
  expect(glyphNameText(name)).toBe(text);
});
