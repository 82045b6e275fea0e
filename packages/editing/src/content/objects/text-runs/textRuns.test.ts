import { cmapFormat4, cmapTable, makeTrueType, simpleGlyph } from "@quorvel/fonts/programs/truetype/testFonts";
import { expect, test } from "vitest";
import { contentOf, shownOn, testDrawing } from "../testDrawings";
import { replaceTextRun, standardSubstituteFont } from "./replaceTextRun";
import { hasLatinFace, latinFaceFor, setLatinFace } from "./textFaces";
import { cleanLinkAddress, normaliseLink } from "./typedLinks";

const TEXT = "BT /F 10 Tf 10 50 Td (ab) Tj (cd) Tj ET";

test.each([
  ["xyz", {}, { substituted: false, face: null, missing: [] }, "<78797a> Tj"],
  ["x", { size: 7.5 }, { substituted: false, face: null, missing: [] }, "/F 7.5 Tf 1 0 0 1 10 50 Tm <78> Tj"],
  ["x", { italic: true }, { substituted: false, face: "Courier-Oblique", missing: [] }, "/QwF1 10 Tf"],
  ["xΩΩ", {}, { substituted: true, face: "Courier", missing: ["Ω"] }, "/QwF1 10 Tf 1 0 0 1 10 50 Tm <783f3f> Tj"],
  ["x", { colour: { r: 255, g: 0, b: 0, a: 1 } }, { substituted: false, face: null, missing: [] }, "BT 1 0 0 rg 1 0"],
])("a text becomes %s with %j, and the next keeps its place", async (text, edit, result, written) => {
  const document = await testDrawing(TEXT);
  expect(replaceTextRun(document, 0, "t3", text, edit)).toEqual(result);
  expect(contentOf(document)).toContain(written);
  expect(shownOn(document)).toEqual([`${text.replaceAll("Ω", "?")} 10 50`, "cd 22 50"]);
  expect(() => replaceTextRun(document, 0, "t0", "x")).toThrow("content object t0 is not on this page");
});

test("the room between words that aren't changed stays, also between several changes", async () => {
  const document = await testDrawing(
    "BT /F 10 Tf 10 50 Td [(one) -600 (t) 20 (wo) -600 (and) -600 (two) -600 (six)] TJ ET",
  );
  replaceTextRun(document, 0, "t3", "onefourandfoursix");
  expect(contentOf(document)).toContain("[<6f6e65> -600 <666f7572> -600 <616e64> -600 <666f7572> -600 <736978>] TJ");
});

test.each([
  ["ArialMT-BoldItalic", "Helvetica-BoldOblique"],
  ["Georgia", "Times-Roman"],
  ["MyMix-SansSerif", "Helvetica"],
  ["Consolas-Bold", "Courier-Bold"],
])("%s is replaced by %s", (name, face) => expect(standardSubstituteFont(name)).toBe(face));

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
  const cmap = cmapTable([3, 1, cmapFormat4([0x141, 0x141, 1 - 0x141])]);
  expect(() => setLatinFace(document, "Helvetica", new Uint8Array(9))).toThrow();
  expect(hasLatinFace(document, "Helvetica")).toBe(false);
  setLatinFace(document, "Helvetica", makeTrueType({ glyphs: [glyph, glyph], cmap }));
  const use = latinFaceFor(document, "Helvetica", " \u0141 \u0141\n");
  expect(use).toMatchObject({ kind: "face", written: { ref: null }, face: { resourceName: "QwLatin" } });
  for (const text of ["\u0141x", "\u03a9", " "]) expect(latinFaceFor(document, "Helvetica", text)).toBeNull();
  expect(latinFaceFor(document, "Courier", "\u0141")).toBeNull();
});
