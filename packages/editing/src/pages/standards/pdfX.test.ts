/*
 * Drawings written out as PDF objects are converted by toPdfX, or examined by checkPdfX and
 * preflightX alone. Three outcomes have to be told apart: a file that passes and declares its
 * standard, a file that is given back without any claim because a check failed, and an error for
 * what can't be mended. The helper converted always hands over the press profile, looks for faults
 * in the bytes and loads them again. Tests that need another profile, none at all or an error call
 * toPdfX themselves.
 */
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { PDFName, type PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { decodedStreamBytes } from "../content/streams/storedStreams";
import { contentText } from "../content/streams/streamTokens";
import { loadPdf } from "../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../testPdfs";
import { srgbProfile } from "./colour-profiles/srgbProfile";
import { toPdfX } from "./pdfX";
import { checkPdfX } from "./pdfXChecks/checkPdfX";
import { preflightX } from "./pdfXChecks/preflightX";
import type { PdfXPart } from "./pdfXStandards";

const profile = new Uint8Array(
  readFileSync(fileURLToPath(new URL("../../../../../public/icc/coated-press.icc", import.meta.url))),
);

async function converted(bytes: Uint8Array, part: PdfXPart) {
  const result = await toPdfX(bytes, { part, profile });
  expect(faultsOf(result.bytes)).toBe("");
  const [{ node }] = (await loadPdf(result.bytes)).getPages();
  return { ...result, text: Buffer.from(result.bytes).toString("latin1"), page: String(node).replace(/\s+/g, " ") };
}

/**
 * Object 5 has to be the appearance stream in each file that uses this or model.
 */
const film = "<< /Type /Annot /Subtype /Movie /Rect [0 0 9 9] /F 4 /AP << /N 5 0 R >> >>";
const model = film.replace("Movie", "3D");
/**
 * The page has a crop box that reaches to 300, a bleed box smaller than the crop box and no trim
 * box. Its content sets one RGB fill and one RGB stroke, and it has one film and one 3D model.
 */
const drawing = testPdf({
  3: testPage("/Contents 4 0 R /Annots [6 0 R 7 0 R] /CropBox [10 10 300 90] /BleedBox [50 50 60 60] /Resources << >>"),
  4: testStream("0 0 1 rg 0 0 9 9 re f 0.5 0.5 0.5 RG"),
  5: testStream("", "/Subtype /Form /BBox [0 0 9 9]"),
  6: film,
  7: model,
});

test.each(["x1a", "x3"] as const)("%s: all colours are inks, in a file of the old kind", async (part) => {
  const { bytes, report, check, fixed, text, page } = await converted(drawing, part);
  expect([report.pass, report.clean, check?.pass, text.slice(0, 8)]).toEqual([true, true, true, "%PDF-1.3"]);
  // The declaration comes last, since it is noted after the finished bytes have passed their
  // check.
  expect(fixed).toEqual([
    "Sound, video and 3D removed (2)",
    "Trim box set (2)",
    "Bleed box set",
    "RGB converted to CMYK (2)",
    "Title set",
    `Declared ${part === "x1a" ? "PDF/X-1a" : "PDF/X-3"}`,
  ]);
  // The crop box gave the trim box but for its right edge, which ends at 200 and not at 300. The
  // bleed box has grown from 50 50 60 60, as it may not be smaller than the trim.
  expect(page).toContain("/TrimBox [ 10 10 200 90 ]");
  expect(page).toContain("/BleedBox [ 10 10 200 90 ]");
  // Object streams came with PDF 1.5, so a file that calls itself 1.3 can't have them.
  expect(text).not.toContain("/ObjStm");
  // By itself the finished file passes the check that is made before a conversion, too.
  expect((await preflightX(bytes, part)).clean).toBe(true);
});

test("x4: colours stay as they are, and are told to be those of screens", async () => {
  const { report, check, text, page } = await converted(drawing, "x4");
  expect([report.clean, check?.pass]).toEqual([true, true]);
  expect(page).toContain("/DefaultRGB");
  expect(text).toContain("<pdfxid:GTS_PDFXVersion>PDF/X-4</pdfxid:GTS_PDFXVersion>");
  // Without a profile X-4 isn't refused at the start, as the ink standards are. A file comes back,
  // but its report is set to not passed.
  const alone = await toPdfX(drawing, { part: "x4" });
  expect(alone.report.pass).toBe(false);
  expect(alone.check?.rules.find(({ pass }) => !pass)?.detail).toEqual(["no embedded profile"]);
});

test("a damaged object is written without its damage", async () => {
  // The page points to object 9, which keeps it from being collected as garbage before the file is
  // written.
  const file = testPdf({ 3: testPage("/Contents 4 0 R /PieceInfo 9 0 R"), 4: testStream(""), 9: "<< /A 1x/B 2 >>" });
  const { text } = await converted(file, "x3");
  expect(text.replace(/\s+/g, " ")).toContain("9 0 obj << /A 1 /B 2 ");
});

test("e1: models stay when the standard takes their markups", async () => {
  const file = testPdf({ 3: testPage("/Annots [6 0 R]"), 5: testStream(""), 6: film });
  const { fixed, check, text } = await converted(file, "e1");
  // There are no rules for finished PDF/E files, so check is undefined. Nor is a title or trim box
  // set, since those steps are for the press standards.
  expect([fixed, check]).toEqual([["Sound, video and 3D removed", "Declared PDF/E-1"], undefined]);
  expect(text).toContain("<pdfe:ISO_PDFEVersion>PDF/E-1</pdfe:ISO_PDFEVersion>");
});

test("transparency is refused where only inks are known", async () => {
  // An opacity of 0.5 counts as transparency once the page content uses the state, which is what
  // /G gs does.
  const state = "/Resources << /ExtGState << /G << /ca 0.5 >> >> >>";
  const file = testPdf({ 3: testPage(`/Contents 4 0 R ${state}`), 4: testStream("/G gs") });
  await expect(toPdfX(file, { part: "x3", profile })).rejects.toThrow(
    "This file cannot be made PDF/X-3: No transparency (PDF/X-3 forbids it): an object opacity",
  );
  expect((await toPdfX(file, { part: "x4", profile })).report.pass).toBe(true);
});

test("colours that can't be turned into inks are refused", async () => {
  // One RGB pixel of three bytes stands inside the page content. The conversion reports it as
  // blocked, and this replaces what the preflight found for that rule.
  const file = testPdf({ 3: testPage("/Contents 4 0 R"), 4: testStream("BI /W 1 /H 1 /CS /RGB /BPC 8 ID abc\nEI") });
  await expect(toPdfX(file, { part: "x1a", profile })).rejects.toMatchObject({
    reasons: ["RGB colour that can be converted: page 1: an inline RGB image"],
  });
});

// All three are turned down before the document is loaded. The last row shows that a profile has
// to be one for CMYK printers even for X-4, which can do without any.
test.each<[PdfXPart | "x9", Uint8Array | undefined, string]>([
  ["x9", profile, "The standard must be PDF/X-1a, X-3, X-4 or PDF/E-1."],
  ["x1a", undefined, "PDF/X-1a and X-3 need the CMYK press profile."],
  ["x4", srgbProfile(), "The output profile is not a CMYK printer profile."],
])("%s is refused: %#", async (part, given, message) => {
  await expect(toPdfX(drawing, { part: part as PdfXPart, profile: given })).rejects.toThrow(message);
});

test("a file that only says it is for the press doesn't pass", async () => {
  const intent = "/OutputIntents [<< /S /GTS_PDFX /OutputConditionIdentifier (A) /DestOutputProfile 5 0 R >>]";
  // The file names PDF/X-3 and has an output intent, but the profile in it is for RGB. It is
  // written in hexadecimal, closed by the > that the filter expects, so that the binary data can
  // stand in a string.
  const file = testPdf(
    {
      3: testPage("/TrimBox [0 0 9 9] /ArtBox [0 0 9 9]"),
      4: "<< /GTS_PDFXVersion (PDF/X-3:2002) /Trapped /False >>",
      5: testStream(`${Buffer.from(srgbProfile()).toString("hex")}>`, "/N 3 /Filter /ASCIIHexDecode"),
    },
    intent,
    "/Info 4 0 R",
  );
  const { pass, rules } = await checkPdfX(file, "x3");
  // Makes an object of the broken rules, so their order doesn't matter, but each one has to be
  // listed below.
  const details = Object.fromEntries(rules.filter((rule) => !rule.pass).map(({ id, detail }) => [id, detail]));
  expect(pass).toBe(false);
  expect(details).toEqual({
    "output-intent": ["an X-1a or X-3 output profile must be CMYK"],
    version: ["no Title"],
    boxes: ["page 1: both TrimBox and ArtBox"],
    "file-id": ["trailer"],
    "pdf-version": ["the file is PDF 1.7"],
  });
});

test("a file that a press would print otherwise than it looks doesn't say that it is for it", async () => {
  // This markup lies within the trim box of 0 to 100, where it would be printed with the drawing.
  // The other one starts at 150 and is not counted.
  const square = "<< /Type /Annot /Subtype /Square /Rect [1 1 9 9] /F 4 /AP << /N 5 0 R >> >>";
  const outside = square.replace("1 1 9 9", "150 50 160 60");
  const file = testPdf({
    3: testPage("/TrimBox [0 0 100 100] /Annots [6 0 R 7 0 R]"),
    5: testStream("", "/Subtype /Form /BBox [0 0 9 9] /Group << /S /Transparency >>"),
    6: square,
    7: outside,
  });
  const { report, check, fixed, text } = await converted(file, "x1a");
  const details = check?.rules.filter(({ pass }) => !pass).map(({ id, detail }) => [id, detail]);
  // The conversion doesn't throw here. The check of the finished file fails, which turns pass to
  // false and leaves out the note that the standard was declared.
  expect([report.pass, details, fixed]).toEqual([false, [["markups", ["page 1: 1"]]], ["Title set"]]);
  expect(text).not.toMatch(/Transparency|GTS_PDFX|OutputIntent/);
  // The claim is also withdrawn for X-4, which keeps it in the metadata under pdfxid.
  expect((await converted(file, "x4")).text).not.toMatch(/GTS_PDFX|pdfxid/);
});

test("layers become part of the pages, and hidden ones are gone", async () => {
  const layers = "/Resources << /Properties << /A 8 0 R /B 9 0 R >> >>";
  // Both layers draw a rectangle, and /OFF hides B. Once the layers are gone nothing could hide it
  // any more, so its drawing has to be cut from the content.
  const file = testPdf(
    {
      3: testPage(`/Contents 4 0 R ${layers} /Group << /S /Transparency >>`),
      4: testStream("/OC /A BDC 0 0 9 9 re f EMC /OC /B BDC 0 0 7 7 re f EMC"),
      8: "<< /Type /OCG /Name (Walls) >>",
      9: "<< /Type /OCG /Name (Secret) >>",
    },
    "/OCProperties << /OCGs [8 0 R 9 0 R] /D << /Name (A) /OFF [9 0 R] >> >>",
  );
  const before = (await preflightX(file, "x1a")).rules.find(({ id }) => id === "layers");
  // The preflight names both layers but calls them fixable, so they don't stand in the way of a
  // conversion.
  expect([before?.objects, before?.fixable]).toEqual([["Walls", "Secret"], true]);
  const { bytes, report, fixed, text } = await converted(file, "x1a");
  expect([report.pass, ...fixed.slice(0, 2)]).toEqual([true, "Layers made part of the pages", "Hidden layers removed"]);
  expect(text).not.toMatch(/Type \/OCG|Secret|OCProperties/);
  const [{ node }] = (await loadPdf(bytes)).getPages();
  const content = contentText(decodedStreamBytes(node.lookup(PDFName.of("Contents")) as PDFStream, 999)!);
  // What A drew is left without its marks, and nothing remains of B.
  expect(content.trim()).toBe("0 0 9 9 re f");
});

test("bookmarks lead to their pages without an action, and links go", async () => {
  const file = testPdf(
    {
      3: testPage("/Annots [6 0 R 7 0 R]"),
      4: "<< /First 5 0 R /Last 5 0 R /Count 1 >>",
      5: "<< /Title (Plan) /Parent 4 0 R /A << /S /GoTo /D [3 0 R /Fit] >> >>",
      6: "<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] /A << /S /URI /URI (https://a.example) >> >>",
      7: "<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] /F 4 /Border [0 0 0] /Dest [3 0 R /Fit] >>",
    },
    "/Outlines 4 0 R /OpenAction << /S /GoTo /D [3 0 R /Fit] >>",
  );
  const { report, fixed, text } = await converted(file, "x3");
  // The web link and the link within the file both count, whatever their flags.
  expect([report.pass, fixed[0]]).toEqual([true, "Links removed (2)"]);
  // The [^>]* keeps the match within one dictionary, so the destination has to belong to this very
  // bookmark.
  expect(text.replace(/\s+/g, " ")).toMatch(/\/Title \(Plan\)[^>]*\/Dest \[ 3 0 R \/Fit \]/);
  expect(text).not.toMatch(/GoTo|a\.example/);
});
