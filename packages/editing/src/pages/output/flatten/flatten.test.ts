/*
 * Builds small PDFs in memory, flattens them and checks the counts, the operators on the page and
 * the annotations that remain. Nearly all expected numbers follow from two fixtures: an appearance
 * box of 10 by 10 and annotations that are 20 wide and 10 high at (20, 20). The tests for check
 * box states and for placement call giveLooks, placementMatrix and noRotateMatrix directly,
 * without flattening.
 */
import { readFileSync } from "node:fs";
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { decodeStream } from "@quorvel/pdf/library/boundedDecoding";
import { PDFDict, PDFName, type PDFRawStream } from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { listAttachments } from "../../files/attachments/listAttachments";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { annotationsOf } from "../../frame/pageTree";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { drawnContents } from "../testContent";
import { daColour } from "./fieldLooks";
import { type FlattenOptions, flattenPdf } from "./flatten";
import { giveLooks } from "./givenLooks";
import { noRotateMatrix, placementMatrix } from "./placementMatrix";

/**
 * A box of 10 by 10 on a rectangle of 20 by 10 is scaled by 2 across and 1 up, which gives the `2
 * 0 0 1 20 20 cm` expected below.
 */
const LOOK = testStream("0 0 5 5 re f", "/BBox [0 0 10 10] /Resources << >>");
const markup = (entries: string) => `<< /Type /Annot /Rect [20 20 40 30] ${entries} >>`;
const field = (entries: string) => markup(`/Subtype /Widget ${entries}`);

/** A page with these annotations, which are the objects from 10 on; object 9 is an appearance. */
function drawingWith(annotations: readonly string[], page = "", catalog = ""): Uint8Array {
  const refs = annotations.map((_, index) => `${index + 10} 0 R`);
  const objects = Object.fromEntries(annotations.map((annotation, index) => [index + 10, annotation]));
  // The page's own content leaves a saved state open and the fill white. Whatever is passed in is
  // listed under both Annots and Fields, even a plain stream that merely serves as an appearance.
  const own = { 3: testPage(`/Contents 4 0 R /Annots [${refs.join(" ")}] ${page}`), 4: testStream("q 1 g"), 9: LOOK };
  return testPdf({ ...own, ...objects }, `/AcroForm << /Fields [${refs.join(" ")}] ${catalog} >>`);
}

// Of the four annotations with an appearance stream of their own, the one with flag 2 is hidden,
// so three are drawn. The page already uses the name QvFlat0, so new names must start at QvFlat1.
// The one with /OC has to stay inside marked content, or its layer could no longer switch it off.
test("what shows becomes part of the page, and the rest is told", async () => {
  const bytes = drawingWith(
    [
      markup("/Subtype /Square /AP << /N 9 0 R >> /F 4"),
      markup("/Subtype /Square /AP << /N 9 0 R >> /F 2"),
      markup("/Subtype /Square /AP << /N 9 0 R >> /OC << /Type /OCMD >>"),
      markup("/Subtype /Link"),
      markup("/Subtype /Popup /Parent 10 0 R"),
      markup("/Subtype /Highlight"),
      field("/FT /Sig /T (s) /V << /Type /Sig >>"),
      field("/FT /Btn /AS /Off /AP << /N << /Yes 9 0 R >> >>"),
      markup("/Subtype /FileAttachment /AP << /N 9 0 R >> /FS << /F (a.txt) /EF << /F 9 0 R >> >>"),
    ],
    "/Resources << /XObject << /QvFlat0 9 0 R >> >>",
  );
  // A signature that has a value stops flattening unless the caller allows it.
  await expect(flattenPdf(bytes)).rejects.toThrow("This drawing is signed.");
  const { bytes: flat, ...counts } = await flattenPdf(bytes, { allowSigned: true });
  expect(faultsOf(flat)).toBe("");
  expect(counts).toEqual({ drawn: 3, dropped: 2, pages: 1, signatures: 1, left: 1 });
  const [content] = await drawnContents(flat);
  expect(content).toContain(
    "q 2 0 0 1 20 20 cm /QvFlat1 Do Q\n/OC /QvFlatOC0 BDC\nq 2 0 0 1 20 20 cm /QvFlat2 Do Q\nEMC",
  );
  const document = await loadPdf(flat);
  const kept = annotationsOf(document.getPages()[0].node).map((ref) => String(document.context.lookup(ref)));
  expect(kept.map((text) => /\/Subtype \/(\w+)/.exec(text)?.[1])).toEqual(["Link", "Highlight", "Widget"]);
  // The annotation of the attachment is now part of the page, but its file must still be found in
  // the document.
  expect((await listAttachments(flat)).embedded.map(({ name }) => name)).toEqual(["a.txt"]);
  // On paper, only annotations with the print flag (4) count, and just the first one has it.
  const printed = await flattenPdf(bytes, { allowSigned: true, forPrint: true });
  expect(printed).toMatchObject({ drawn: 1 });
});

// The note has no appearance and stays, so its hidden reply and the reply's window stay too, and
// neither is counted. The square is drawn, and its window goes with it, also uncounted.
test("a note that stays keeps its replies and their windows", async () => {
  const bytes = drawingWith([
    markup("/Subtype /Text /Contents (Too low) /Popup 12 0 R"),
    markup("/Subtype /Text /Contents (Raised) /IRT 10 0 R /F 2"),
    markup("/Subtype /Popup /Parent 11 0 R"),
    markup("/Subtype /Square /AP << /N 9 0 R >> /Popup 14 0 R"),
    markup("/Subtype /Popup /Parent 13 0 R"),
  ]);
  const { bytes: flat, ...counts } = await flattenPdf(bytes);
  expect(counts).toEqual({ drawn: 1, dropped: 0, pages: 1, signatures: 0, left: 1 });
  const document = await loadPdf(flat);
  const kept = annotationsOf(document.getPages()[0].node).map((ref) => String(document.context.lookup(ref)));
  // Contents are written before the /Popup entry, so a note yields its text here and only a window
  // yields the word Popup.
  expect(kept.map((text) => /\((.*)\)|Popup/.exec(text)?.[0])).toEqual(["(Too low)", "(Raised)", "Popup"]);
});

test("fields without a look show their values", async () => {
  // Null stands for a field with nothing to draw, which is dropped. Size 0 means one that fits: 10
  // / 1.2 = 8.33, rounded down to 8.3. The text of several lines needs 3 * 4 * 1.2 = 14.4 of a
  // height of 10, but sizes stop shrinking at 4. In the comb, two cells are 10 wide each and an
  // "i" at size 5 is 1.11 wide, so the first starts at 20 + (10 - 1.11) / 2 = 24.445 and the third
  // letter is cut off.
  const cases: [entries: string, shown: RegExp | null][] = [
    ["/FT /Tx /V (a\nb) /DA (/Helv 0 Tf 1 0 0 rg)", /1 0 0 rg .* 8.3 Tf .*\(a b\) Tj/],
    ["/FT /Tx /V (one two three four) /Ff 4096 /DA (/Helv 4 Tf)", /\(one two\) Tj .*\(three\) Tj .*\(four\) Tj/],
    ["/FT /Tx /V (secret) /Ff 8192", null],
    [
      "/FT /Tx /V (iii) /Ff 16777216 /MaxLen 2 /DA (/Helv 5 Tf)",
      / 24.445 \S+ Tm \(i\) Tj 1 0 0 1 34.445 \S+ Tm \(i\) Tj ET/,
    ],
    ["/FT /Ch /V (3) /Opt [[(3) (March)]]", /\(March\) Tj/],
    ["/FT /Ch /V (b) /Opt [(a) (b)] /DA (/Helv 3 Tf)", / re f\nBT .*\(a\) Tj .*\(b\) Tj/],
    ["/FT /Tx /V (a) /MK << /R 90 >>", /^q 0 1 -1 0 40 20 cm\n/m],
    ["/FT /Btn /V /Yes", /\(3\) Tj/],
    ["/FT /Btn /V /Yes /Ff 32768", null],
    ["/FT /Btn /AS /Off /MK << /BG [0.5] >>", /0.5 g 20 20 20 10 re f/],
    [
      "/FT /Btn /Ff 65536 /MK << /CA (Send this away) /BC [1 0 0] >> /BS << /W 2 >>",
      /1 0 0 RG 2 w .*\n.*\n.*\(Send this away\) Tj/,
    ],
  ];
  for (const [entries, shown] of cases) {
    const { bytes, drawn, dropped } = await flattenPdf(drawingWith([field(entries)]));
    // The entries are part of the comparison so that a failure names its case.
    expect([entries, drawn, dropped]).toEqual([entries, shown ? 1 : 0, shown ? 0 : 1]);
    if (shown) expect((await drawnContents(bytes))[0]).toMatch(shown);
    expect(faultsOf(bytes)).toBe("");
    // The form goes with its last field, whether that was drawn or dropped.
    expect(dictEntry((await loadPdf(bytes)).catalog, "AcroForm")).toBeNull();
  }
  const courier = "<< /Type /Font /Subtype /Type1 /BaseFont /Courier /Encoding /WinAnsiEncoding >>";
  // The first field takes font, size and alignment from the form: "ab" in Courier at 5 is 6 wide,
  // so it starts at 40 - 6 - 2 = 32, on the baseline 25 - 0.4 * 5 = 23. The second names a font
  // that the form doesn't have and falls back to Helvetica; its own /Q 0 wins over the form's 2,
  // so it starts at 20 + 2 = 22.
  const styled = drawingWith(
    [field("/FT /Tx /V (ab)"), field("/FT /Tx /V (ab) /DA (/Lost 5 Tf) /Q 0")],
    "",
    `/DR << /Font << /Cour ${courier} >> >> /DA (/Cour 5 Tf) /Q 2`,
  );
  const [own] = await drawnContents((await flattenPdf(styled)).bytes);
  expect(own).toContain("/QvFlatFont 5 Tf 1 0 0 1 32 23 Tm (ab) Tj");
  expect(own).toContain("/QvFlatHelv 5 Tf 1 0 0 1 22 23 Tm (ab) Tj");
  // NeedAppearances makes the stored appearance outdated, so the value is drawn instead. For print
  // the same field is dropped, as it lacks the print flag.
  const outdated = drawingWith([field("/FT /Tx /V (new) /AP << /N 9 0 R >>")], "", "/NeedAppearances true");
  expect((await drawnContents((await flattenPdf(outdated)).bytes))[0]).toContain("(new) Tj");
  expect(await flattenPdf(outdated, { forPrint: true })).toMatchObject({ drawn: 0, dropped: 1 });
  // An appearance without a BBox can't be placed. The field is drawn if the form asks for new
  // looks, and dropped otherwise.
  const boxless = field("/FT /Btn /V /Yes /AS /Yes /AP << /N << /Yes 11 0 R >> >>");
  const parts = [boxless, testStream("")];
  expect(await flattenPdf(drawingWith(parts, "", "/NeedAppearances true"))).toMatchObject({ drawn: 1, dropped: 0 });
  expect(await flattenPdf(drawingWith(parts))).toMatchObject({ drawn: 0, dropped: 1 });
  // The last operator with enough numbers wins and its numbers are kept within 0 and 1, so `2 g`
  // gives 1. Black stands in where there is none, as for `1 rg`, which lacks two numbers.
  expect(["", "1 0 0 rg 2 g", "x 0 0 1 0 k (", "1 rg"].map(daColour)).toEqual([[0], [1], [0, 0, 1, 0], [0]]);
});

test("pages that are read for their words say what is chosen in fields", async () => {
  const looks = "/AP << /N << /Yes 9 0 R /Off 9 0 R >> >>";
  const bytes = drawingWith([
    field("/FT /Ch /V [(b) (c)] /Opt [(a) (b) (c)] /DA (/Helv 3 Tf) /AP << /N 9 0 R >>"),
    field("/FT /Ch /Opt [(d)] /AP << /N 9 0 R >>"),
    field(`/FT /Btn /V /Yes /AS /Yes ${looks}`),
    field(`/FT /Btn /V /Off /AS /Off ${looks}`),
    field("/FT /Tx /V (e) /AP << /N 9 0 R >>"),
  ]);
  const wordsIn = async (options: FlattenOptions) =>
    (await drawnContents((await flattenPdf(bytes, options)).bytes))[0].match(/\(\w+\) Tj/g);
  // Only chosen options are written, so (a) and (d) are missing, and the checked box reads as X.
  // The text field keeps its own appearance, so (e) is not written either.
  expect(await wordsIn({ markups: "texts" })).toEqual(["(b) Tj", "(c) Tj", "(X) Tj"]);
  // By default the stored appearances are used, and these hold no text; `match` then gives null.
  expect(await wordsIn({})).toBeNull();
});

test("check boxes get a look for each of their states, as long as these are known", async () => {
  const parts = [field("/FT /Btn /AS /Yes /AP << /N << /Yes 12 0 R >> >>"), field("/FT /Btn"), testStream("")];
  const document = await loadPdf(drawingWith(parts));
  // The third entry is the appearance stream, which drawingWith lists as well.
  const refs = annotationsOf(document.getPages()[0].node).slice(0, 2);
  const [box, unknown] = refs.map((ref) => document.context.lookup(ref, PDFDict));
  // The name of the checked state comes from the existing appearances. The second box has none, so
  // it gets no look.
  expect([await giveLooks(document, [box]), await giveLooks(document, [unknown])]).toEqual([true, false]);
  const states = dictEntry(dictEntry(box, "AP")!, "N")!;
  const contents = states.keys().map((state) => latin1Text(decodeStream(states.lookup(state) as PDFRawStream, 999)));
  // Off gets an empty stream of its own, so that both states have an entry.
  expect([states.keys().map(String), contents]).toEqual([
    ["/Yes", "/Off"],
    [expect.stringContaining("Tj"), ""],
  ]);
});

test("letters that no standard font has are drawn with a font of their own, or the field stays", async () => {
  const bytes = drawingWith([field("/FT /Tx /T (x) /V <FEFF0633064406270645>")]);
  // Any other file gives null, so the text has to be drawn with this one font.
  const loadFont = async (file: string) =>
    file === "NotoSansArabic-400.ttf" ? new Uint8Array(readFileSync(`public/fonts/pdf/${file}`)) : null;
  const flat = await flattenPdf(bytes, { loadFont });
  expect(flat).toMatchObject({ drawn: 1, left: 0 });
  expect(faultsOf(flat.bytes)).toBe("");
  const objects = (await loadPdf(flat.bytes)).context.enumerateIndirectObjects().map(([, object]) => String(object));
  expect(objects.some((object) => object.includes("/Type3"))).toBe(true);
  // A value that can't be shown is not lost: the field counts as left, not as dropped, and remains
  // in Annots.
  const without = await flattenPdf(bytes);
  expect(without).toMatchObject({ drawn: 0, dropped: 0, left: 1 });
  const { node } = (await loadPdf(without.bytes)).getPages()[0];
  expect([annotationsOf(node).length, node.has(PDFName.of("Annots"))]).toEqual([1, true]);
});

test("appearances are placed on the rectangles of their annotations", () => {
  const rect = { x1: 10, y1: 20, x2: 30, y2: 60 };
  const box = { x1: 0, y1: 0, x2: 20, y2: 10 };
  // The matrix turns the box to -10 to 0 across and 0 to 20 up. Filling 20 by 40 takes a scale of
  // 2 both ways, and the left edge at -20 needs a shift of 30 to reach 10.
  expect(placementMatrix(box, [0, 1, -1, 0, 0, 0], rect)).toEqual([2, 0, 0, 2, 30, 20]);
  expect(placementMatrix({ ...box, x2: 1e-8 }, [1, 0, 0, 1, 0, 0], rect)).toBeNull();
  // The upper left corner (10, 60) stays where it is. For 90, x is -60 + 70 = 10 and y is 10 + 50
  // = 60. A turn of -90 equals one of 270.
  expect([0, 90, 180, 270, -90].map((rotation) => noRotateMatrix(rotation, rect))).toEqual([
    null,
    [0, 1, -1, 0, 70, 50],
    [-1, 0, 0, -1, 20, 120],
    [0, -1, 1, 0, -50, 70],
    [0, -1, 1, 0, -50, 70],
  ]);
});
