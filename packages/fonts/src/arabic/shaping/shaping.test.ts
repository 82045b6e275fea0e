/*
 * Checks Arabic shaping in two ways. Fixed cases pin the exact output of `shapeArabic`, `hbOrder`,
 * `joinAcrossPieces` and the private code helpers. Then whole words are shaped by HarfBuzz with
 * the original font, and that width must equal the sum of advances in the embedded font and the
 * sum from `arabicAdvance`.
 */
import { readFileSync } from "node:fs";
import { Blob, Buffer, BufferFlag, Direction, Face, Feature, Font, shape } from "harfbuzzjs";
import { expect, test } from "vitest";
import { arabicAdvance } from "./advances";
import { hasArabic } from "./joining";
import { hbOrder } from "./markOrder";
import { baseOfJoinedCode, isShapingPrivateCode, joinedCodeOf, STACKED_MARK_CODES } from "./privateCodes";
import { joinAcrossPieces, shapeArabic } from "./shapeArabic";

const NAME_OF_GOD = "\u0627\u0644\u0644\u0651\u0670\u0647";

// In the first case seen joins forward, so lam-alef takes its final form U+FEFC; alef does not
// join forward, so the meem after it stays isolated, U+FEE1. The ligature of the name of God needs
// its marks in exactly the typed order, hence the two cases that must not give it.
test.each([
  ["lam-alef joined to the letter before it", "\u0633\u0644\u0627\u0645", "\ufeb3\ufefc\ufee1"],
  ["lam-alef alone", "\u0644\u0627", "\ufefb"],
  ["lam and alef with hamza", "\u0644\u0623", "\ufef7"],
  ["a mark between lam and alef", "\u0644\u064e\u0627", "\ufefb\u064e"],
  ["a mark after lam-alef, and no join from it", "\u0644\u0627\u064e\u0628", "\ufefb\u064e\ufe8f"],
  ["tatweel joins on both sides", "\u0628\u0640\u0628", "\ufe91\u0640\ufe90"],
  ["a joiner asks for the initial form", "\u0628\u200d", "\ufe91\u200d"],
  ["a non-joiner parts letters", "\u0628\u200c\u0628", "\ufe8f\u200c\ufe8f"],
  ["marks are looked through", "\u0628\u064e\u0628", "\ufe91\u064e\ufe90"],
  ["alef with hamza above", "\u0627\u0654", "\ufe83"],
  ["hamza typed after a vowel", "\u0627\u064e\u0654", "\ufe83\u064e"],
  ["heh goal with hamza above stays two", "\u06c1\u0654", "\ufba6\u0654"],
  ["a letter without presentation forms between two others", "\u0628\u0750\u0628", "\ufe91\ue8ad\ufe90"],
  ["the same letter alone", "\u0750", "\u0750"],
  ["the name of God", NAME_OF_GOD, "\ufdf2"],
  ["the name of God without its marks", "\u0627\u0644\u0644\u0647", "\ufe8d\ufedf\ufee0\ufeea"],
  [
    "the name of God with its marks swapped",
    "\u0627\u0644\u0644\u0670\u0651\u0647",
    "\ufe8d\ufedf\ufee0\u0670\u0651\ufeea",
  ],
  ["text beyond the Basic Multilingual Plane", "\u{1f3d7}\u0628", "\u{1f3d7}\ufe8f"],
  ["text without Arabic", "Plan \ufeff-", "Plan \ufeff-"],
])("shapes %s", (_, text, shaped) => expect(escaped(shapeArabic(text))).toBe(escaped(shaped)));

/**
 * Hex codes make a mismatch in marks or invisible joiners readable when a case fails.
 */
const escaped = (text: string) => Array.from(text, (char) => char.codePointAt(0)?.toString(16)).join(" ");

// Columns are the marks as typed, their indices in drawing order, and the class of each in that
// order. Fatha has combining class 30 and is drawn as 31, shadda goes from 33 to 27, so shadda
// comes first. Hamza above and below move from 230 and 220 to 26 and 22, in front of the vowels.
test.each([
  [
    [0x64e, 0x651],
    [1, 0],
    [27, 31],
  ],
  [
    [0x64e, 0x654],
    [1, 0],
    [26, 31],
  ],
  [
    [0x650, 0x654, 0x655],
    [2, 1, 0],
    [22, 26, 33],
  ],
])("orders marks %j", (marks, order, classes) => expect(hbOrder(marks)).toEqual({ order, classes }));

test("keeps letters joined across the pieces of a line", () => {
  expect(joinAcrossPieces(["\u0628", "\u0628"])).toEqual(["\u0628\u200d", "\u200d\u0628"]);
  // Marks at the cut are skipped when looking for the letters to join, and the joiner goes outside
  // them. Alef does not join forward, so the second cut gets no joiner.
  expect(joinAcrossPieces(["\u0628\u064e", "\u064e\u0627", "\u0628"])).toEqual([
    "\u0628\u064e\u200d",
    "\u200d\u064e\u0627",
    "\u0628",
  ]);
  expect(joinAcrossPieces(["A", "B"])).toEqual(["A", "B"]);
});

test("tells its private codes from those that a user typed", () => {
  // U+E990 draws stacked marks, not a letter, and U+0620 is outside the private use area, so both
  // give null.
  expect([0xe800, 0xe98f, 0xe990, 0x620].map(baseOfJoinedCode)).toEqual([0x620, 0x8c8, null, null]);
  expect([0xe800, STACKED_MARK_CODES.kasratan, 0xe992].map(isShapingPrivateCode)).toEqual([true, true, false]);
  // 0xf0800 less the offset 0xe2000 is 0xe800, the first code; 0xf0992 lands one past the last,
  // 0xe991.
  expect([0xf0800, 0xf0991, 0xf0992, 0xe800].map(joinedCodeOf)).toEqual([0xe800, 0xe991, null, null]);
  expect(hasArabic("\ufeff")).toBe(false);
});

const WORDS = [
  "\u0627\u0644\u0633\u0644\u0627\u0645 \u0639\u0644\u064a\u0643\u0645", // greeting
  "\u0645\u062e\u0637\u0637 \u0627\u0644\u0637\u0627\u0628\u0642 \u0627\u0644\u0623\u0631\u0636\u064a", // ground floor plan
  "\u0645\u064f\u0647\u064e\u0646\u0652\u062f\u0650\u0633\u0651", // with vowels
  "\u0646\u0642\u0634\u0647\u200c\u0647\u0627\u06cc \u06af\u0686", // Persian, with a non-joiner
  "\u067e\u0627\u06a9 \u06c1\u06d2", // Urdu
  "\u0763\u0627 \u0628\u069a\u0627 \u08a0\u08a0\u08a0 \u0689\u0628", // letters without presentation forms
];

test.each([
  [400, "400Regular/NotoSansArabic_400Regular.ttf"],
  [700, "700Bold/NotoSansArabic_700Bold.ttf"],
])("draws words as wide as the font's own shaping does, weight %i", (weight, file) => {
  // Both paths are relative to the working directory of the test run.
  const original = fontOf(`node_modules/@expo-google-fonts/noto-sans-arabic/${file}`);
  const embedded = fontOf(`public/fonts/pdf/NotoSansArabic-${weight}.ttf`);
  for (const word of WORDS) {
    const drawn = Array.from(shapeArabic(word), (char) => char.codePointAt(0) as number);
    // Nonspacing marks are left out of the sums, so they must add nothing to HarfBuzz's width. A
    // non-joiner is kept, and needs a glyph without width.
    const spacing = drawn.filter((code) => !/\p{Mn}/u.test(String.fromCodePoint(code)));
    const glyphs = spacing.map((code) => embedded.glyph(code) ?? 0);
    expect(glyphs, "every character has a glyph").not.toContain(0);
    const width = shapedWidth(original, word);
    expect(sum(glyphs.map((glyph) => embedded.glyphHAdvance(glyph)))).toBe(width);
    // A missing advance becomes NaN, which fails the comparison instead of passing as zero.
    // Thousandths of an em compare directly with font units only while the font has 1000 units per
    // em.
    const measured = spacing.map((code) => (code === 0x20 ? 260 : (arabicAdvance(code, weight === 700) ?? Number.NaN)));
    expect(sum(measured)).toBe(width);
  }
});

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);
const fontOf = (path: string) => new Font(new Face(new Blob(readFileSync(path))));

function shapedWidth(font: Font, text: string): number {
  const buffer = new Buffer();
  buffer.addText(text);
  buffer.setDirection(Direction.RTL);
  buffer.setScript("Arab");
  // Drops joiners and non-joiners from the output once they have had their effect on the letters.
  buffer.setFlags(BufferFlag.REMOVE_DEFAULT_IGNORABLES);
  shape(font, buffer, [new Feature("kern", 0)]); // we place Arabic letters without kerning
  return sum(buffer.getGlyphPositions().map(({ xAdvance }) => xAdvance));
}
