/*
 * Checks the helpers for changing text: the comparison of two texts, the choice of a standard
 * font, the handling of typed links, and the faces for letters that a standard font lacks. The
 * last test makes its own tiny TrueType font.
 */
import { cmapFormat4, cmapTable, makeTrueType, simpleGlyph } from "@quorvel/fonts/programs/truetype/testFonts";
import { expect, test } from "vitest";
import { testDrawing } from "../testDrawings";
import { commonParts } from "./commonParts";
import { standardSubstituteFont } from "./substituteFont";
import { hasLatinFace, latinFaceFor, setLatinFace } from "./textFaces";
import { cleanLinkAddress, normaliseLink } from "./typedLinks";

test("two texts have in common what was left around several changes", () => {
  const [before, after] = ["one two and two six", "one four and four six"];
  // " and " is the longest piece and splits both texts; each side is then searched again. The
  // single "o" that "two" and "four" share counts too.
  const pieces = commonParts(before, after).map((part) => [part.before, before.substr(part.before, part.length)]);
  expect(pieces).toEqual([
    [0, "one "],
    [6, "o"],
    [7, " and "],
    [14, "o"],
    [15, " six"],
  ]);
});

// "SansSerif" contains "serif", but "sans" keeps it out of the Times family. Bold adds 1 and
// italic 2 to the place in the family's list, so BoldItalic takes the fourth face.
test.each([
  ["ArialMT-BoldItalic", "Helvetica-BoldOblique"],
  ["Georgia", "Times-Roman"],
  ["MyMix-SansSerif", "Helvetica"],
  ["Consolas-Bold", "Courier-Bold"],
])("%s is replaced by %s", (name, face) => expect(standardSubstituteFont(name)).toBe(face));

// The long address has 11 + 2038 = 2049 characters. Half a surrogate pair has no UTF-8 form to
// escape.
test.each([
  [" www.example.com ", "https://www.example.com"],
  ["example.com/a b", null],
  ["example.com/ä", "https://example.com/%C3%A4"],
  ["HTTP://a", "HTTP://a"],
  ["http:///a", null],
  ["me@example.com", "mailto:me@example.com"],
  ["ftp://example.com", null],
  ["plain", null],
  [`http://a.b/${"c".repeat(2038)}`, null],
  ["http://a.b/\ud800", null],
])("%j typed as a link is %j", (typed, address) => expect(normaliseLink(typed)).toBe(address));

test("only web and mail addresses are kept", () => {
  const addresses = ["javascript:alert(1)", "mailto:/x", "https://a\u0007", 5, " https://a.b "];
  expect(addresses.map(cleanLinkAddress)).toEqual([null, null, null, null, "https://a.b"]);
});

test("Latin letters beyond a standard font are drawn with the face that was set for it", async () => {
  const document = await testDrawing("");
  const glyph = simpleGlyph([[0, 0, true]]);
  // The delta turns code 0x141 into glyph 1, as glyph 0 stands for missing letters.
  const cmap = cmapTable([3, 1, cmapFormat4([0x141, 0x141, 1 - 0x141])]);
  // Reading fails before anything is stored, so the font still has no face afterwards.
  expect(() => setLatinFace(document, "Helvetica", new Uint8Array(9))).toThrow();
  expect(hasLatinFace(document, "Helvetica")).toBe(false);
  setLatinFace(document, "Helvetica", makeTrueType({ glyphs: [glyph, glyph], cmap }));
  const use = latinFaceFor(document, "Helvetica", " \u0141 \u0141\n");
  expect(use).toMatchObject({ kind: "face", written: { ref: null }, face: { resourceName: "QwLatin" } });
  // In turn: a letter that the face lacks, a letter that isn't Latin, and nothing left once blanks
  // are removed.
  for (const text of ["\u0141x", "\u03a9", " "]) expect(latinFaceFor(document, "Helvetica", text)).toBeNull();
  expect(latinFaceFor(document, "Courier", "\u0141")).toBeNull();
});
