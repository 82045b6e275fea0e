/*
 * Small PDF files, written out as numbered objects, go through toPdfA, and the outcome is compared
 * with the expected notes, dictionaries and page content. The helper converted looks for faults in
 * the saved bytes and loads them again, so what is asserted holds for the written file and not
 * just for the document in memory. Refusals call toPdfA directly and look at the error and its
 * reasons. Patterns can stay short because textOf first shrinks each run of white space to one
 * blank. The tests on letters build their input around the font program in face.
 */
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { PDFArray, PDFDict, type PDFDocument, PDFName, type PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { fontFromDict } from "../content/font-metrics/fontFromDict";
import { decodedStreamBytes } from "../content/streams/storedStreams";
import { contentText } from "../content/streams/streamTokens";
import type { PdfAPart } from "../files/document-facts/checkReport";
import { loadPdf } from "../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../testPdfs";
import { PdfAError, toPdfA } from "./pdfA";

const face = new Uint8Array(
  readFileSync(
    fileURLToPath(
      new URL("../../../../../node_modules/pdfjs-dist/standard_fonts/LiberationSans-Regular.ttf", import.meta.url),
    ),
  ),
);

/**
 * Fails the calling test as soon as the saved file has a fault, before any of its own expectations
 * run. The time is fixed, so dates in the result can be compared word for word.
 */
async function converted(bytes: Uint8Array, part: PdfAPart = "2b") {
  const result = await toPdfA(bytes, { part, fonts: { regular: face }, now: new Date("2026-01-02T03:04:05Z") });
  expect(faultsOf(result.bytes)).toBe("");
  const document = await loadPdf(result.bytes);
  return { ...result, document, catalog: textOf(document.catalog) };
}

/**
 * Object numbers may change in a conversion, which is why the patterns that are matched against
 * this text say \d+ 0 R where a reference stands.
 */
const textOf = (object: unknown) => String(object).replace(/\s+/g, " ");
const annotationsOf = (document: PDFDocument) => document.getPages()[0].node.lookup(PDFName.of("Annots"), PDFArray);

/**
 * Object 4 has to be an appearance stream in the file that uses this, since both looks point to
 * it. The entries come last and bring the flags or actions that a test is about.
 */
const markup = (entries: string) =>
  `<< /Type /Annot /Subtype /Square /Rect [0 0 9 9] /AP << /N 4 0 R /D 4 0 R >> ${entries} >>`;

// One file holds something for each of eight notes, beside look-alikes that have to survive. The
// fonts named /AA and /TR share their names with trigger actions and transfer functions, but are
// mere resource names here.
test("what can go without being seen is taken out, and all that looks like it stays", async () => {
  const { fixed, document, catalog } = await converted(
    testPdf(
      {
        3: testPage("/Contents 5 0 R /Annots [6 0 R 7 0 R 8 0 R] /Resources 9 0 R /AA << /O << /S /JavaScript >> >>"),
        4: testStream("", "/Subtype /Form /BBox [0 0 9 9]"),
        5: testStream("BT /AA 9 Tf (a) Tj ET"),
        6: markup("/F 2"),
        7: markup("/F 256 /A << /S /URI /URI (https://a.example) /Next << /S /Launch >> >>"),
        8: "<< /Type /Annot /Subtype /Popup /Rect [0 0 9 9] /F 2 >>",
        9: "<< /Font << /AA 10 0 R /TR 10 0 R >> /ExtGState << /G << /TR /Identity /SMask << /S /Alpha /G 4 0 R /TR /Identity >> >> >> >>",
        10: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
        11: "<< /Type /OCG /Name (Walls) >>",
      },
      "/OpenAction << /S /JavaScript >> /Names << /JavaScript << >> >> /Version /2.0 " +
        "/OCProperties << /OCGs [11 0 R] /D << /Order [] /AS [] >> /Configs [<< /Name (Mine) >> << >>] >>",
    ),
  );
  // The list is compared in order, so moving a step of the cleaning changes this result even when
  // the file comes out the same.
  expect(fixed).toEqual([
    "Opening script removed",
    "Document scripts removed",
    "Markups set to print",
    "Hidden markups removed",
    "Trigger actions removed",
    "Forbidden actions removed",
    "Transfer functions removed",
    "Fonts embedded",
  ]);
  // Object 6 is hidden by its flag 2 and goes. The popup, object 8, has the same flag and stays,
  // as does object 7.
  expect(annotationsOf(document).size()).toBe(2);
  const kept = textOf(annotationsOf(document).lookup(0));
  // Flags of 256 have become 4, the flag for printing. The web link is kept, while the Launch
  // action chained to it by /Next is gone.
  expect([kept.includes("/F 4"), kept.includes("a.example"), kept.includes("/Next")]).toEqual([true, true, false]);
  const resources = textOf(document.getPages()[0].node.Resources());
  // The soft mask has a /TR of its own, which is allowed to be /Identity and has to outlive the
  // removal of the transfer function in the graphics state around it.
  expect(resources).toMatch(/\/AA \d+ 0 R \/TR \d+ 0 R.*\/Alpha .*\/TR \/Identity/);
  expect(catalog).not.toMatch(/OpenAction|Version/);
  const layers = textOf(document.catalog.lookup(PDFName.of("OCProperties"), PDFDict));
  // The group was listed in /OCGs but not in the empty /Order, and is added there. The named
  // configuration is still present after it.
  expect(layers).toMatch(/\/Order \[ \d+ 0 R \].*Mine/);
});

// The settings have no /OFF list. The layer is hidden just by its /Usage, which /AS applies on
// viewing, so the state has to be written down as /OFF to last without that automatism.
test("a layer that a file hides by what it is for stays hidden", async () => {
  const settings = "/Order [4 0 R] /AS [<< /Event /View /Category [/View] /OCGs [4 0 R] >>]";
  const notes = "<< /Type /OCG /Name (Notes) /Usage << /View << /ViewState /OFF >> >> >>";
  const file = testPdf({ 3: testPage(), 4: notes }, `/OCProperties << /OCGs [4 0 R] /D << ${settings} >> >>`);
  const { document } = await converted(file);
  expect(textOf(document.catalog.lookup(PDFName.of("OCProperties")))).toMatch(/\/OFF \[ \d+ 0 R \]/);
});

// This field prints and has a normal appearance, so there is nothing to mend. The metadata, screen
// intent and file identifier are still written, but toPdfA makes no note of them.
test("only what was mended is told", async () => {
  const field = "<< /Type /Annot /Subtype /Widget /FT /Tx /T (a) /F 4 /Rect [0 0 9 9] /AP << /N 5 0 R >> >>";
  const look = testStream("", "/Subtype /Form /BBox [0 0 9 9]");
  const { fixed } = await converted(testPdf({ 3: testPage("/Annots [4 0 R]"), 4: field, 5: look }));
  expect(fixed).toEqual([]);
});

test("the file says what it is, and keeps the identifier that it began with", async () => {
  const info = "<< /Title (Plan <1>) /CreationDate (never) /Trapped /False >>";
  // The creation date is no date, and the title has angle brackets that XML can't take as they
  // are. Of the two identifiers the first has to stay and the second has to be replaced.
  const file = testPdf({ 3: testPage(), 4: info }, "", "/Info 4 0 R /ID [<AB> <CD>]");
  const { bytes, document } = await converted(file, "3b");
  const text = Buffer.from(bytes).toString("latin1");
  expect(text).toContain("<pdfaid:part>3</pdfaid:part><pdfaid:conformance>B</pdfaid:conformance>");
  expect(text).toContain("Plan &lt;1&gt;");
  expect(text).toContain("<xmp:ModifyDate>2026-01-02T03:04:05Z</xmp:ModifyDate>");
  // A date that can't be read is left out and not replaced by the time of the conversion.
  expect(text).not.toContain("xmp:CreateDate");
  const identifiers = textOf(document.context.trailerInfo.ID);
  expect(identifiers).toMatch(/^\[ <AB> <[0-9a-f]{32}> \]$/i);
  // The same bytes at the same time give another identifier, and as the first half is fixed to AB,
  // the difference lies in the second.
  expect(textOf((await converted(file, "3b")).document.context.trailerInfo.ID)).not.toBe(identifiers);
});

test("attachments are described where they may stay", async () => {
  const names = "/Names << /EmbeddedFiles << /Names [(a) 4 0 R] >> >>";
  // The file specification has no /UF and no /AFRelationship, and the catalog has no /AF. Part 3b
  // wants them, and the conversion adds all three.
  const file = testPdf({ 3: testPage(), 4: "<< /F (b.txt) /EF << /F 5 0 R >> >>", 5: testStream("b") }, names);
  const { document, catalog, fixed } = await converted(file, "3b");
  expect(fixed).toEqual(["Attachments described"]);
  const attached = document.catalog.lookup(PDFName.of("AF"), PDFArray);
  expect([attached.size(), catalog.includes("/AF")]).toEqual([1, true]);
  expect(textOf(attached.lookup(0))).toMatch(/\/AFRelationship \/Unspecified \/UF/);
  // The very same file is refused as 2b, for here the attachment itself breaks the rule and
  // describing it doesn't help.
  await expect(toPdfA(file, { part: "2b" })).rejects.toThrow(
    /^This file cannot be made PDF\/A-2b: No attachments \(PDF\/A-2b\): \d+ 0 R$/,
  );
});

test("what can't be mended is refused with its reasons", async () => {
  const font = "<< /Type /Font /Subtype /Type1 /BaseFont /Courier >>";
  const file = testPdf({
    3: testPage(`/Contents 4 0 R /Resources << /Font << /F ${font} >> >>`),
    4: testStream("0 0 0 1 k"),
  });
  // The error is caught as a value so that its class and its reasons can be checked from one run.
  // Were the file converted after all, the result would land here and fail the next line.
  const error = await toPdfA(file, { part: "2b" }).catch((reason: unknown) => reason);
  expect(error).toBeInstanceOf(PdfAError);
  // No font files are given, so Courier can't be embedded, and the operator k sets a CMYK colour.
  // Each broken rule gives one reason.
  expect((error as PdfAError).reasons).toEqual([
    "Every font embedded: Courier",
    "No CMYK colour without a CMYK output intent: page 1",
  ]);
  // The cast gets a part past the type that toPdfA has to turn down at run time.
  await expect(toPdfA(file, { part: "1b" as PdfAPart })).rejects.toThrow("PDF/A part must be 2b or 3b.");
});

/**
 * Makes one character of each byte, so that a binary font program can be put into a stream that is
 * written as a string.
 */
const latin1 = (bytes: Uint8Array) => Buffer.from(bytes).toString("latin1");

/** A page that shows a text in the face, which is in the file. */
const lettered = (text: string, font: string, flags = 32, program = latin1(face)) =>
  testPdf({
    3: testPage("/Contents 4 0 R /Resources << /Font << /F 5 0 R >> >>"),
    4: testStream(`BT /F 10 Tf 2 Tc ${text} ET`),
    5: `<< /Type /Font /Subtype /TrueType /BaseFont /Face /FontDescriptor 6 0 R ${font} >>`,
    6: `<< /Type /FontDescriptor /FontName /Face /Flags ${flags} /FontFile2 7 0 R >>`,
    7: testStream(program),
  });

// Each row has the font's entries, its flags, the text operator and the pattern for the settled
// content. In the first two the file claims 600 for A, so the letter after it would move once the
// true width is written. The third has the right width, and its text must stay as it is although
// its font is mended.
test.each([
  // The face has 667 for A and 278 for a blank.
  ["/Encoding /WinAnsiEncoding /FirstChar 65 /Widths [600 667]", 32, "(AB) Tj", /\[ ?<41> 66\.992 <42> ?\] TJ/],
  ["/Encoding /WinAnsiEncoding /FirstChar 65 /Widths [600]", 32, "[5 (A) 7] TJ", /\[5 <41> 66\.992 7\] TJ/],
  ["/Encoding << /Differences [1 /A] >> /FirstChar 1 /Widths [667]", 4, "<01> Tj", /<01> Tj/],
])("letters agree with their fonts and stay where they were: %s", async (font, flags, text, settled) => {
  const { fixed, document } = await converted(lettered(text, font, flags));
  expect(fixed).toEqual(["Letters fitted to their fonts"]);
  const page = document.getPages()[0].node;
  const content = contentText(decodedStreamBytes(page.Contents() as PDFStream, 999)!);
  // The face's exact width for A is 666.992, and 666.992 - 600 = 66.992 is taken back behind the
  // letter. B was declared as 667, near enough to need no number. In the second row the file's own
  // 5 and 7 stay apart from the correction.
  expect(content.replace(/\s+/g, " ")).toMatch(settled);
  const shown = textOf(page.Resources()?.lookup(PDFName.of("Font"), PDFDict).lookup(PDFName.of("F")));
  expect(shown).toMatch(/\/Widths \[ 66[67]/);
});

test("a font that can't be mended is named", async () => {
  // The reasons are taken straight from the error, so a file that is converted against expectation
  // gives undefined and fails the comparison.
  const reasonsOf = (file: Uint8Array) => toPdfA(file, { part: "2b" }).catch(({ reasons }: PdfAError) => reasons);
  // Code 1 is given a Chinese character for which the face has no glyph. The font program itself
  // can be read, unlike the one in the second half of the test.
  const chinese = "/Encoding << /BaseEncoding /WinAnsiEncoding /Differences [1 /uni6F22] >>";
  const missing = lettered("<01> Tj", chinese);
  expect(await reasonsOf(missing)).toEqual(["Letters as the embedded fonts have them: Face (letters missing)"]);
  const damaged = lettered("(A) Tj", "/Encoding /WinAnsiEncoding", 32, "junk");
  expect(await reasonsOf(damaged)).toEqual(["Letters as the embedded fonts have them: Face (not readable)"]);
});

test("every reader finds all pages; a file that lacks some isn't converted", async () => {
  // A /Count that is a string is replaced by the number of pages found, here 1.
  const { document } = await converted(testPdf({ 2: "<< /Type /Pages /Kids [3 0 R] /Count (x) >>", 3: testPage() }));
  expect(textOf(document.catalog.Pages())).toContain("/Count 1");
  // The second kid, object 9, isn't in the file, so a page would be lost without a word if the
  // conversion went on.
  const torn = testPdf({ 2: "<< /Type /Pages /Kids [3 0 R 9 0 R] /Count 2 >>", 3: testPage() });
  await expect(toPdfA(torn, { part: "2b" })).rejects.toThrow("Some pages of the drawing cannot be read");
});

test("what the standard wants to be told of colours, fonts and pictures is told", async () => {
  // The space mixes a spot colour with black. Its function in object 6 drops the gold and gives 1
  // - black three times, so tints of 0.3 and 1 become 0 0 0.
  const resources = "/Resources << /ColorSpace << /S [/DeviceN [/Gold /Black] /DeviceRGB 6 0 R] >> >>";
  const { document, report } = await converted(
    testPdf(
      {
        3: testPage(`/Contents 5 0 R ${resources}`),
        4: "<< /GTS_PDFXVersion (PDF/X-3:2002) >>",
        5: testStream("BI /W 1 /H 1 /BPC 8 /CS /G /I true ID a\nEI"),
        6: testStream("{ 1 exch sub exch pop dup dup }", "/FunctionType 4 /Domain [0 1 0 1] /Range [0 1 0 1 0 1]"),
      },
      "",
      "/Info 4 0 R",
    ),
  );
  expect(report.pass).toBe(true);
  const [{ node }] = document.getPages();
  expect(textOf(node.Resources())).toMatch(/\/Colorants << \/Gold \[ \/Separation \/Gold \/DeviceRGB/);
  // The word true could only come from the inline image's /I entry, which asks for smoothing and
  // has to be gone.
  expect(contentText(decodedStreamBytes(node.lookup(PDFName.of("Contents")) as PDFStream, 999)!)).not.toContain("true");
  expect(textOf(document.context.lookup(document.context.trailerInfo.Info))).not.toContain("GTS_PDFX");
});

test("Times, Courier and symbols that the file lacks get faces of the same widths, and all letters stay", async () => {
  // These paths start from the working directory, unlike that of face, so the tests have to run
  // where node_modules lies.
  const file = (name: string) =>
    new Uint8Array(readFileSync(`node_modules/pdfjs-dist/standard_fonts/Foxit${name}.pfb`));
  // The keys are standard names. The file asks for TimesNewRomanPS-BoldMT, which has to find its
  // way to Times-Bold.
  const fonts = { "Times-Bold": file("SerifBold"), Courier: file("Fixed"), ZapfDingbats: file("Dingbats") };
  const font = (name: string, entries = "") => `<< /Type /Font /Subtype /Type1 /BaseFont /${name} ${entries} >>`;
  // The doubled backslashes leave octal escapes in the PDF: \200 is byte 80 in hexadecimal, the
  // euro, and \365 is byte F5.
  const text = "BT /T 10 Tf (\\200 5) Tj /C 10 Tf (a\\365) Tj /Z 10 Tf (4) Tj ET";
  const resources = "/Resources << /Font << /T 5 0 R /C 6 0 R /Z 7 0 R >> >>";
  const plan = testPdf({
    3: testPage(`/Contents 4 0 R ${resources}`),
    4: testStream(text),
    5: font("TimesNewRomanPS-BoldMT", "/Encoding /WinAnsiEncoding"),
    6: font("Courier"),
    7: font("ZapfDingbats", "/Encoding /WinAnsiEncoding"),
  });
  const { bytes } = await toPdfA(plan, { part: "2b", fonts });
  expect(faultsOf(bytes)).toBe("");
  const document = await loadPdf(bytes);
  const page = document.getPages()[0].node;
  const found = page.Resources()!.lookup(PDFName.of("Font"), PDFDict);
  expect(found.keys().map((key) => textOf(found.lookup(key)).match(/\/BaseFont \/(\S+)/)![1])).toEqual([
    "ChromSerifOTF-Bold",
    "ChromFixedOTF",
    "ChromDingbatsOTF",
  ]);
  // Their euro alone is wider, and pushes nothing away.
  const content = contentText(decodedStreamBytes(page.lookup(PDFName.of("Contents")) as PDFStream, 999)!);
  // The number 222 takes back 222 thousandths of the text size, which is 2.22 at size 10. The
  // blank and the 5 keep their widths and stay together in one string.
  expect(content.replace(/\s+/g, " ")).toContain("[ <80> 222 <2035> ] TJ");
  const symbols = fontFromDict(document, found.lookup(PDFName.of("Z"), PDFDict));
  // Code 52 would be the digit 4 in the WinAnsi encoding that the font names. It still has to be a
  // check mark, as the symbol font has its own letters.
  expect([symbols.unicode(52), symbols.width(52)]).toEqual(["✔", 0.846]);
});
