/*
 * Builds small PDFs out of numbered objects, redacts boxes on their pages and checks what is left,
 * mainly in two ways. Where the exact drawing matters, `redacted` gives the page's content after
 * the cut, to be compared operator by operator. Where nothing may remain, a telltale word is
 * planted in texts, streams or tags, and `everything` gathers what the document holds so that the
 * word can be searched for. Boxes and positions are chosen together, so moving either one changes
 * what a case proves.
 */
import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import { type PDFDocument, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { PAGE_ASSETS } from "../../../../../../scripts/pageAssets.mjs";
import { forEachDictionary } from "../../../pages/content/streams/dictionaryWalk";
import { readStreamBytes } from "../../../pages/content/streams/streamBytes";
import { contentText } from "../../../pages/content/streams/streamTokens";
import { nameOrText } from "../../../pages/frame/dictionaryEntries";
import { loadPdf, savePdf } from "../../../pages/frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../../pages/testPdfs";
import { pageByIndex, pageContentBytes } from "../../stream/pageContents";
import { redactPage } from "../testRedaction";
import { glyphUnderAreas } from "./glyphsUnderAreas";
import { redactPages } from "./redactPages";

/**
 * Courier is a standard font, so it needs no widths or font file here. Its name also serves as a
 * sign: `removeRemains` can turn a font that lost its last text into a plain Helvetica, so finding
 * "Courier" afterwards means that this dictionary stayed whole.
 */
const FONT = "<< /Type /Font /Subtype /Type1 /BaseFont /Courier >>";
const BLACK = { r: 0, g: 0, b: 0, a: 1 };

/** All texts and decoded streams of a document. */
function everything(document: PDFDocument): string {
  const found: string[] = [];
  for (const [, object] of document.context.enumerateIndirectObjects()) {
    // Streams are decoded first, since a word in a packed stream would not show in its raw bytes.
    // One that yields no bytes counts as an empty text.
    if (object instanceof PDFStream) found.push(contentText(readStreamBytes(object) ?? new Uint8Array()));
  }
  forEachDictionary(document, (dict) => {
    // Keys are gathered beside values, and `lookup` follows references, so a text stored as an
    // object of its own is found through the entry that names it.
    for (const key of dict.keys()) found.push(String(key), nameOrText(dict.lookup(key)) ?? "");
  });
  return found.join("\n");
}

/**
 * Saving and loading again makes a search see what ends up in the file, not just the state in
 * memory.
 */
async function reopened(document: PDFDocument): Promise<PDFDocument> {
  return loadPdf(await savePdf(document));
}

/** Draws content on a page of 200 by 100, redacts a box of it, and gives the content that is left. */
async function redacted(content: string, [x1, y1, x2, y2]: readonly number[], resources = ""): Promise<string> {
  const page = testPage(`/Contents 4 0 R /Resources << /Font << /F 5 0 R >> ${resources} >>`);
  const document = await loadPdf(testPdf({ 3: page, 4: testStream(content), 5: FONT }));
  await redactPage(document, 0, [{ rects: [rectFromCoords(x1, y1, x2, y2)], fill: null }]);
  // Redacted content comes back inside a `q` and `Q` of its own. Only that outer pair is stripped:
  // one that belongs to the content stays, as the case of the plain gradient expects.
  return contentText(pageContentBytes(pageByIndex(document, 0)))
    .trim()
    .replace(/^q\s+|\s*Q$/g, "")
    .replaceAll("\n", " ");
}

// A letter of Courier is 0.6 wide.
test.each([
  ["BT /F 10 Tf (ABC) Tj ET", [7, 0, 11, 9], "BT /F 10 Tf [(A) -600 (C)] TJ ET"],
  ["BT /F 10 Tf 50 Tz [(A) 100 <42> (C)] TJ ET", [3.2, 0, 5, 9], "BT /F 10 Tf 50 Tz [(A) -500 (C)] TJ ET"],
  ['BT /F 10 Tf 9 TL 3 4 (AB) " ET', [0, -20, 99, 9], "BT /F 10 Tf 9 TL 3 Tw 4 Tc T* [-2000] TJ ET"],
  ["BT /F 0 Tf (AB) Tj ET", [-1, -1, 9, 9], "BT /F 0 Tf ET"],
])("takes letters out of %s and leaves the others in place", async (content, area, left) => {
  // At size 10 a letter is 6 wide, so B spans 6 to 12 and its middle, 9, lies in the box from 7 to
  // 11; -600 thousandths of 10 keep C at 12. At 50 Tz, B spans 2.5 to 5.5, and its -600 joins the
  // 100 already there to make -500. The quote operator's spacings must outlive its letters, hence
  // Tw, Tc and T*, and two letters of 6 plus 4 spacing make -2000. At size 0 there is no advance
  // to make up for.
  expect(await redacted(content, area)).toBe(left);
});

// A stroke is cut back by half its width: 4 wide and covered from 10 to 20, it ends at 8 and
// resumes at 22. Where a path both clips and paints, only the painting is cut, and the clip
// follows as a path of its own. A clip that loses its whole outline becomes an empty rectangle,
// because dropping it would let everything after it paint unclipped.
test.each([
  ["0 0 20 10 re f", [10, -5, 30, 15], "0 0 m 10 0 l 10 10 l 0 10 l h f"],
  ["4 w 0 5 m 40 5 l S", [10, 0, 20, 10], "4 w 0 5 m 8 5 l 22 5 m 40 5 l S"],
  ["2 2 5 5 re B*", [0, 0, 20, 20], ""],
  ["0 0 20 10 re W f 1 g", [10, -5, 30, 15], "0 0 m 10 0 l 10 10 l 0 10 l h f 0 0 20 10 re W n 1 g"],
  // The outline of a letter, drawn as a clip.
  ["2 2 m 4 4 l 6 2 l h 50 2 5 5 re W n 1 g", [0, 0, 20, 20], "50 2 5 5 re W n 1 g"],
  ["2 2 m 4 4 l 6 2 l h W n 1 g", [0, 0, 20, 20], "0 0 0 0 re W n 1 g"],
  // Without its letters this text would no longer clip.
  ["BT /F 10 Tf 7 Tr (A) Tj ET 1 g", [0, 0, 9, 9], "BT /F 10 Tf 7 Tr [-600] TJ ET 0 0 0 0 re W n 1 g"],
  ["BI /W 1 /H 1 /BPC 8 /CS /G ID a\nEI 1 g", [0.5, 0.5, 9, 9], "1 g"],
  ["Q 1 0 0 1 5 5 cm q 1 g", [50, 50, 60, 60], "1 0 0 1 5 5 cm q 1 g Q"],
])("cuts %s", async (content, area, left) => {
  // The last case lies outside its area and shows the balancing alone: a `Q` without a `q` is
  // dropped, and an open `q` gets its `Q` at the end.
  expect(await redacted(content, area)).toBe(left);
});

test("a letter counts as covered by its middle, or by enough of its width and height", () => {
  const glyph = [0, 10].flatMap((y) => [0, 10].map((x) => ({ x, y })));
  // The corners were made row by row; the last two are swapped so that the quad runs around the
  // glyph instead of crossing itself.
  const quad = [glyph[0], glyph[1], glyph[3], glyph[2]] as const;
  const isUnder = (...coords: [number, number, number, number]) => glyphUnderAreas(quad, [rectFromCoords(...coords)]);
  // The middle, 5 5, lies just on the corner of this area, and touching is enough.
  expect(isUnder(5, 5, 20, 20)).toBe(true);
  // The middle is missed here, but half the width and a fifth of the height are covered. In the
  // next case the full width doesn't count, with only a tenth of the height.
  expect(isUnder(0, 0, 5, 2)).toBe(true);
  expect(isUnder(0, 0, 10, 1)).toBe(false);
  expect(isUnder(10, 0, 20, 10)).toBe(false);
});

test("leaves nothing of what it removes anywhere in the file", async () => {
  const text = (font = "F") => `BT /${font} 10 Tf 10 10 Td (SECRET) Tj ET`;
  const fonts = "/Font << /F 20 0 R >>";
  const form = (content: string, entries = "") =>
    testStream(content, `/Type /XObject /Subtype /Form /BBox [0 0 200 100] /Resources << ${fonts} ${entries} >>`);
  // Each line reaches the word by another way: plain text, marked content with its properties
  // inline or named, a form within a form, a picture, a pattern cell, a soft mask, and a glyph
  // that is itself a drawing. The last text, at height 80, lies above the area and has to survive.
  const content = [
    text(),
    `/Span << /MCID 0 /ActualText (SECRET) >> BDC ${text()} EMC`,
    `/Span /Named BDC ${text()} EMC`,
    "/Form Do /Picture Do",
    "/Pattern cs /Cell scn 0 0 200 100 re f",
    "/Mask gs 0 0 1 1 re f",
    "BT /Drawn 10 Tf 10 10 Td (a) Tj ET",
    "BT /F 10 Tf 100 80 Td (stays) Tj ET",
  ].join("\n");
  // Both pages share these resources. The first page's redaction must therefore also deal with the
  // names on the second, which would otherwise keep the old objects in the file.
  const resources = `/Resources << /Font << /F 20 0 R /Drawn 21 0 R >> /XObject << /Form 10 0 R /Picture 11 0 R >>
    /Pattern << /Cell 12 0 R >> /ExtGState << /Mask << /SMask << /S /Luminosity /G 13 0 R >> >> >>
    /Properties << /Named 23 0 R >> >>`;
  // Elements 31 and 32 are nested: only 32 refers to the marked content 0 of the page, but the
  // texts of 31 describe it too, so they have to go up the whole chain of parents. The entries
  // after the objects belong to the catalog, where `removeRemains` looks for the form and its XFA.
  const file = testPdf(
    {
      3: testPage(`/Contents 5 0 R ${resources} /Thumb 15 0 R /PieceInfo << /Old (SECRET) >> /Annots [16 0 R 17 0 R]`),
      // The second page names everything and draws none of it.
      4: testPage(`/Contents 6 0 R ${resources}`),
      5: testStream(content),
      6: testStream("0 g"),
      10: form("/Inner Do", "/XObject << /Inner 14 0 R >>"),
      11: testStream(
        "SECRET SECRET",
        "/Type /XObject /Subtype /Image /Width 1 /Height 13 /BitsPerComponent 8 /ColorSpace /DeviceGray",
      ),
      12: testStream(
        text(),
        `/PatternType 1 /PaintType 1 /BBox [0 0 200 100] /XStep 200 /YStep 100 /Resources << ${fonts} >>`,
      ),
      13: form(text()),
      14: form(text()),
      15: testStream("SECRET", "/Width 1 /Height 6 /BitsPerComponent 8 /ColorSpace /DeviceGray"),
      16: "<< /Type /Annot /Subtype /Link /Rect [10 10 20 20] /Contents (SECRET) >>",
      17: "<< /Type /Annot /Subtype /Widget /Rect [10 10 20 20] /Parent 18 0 R >>",
      18: "<< /T (field) /FT /Tx /V (SECRET) /Kids [17 0 R] >>",
      20: FONT,
      21: `<< /Type /Font /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 /LastChar 97 /Widths [1]
        /Encoding << /Differences [97 /a] >> /CharProcs << /a 22 0 R >> /Resources << >> >>`,
      22: testStream("1 0 d0 % SECRET"),
      23: "<< /ActualText (SECRET) >>",
      30: "<< /Type /StructTreeRoot /K 31 0 R >>",
      31: "<< /S /Sect /Alt (SECRET) /P 30 0 R /K [32 0 R] >>",
      32: `<< /S /Span /ActualText (SECRET) /P 31 0 R /Pg 3 0 R /K 0
        /A [<< /O /UserProperties /P [<< /N (Room) /V (SECRET) >>] >> 0 << /O /Layout /Width 9 >> 0] >>`,
      33: testStream("SECRET"),
    },
    "/StructTreeRoot 30 0 R /AcroForm << /Fields [18 0 R] /XFA 33 0 R >>",
  );
  const document = await loadPdf(file);
  // Twelve stand in streams: four in the page's content, two in the picture, and one each in
  // objects 12, 13, 14, 15, 22 and 33. Seven are dictionary values. The exact number makes sure
  // that the search sees each hiding place before the redaction.
  expect(everything(document).match(/SECRET/g)).toHaveLength(19);
  const counts = await redactPage(document, 0, [
    { rects: [rectFromCoords(0, 0, 200, 50)], fill: BLACK, overlayText: "gone" },
  ]);
  // The word has six letters and is drawn six times: three times on the page, and once each in the
  // inner form, the pattern cell and the mask. With the one drawn glyph that makes 37. The two
  // forms are the outer and the inner one.
  expect(counts).toMatchObject({ glyphsRemoved: 37, formsRewritten: 2, imagesRemoved: 1, annotationsRemoved: 2 });
  const saved = everything(await reopened(document));
  expect(saved).not.toContain("SECRET");
  expect(saved).toContain("stays");
  // Of the element's attributes only the user properties carry text, so the layout ones must stay.
  expect(saved).toContain("/Layout");
});

test("areas say what they are in every language", async () => {
  const loadFont = async (file: string) => new Uint8Array(readFileSync(PAGE_ASSETS.get(`fonts/pdf/${file}`)!));
  const document = await loadPdf(testPdf({ 3: testPage("/MediaBox [0 0 200 100]") }));
  const area = { fill: BLACK, align: "right", face: "Times-Roman" };
  // Decomposed, an accent is a character of its own; the text read back below is expected with
  // whole letters again.
  const texts = ["Začerněno".normalize("NFD"), "СЕКРЕТНО 機密", "Plain"];
  // Rows lie 30 apart and 25 high, counted from the bottom of the page, so the last text stands
  // highest and is read first.
  const areas = texts.map((overlayText, row) => ({
    ...{ ...area, overlayText },
    rects: [rectFromCoords(0, 30 * row, 150, 30 * row + 25)],
  }));
  await redactPages(document, new Map([[0, areas]]), { loadFont });
  const file = await savePdf(document);
  expect(faultsOf(file)).toBe("");
  const { error, stdout } = spawnSync("pdftotext", ["-", "-"], { input: file });
  // `error` is set when the program can't be started, so the check of the texts is skipped on
  // machines without it.
  if (!error) expect(stdout.toString().split(/\s*\n\s*/)).toEqual(["Plain", "СЕКРЕТНО 機密", "Začerněno", ""]);
});

/** Its first point lies at 27, 16: the bytes "EC" of 255. */
const MESH = `/ShadingType 4 /ColorSpace /DeviceGray /BitsPerCoordinate 8 /BitsPerComponent 8 /BitsPerFlag 8
  /Decode [0 100 0 60 0 1]`;
/**
 * Both texts start at 10 10 and lie inside the area of the cases below, 0 0 to 120 50. The text
 * that has to stay is set at 150 60, outside it.
 */
const LETTER = "BT /F 10 Tf 10 10 Td (x) Tj ET";
const FORM = "BT /F 10 Tf 10 10 Td (SECRET) Tj ET";

// Positions carry the point of some cases. The far glyph is set at 150 80, but draws at -14 -7
// times 10 from there, which is 10 10. Texts that start at -9 have their S beside the area, and E,
// from -3 to 3, touches it with its middle: without the borrowed font's size and widths this could
// not be known. The sampled gradient has 3 by 2 samples of one byte, just the six letters.
test.each<[string, string, string, Record<number, string>]>([
  ["strings that nothing shows", "BX (SECRET) own EX 0 g", "", {}],
  ["texts inside the properties of a mark", `/Span << /X [<< /E (SECRET) >>] >> BDC ${LETTER} EMC`, "", {}],
  ["a mark of nothing beside the text", `/Span << /ActualText (SECRET) >> BDC EMC ${LETTER}`, "", {}],
  ["a marked point", `/Span << /ActualText (SECRET) >> DP ${LETTER}`, "", {}],
  [
    "a glyph that draws far from its text",
    "BT /Drawn 10 Tf 150 80 Td (a) Tj ET",
    "/Drawn 20 0 R",
    {
      20: `<< /Type /Font /Subtype /Type3 /FontBBox [0 0 0 0] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 /LastChar 97 /Widths [1]
        /Encoding << /Differences [97 /a] >> /CharProcs << /a 21 0 R >> /Resources << /Font << /F 5 0 R >> >> >>`,
      21: testStream("1 0 d0 BT /F 1 Tf -14 -7 Td (SECRET) Tj ET"),
    },
  ],
  [
    "a form's text that is set in the font of the page around it",
    "BT /F 10 Tf ET /X Do",
    ">> /XObject << /X 20 0 R",
    { 20: testStream("BT -9 10 Td (SECRET) Tj ET", "/Subtype /Form /BBox [-9 0 200 100]") },
  ],
  [
    "a text whose font comes with a graphics state",
    "/X gs BT -9 10 Td (SECRET) Tj ET",
    ">> /ExtGState << /X << /Font [5 0 R 10] >>",
    {},
  ],
  ["a gradient of points", "/X sh", ">> /Shading << /X 20 0 R", { 20: testStream("SECRET", MESH) }],
  [
    "a gradient of samples",
    "/X sh",
    ">> /Shading << /X << /ShadingType 1 /ColorSpace /DeviceGray /Matrix [50 0 0 50 0 0] /Function 20 0 R >>",
    { 20: testStream("SECRET", "/FunctionType 0 /Domain [0 1 0 1] /Range [0 1] /Size [3 2] /BitsPerSample 8") },
  ],
  [
    "the gradient of a pattern",
    "/Pattern cs /X scn 5 5 20 20 re f",
    ">> /Pattern << /X << /PatternType 2 /Shading 20 0 R >>",
    { 20: testStream("SECRET", MESH) },
  ],
  [
    "a font that nothing else is set in",
    "BT /Own 10 Tf 10 10 Td (abcdef) Tj ET",
    "/Own 20 0 R",
    { 20: "<< /Type /Font /Subtype /Type1 /BaseFont /Courier /ToUnicode 21 0 R >>", 21: testStream("SECRET") },
  ],
  ["a form without its name", "/X Do", ">> /XObject << /X 20 0 R", { 20: testStream(FORM, "/BBox [0 0 200 100]") }],
  [
    "what a form's box hides",
    "/X Do",
    ">> /XObject << /X 20 0 R",
    { 20: testStream(FORM, "/Subtype /Form /BBox [150 80 160 90]") },
  ],
  ["what only printers read", "/X Do", ">> /XObject << /X 20 0 R", { 20: testStream("(SECRET) show", "/Subtype /PS") }],
  [
    "what the tags say of a form",
    "/X Do",
    ">> /XObject << /X 20 0 R",
    {
      20: testStream(LETTER, "/Subtype /Form /BBox [0 0 200 100]"),
      31: "<< /S /Figure /Alt (SECRET) /P 30 0 R /K << /Type /OBJR /Obj 20 0 R >> >>",
    },
  ],
])("takes out %s", async (_, content, resources, more) => {
  // The resources of a case land inside the font dictionary. Those that start with `>>` close it
  // and leave a dictionary of their own open, which the end of this string closes.
  const page = testPage(`/Contents 4 0 R /Resources << /Font << /F 5 0 R ${resources} >> >>`);
  const tags = { 30: "<< /Type /StructTreeRoot /K 31 0 R >>", 31: "<< /S /Document /P 30 0 R >>" };
  // `more` comes last so that a case can replace the plain element 31 with one that tells of its
  // form.
  const objects = {
    3: page,
    4: testStream(`${content} BT /F 9 Tf 150 60 Td (stays) Tj ET`),
    5: FONT,
    ...tags,
    ...more,
  };
  const document = await loadPdf(testPdf(objects, "/StructTreeRoot 30 0 R"));
  // Without this, a case whose word was never found in the first place would pass for nothing.
  expect(everything(document)).toContain("SECRET");
  await redactPage(document, 0, [{ rects: [rectFromCoords(0, 0, 120, 50)], fill: BLACK }]);
  const saved = everything(await reopened(document));
  expect(saved).not.toContain("SECRET");
  expect(saved).toContain("stays");
  // The text that stays is set in this font, so it must not be emptied along with fonts that lost
  // all their text.
  expect(saved).toContain("Courier");
});

test.each([
  ["a graphics state", "/X gs BT 20 60 Td (kept) Tj ET"],
  ["the page around a form", "/Form Do"],
])("a font that %s chooses for other texts stays whole", async (_, kept) => {
  const resources = "/Font << /F 5 0 R >> /ExtGState << /X << /Font [5 0 R 10] >> >> /XObject << /Form 6 0 R >>";
  const content = testStream(`BT /F 10 Tf (gone) Tj ET ${kept}`);
  // With neither a font operator nor fonts of its own, this form shows its text in whatever font
  // the page has set. `emptyUnusedFonts` can't tell which one that is from the form alone, so it
  // then spares them all.
  const form = testStream("BT 20 60 Td (kept) Tj ET", "/Subtype /Form /BBox [0 0 200 100] /Resources << >>");
  const page = testPage(`/Contents 4 0 R /Resources << ${resources} >>`);
  const document = await loadPdf(testPdf({ 3: page, 4: content, 5: FONT, 6: form }));
  await redactPage(document, 0, [{ rects: [rectFromCoords(0, 0, 200, 30)], fill: null }]);
  expect(everything(document)).toContain("Courier");
});

test("a plain gradient is painted beside the areas only", async () => {
  const gradient = "/Shading << /X << /ShadingType 2 /ColorSpace /DeviceGray /Coords [0 0 9 0] >> >>";
  const paint = (area: readonly number[]) => redacted("q 0 0 20 10 re W n /X sh Q", area, gradient);
  expect(await paint([30, 0, 40, 9])).toBe("q 0 0 20 10 re W n /X sh Q");
  // The area covers the clip's whole outline, so the gradient goes and an empty clip takes its
  // place.
  expect(await paint([-1, -1, 40, 19])).toBe("q 0 0 0 0 re W n Q");
  // The added clip is the clipped box grown by 1 on each side, with the area's share of it, 10 0
  // to 21 11, as a second outline. Under the even-odd rule of `W*` that share becomes a hole. The
  // inner `q` and `Q` keep this clip from lasting beyond the gradient.
  expect(await paint([10, 0, 40, 19])).toBe(
    "q 0 0 20 10 re W n q -1 -1 m 21 -1 l 21 11 l -1 11 l h 10 0 m 21 0 l 21 11 l 10 11 l h W* n /X sh Q Q",
  );
});

test("a gradient between points beside the areas stays", async () => {
  const mesh = testStream("SECRET", MESH);
  const page = testPage("/Contents 4 0 R /Resources << /Pattern << /X << /PatternType 2 /Shading 5 0 R >> >> >>");
  const objects = { 3: page, 4: testStream("/Pattern cs /X scn 0 0 200 100 re f"), 5: mesh };
  // In the mesh, S is the flag, E (69) gives 69 / 255 * 100 = 27 across, and C (67) gives 67 / 255
  // * 60 = 16 up. A box from 20 to 29 holds that point, one from 50 to 59 doesn't.
  const left = async (x: number) => {
    const document = await loadPdf(testPdf(objects));
    await redactPage(document, 0, [{ rects: [rectFromCoords(x, 10, x + 9, 20)], fill: null }]);
    return everything(document).includes("SECRET");
  };
  expect([await left(20), await left(50)]).toEqual([false, true]);
});

test("a form that another page draws stays for that page", async () => {
  const page = testPage("/Contents 5 0 R /Resources << /XObject << /X 6 0 R >> >>");
  const form = testStream(
    "BT /F 10 Tf (SHARED) Tj ET",
    "/Subtype /Form /BBox [0 0 99 99] /Resources << /Font << /F 7 0 R >> >>",
  );
  const document = await loadPdf(testPdf({ 3: page, 4: page, 5: testStream("/X Do"), 6: form, 7: FONT }));
  const area = [{ rects: [rectFromCoords(0, 0, 99, 99)], fill: null }];
  await redactPage(document, 0, area);
  // The first page now draws a redacted copy, while the second still draws the original. Once both
  // are redacted, nothing draws the original and it has to leave the file.
  expect(everything(document).match(/SHARED/g)).toHaveLength(1);
  await redactPage(document, 1, area);
  expect(everything(document)).not.toContain("SHARED");
});

test("changes nothing when one of the pages can't be read whole", async () => {
  const damaged = testStream("not packed", "/Filter /LZWDecode /DecodeParms << /Predictor 99 >> /Length 3");
  const pages = {
    3: testPage("/Contents 5 0 R"),
    4: testPage("/Contents [5 0 R 6 0 R]"),
    5: testStream("0 0 5 5 re f"),
  };
  const document = await loadPdf(testPdf({ ...pages, 6: damaged.replace("/LZWDecode", "/Crypt") }));
  const area = [{ rects: [rectFromCoords(0, 0, 99, 99)], fill: null }];
  await expect(redactPages(document, new Map([0, 1].map((page) => [page, area])))).rejects.toThrow(
    "could not be read whole",
  );
  // The first page can be read and comes first in the map, so its square would be gone had it been
  // redacted before the second page was found unreadable.
  expect(contentText(pageContentBytes(pageByIndex(document, 0)))).toContain("0 0 5 5 re f");
});

test("forms that draw one another without end are refused in time", async () => {
  const form = (next: number, content: string) =>
    testStream(
      content,
      `/Type /XObject /Subtype /Form /BBox [0 0 200 100] /Resources << /XObject << /X ${next} 0 R >> >>`,
    );
  // Forms 10 to 19 each draw the next one ten times, so form 20 would be drawn 10 to the power of
  // 10 times. The chain does end, but following each drawing would take far too long; a limit on
  // the number of forms has to stop it.
  const levels = Object.fromEntries(
    Array.from({ length: 10 }, (_, level) => [10 + level, form(11 + level, "/X Do ".repeat(10))]),
  );
  const page = testPage("/Contents 4 0 R /Resources << /XObject << /X 10 0 R >> >>");
  const document = await loadPdf(
    testPdf({ 3: page, 4: testStream("/X Do"), ...levels, 20: form(21, "0 0 200 100 re f") }),
  );
  const area = { rects: [rectFromCoords(0, 0, 9, 9)], fill: null };
  await expect(redactPage(document, 0, [area])).rejects.toThrow("more forms than can be looked into");
});
