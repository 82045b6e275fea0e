/*
 * Checks how fonts are named, listed and chosen, and when a further face must be set before
 * writing. The documents are small drawings made for each test, with font dictionaries that state
 * widths but hold no font program.
 */
import { testDrawing } from "@quorvel/editing/content/objects/testDrawings";
import { expect, test } from "vitest";
import { setTestHebrewFace } from "../testTexts";
import { chooseFace } from "./chooseFace";
import { parseFontName } from "./documentFonts";
import { greekFaceNeeded, latinFaceNeeded, listTextFaces } from "./faceOffers";
import { measureText } from "./faceUse";
import { missingFaceNote } from "./writableText";

test.each([
  ["ABCDEF+TimesNewRomanPS-BoldItalicMT", "Times New Roman", true, true],
  ["ArialMT", "Arial", false, false],
  ["OpenSansSemibold", "Open Sans", true, false],
  ["Bold", "Bold", true, false],
])("%s is of the family %s", (baseFont, family, bold, italic) => {
  expect(parseFontName(baseFont)).toMatchObject({ family, bold, italic });
});

const FONT =
  "<< /Type /Font /Subtype /TrueType /BaseFont /Gothic-Bold /Encoding /WinAnsiEncoding /FirstChar 32 /LastChar 126";
/**
 * The blank, code 32, has width 0 and the 94 codes after it 500, so Gothic can write letters but
 * lacks a blank.
 */
const withFonts = () =>
  testDrawing("", "/Font << /G 5 0 R /A 6 0 R >>", {
    5: `${FONT} /Widths [0 ${"500 ".repeat(94)}] >>`,
    6: "<< /Type /Font /Subtype /TrueType /BaseFont /ArialMT /Encoding /WinAnsiEncoding >>",
  });

test("the families on offer are the standard ones and the document's own", async () => {
  const offers = listTextFaces(await withFonts(), "Ab");
  // Neither font is embedded. ArialMT is left out because it goes by a standard name, while Gothic
  // stays.
  expect(offers.map(({ id, canShow }) => `${id} ${canShow}`)).toEqual([
    ..."std:Helvetica true,std:Times true,std:Courier true,std:Symbol false,std:ZapfDingbats false".split(","),
    "doc:Gothic true",
  ]);
  expect(offers.at(-1)).toMatchObject({ hasBold: true, hasItalic: false });
});

test("a text is drawn in a font of the document, or in the standard one nearest to it", async () => {
  const document = await withFonts();
  const style = { family: "doc:Gothic", bold: true, italic: false };
  const own = chooseFace(document, style, "ab c");
  // Three letters of 0.5 and one gap of 0.25 make 1.75, times size 10.
  expect([own.use.kind, own.substituted, measureText(own.use, "ab c", 10)]).toEqual(["document", false, 17.5]);
  const other = { use: { kind: "standard", face: "Helvetica-Bold" }, substituted: true };
  expect(chooseFace(document, style, "aΩ")).toEqual(other);
  // Gothic is there in bold only, so bold italic counts as substituted even though the letter can
  // be drawn.
  expect(chooseFace(document, { ...style, italic: true }, "a")).toMatchObject({ substituted: true });
});

test("a text keeps its own font among those of its family", async () => {
  const font = (name: string) => `<< /Type /Font /Subtype /TrueType /BaseFont /${name} /Encoding /WinAnsiEncoding
    /FirstChar 32 /LastChar 126 /Widths [${"500 ".repeat(95)}] >>`;
  // Both names give the family Gothic, neither bold nor italic, so only `baseFont` can tell them
  // apart.
  const fonts = { 5: font("ABCDEF+Gothic-Light"), 6: font("ABCDEF+Gothic-Regular") };
  const document = await testDrawing("", "/Font << /L 5 0 R /R 6 0 R >>", fonts);
  const style = { family: "doc:Gothic", bold: false, italic: false };
  const fontFor = (baseFont?: string) => {
    const { use } = chooseFace(document, { ...style, baseFont }, "ab");
    return use.kind === "document" && use.ref.objectNumber;
  };
  expect([fontFor(), fontFor("Gothic-Regular"), fontFor("Gothic-Light")]).toEqual([5, 6, 5]);
});

// Symbol never asks for a Latin face, a text may need both faces, and one Hebrew letter rules out
// both.
test.each([
  ["std:Helvetica", "abc", null, false],
  ["std:Times", "Łódź", "Times-Roman", false],
  ["std:Symbol", "Łódź", null, false],
  ["std:Courier", "Ω", null, true],
  ["std:Helvetica", "≥ 2⁵", "Helvetica", false],
  ["std:Helvetica", "→ 5", null, true],
  ["std:Courier", "ΩŁ", "Courier", true],
  ["std:Courier", "אŁΩ", null, false],
])("in %s the text %s needs the Latin face %s, and the Greek one: %s", async (family, text, latin, greek) => {
  // A new document has neither face set; once one is, the call for it no longer asks for it.
  const document = await testDrawing("");
  expect(latinFaceNeeded(document, { family }, text)).toBe(latin);
  expect(greekFaceNeeded(document, { family }, text)).toBe(greek);
});

test("a Hebrew face leaves to the style's own font what it lacks", async () => {
  const document = await testDrawing("");
  setTestHebrewFace(document);
  const { use } = chooseFace(document, { family: "std:Helvetica", bold: false, italic: false }, "א é");
  expect(use).toMatchObject({ kind: "face", latin: { use: { kind: "standard", face: "Helvetica" } } });
  // The text is cut into two runs: the Hebrew letter is 500 wide and Helvetica's é 556, in
  // thousandths of the size.
  expect(measureText(use, "אé", 10)).toBeCloseTo(5 + 5.56);
  // The refusal names only what no face has.
  const style = { family: "std:Helvetica", bold: false, italic: false };
  // Each missing letter is tried again alone; א then finds the Hebrew face and drops out of the
  // note.
  expect(missingFaceNote(document, style, "א ⌀")).toBe("No font here can draw ⌀.");
});
