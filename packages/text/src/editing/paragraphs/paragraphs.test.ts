/*
 * Checks how paragraphs break into placed lines and which operators show Arabic marks. The line
 * cases run through `wrapped`, which writes each line as its x, drop, text and extra room. The
 * marks test builds a small font in memory and compares operator strings.
 */
import { EmbeddedFace } from "@quorvel/fonts/embedding/faces/embeddedFace";
import { readTrueType } from "@quorvel/fonts/programs/truetype/readTrueType";
import { cmapFormat4, cmapTable, makeTrueType, simpleGlyph } from "@quorvel/fonts/programs/truetype/testFonts";
import { expect, test } from "vitest";
import { markedShow } from "./markedShow";
import { type ParagraphLayout, wrapParagraphs } from "./wrapParagraphs";

/** Each character is as wide as the size. */
function wrapped(text: string, width: number, layout: Partial<ParagraphLayout> = {}): string[] {
  const measure = (piece: string) => 10 * piece.length;
  const lines = wrapParagraphs(text, { width, size: 10, lineSpacing: 1.5, align: "left", measure, ...layout });
  return lines.map(({ text, x, drop, extra }) => `${x},${drop} ${text}${extra === undefined ? "" : ` +${extra}`}`);
}

// In the row with width 54, "a b c" is 50 wide, so its two spaces get 2 each; the last line stays
// unspread.
test.each([
  ["", 50, {}, ["0,0 "]],
  ["ab  cd ef\n", 50, {}, ["0,0 ab cd", "0,15 ef", "0,30 "]],
  ["abcdefg hi", 30, {}, ["0,0 abc", "0,15 def", "0,30 g", "0,45 hi"]],
  ["a bcdefg", 30, {}, ["0,0 a", "0,15 bcdefg"]],
  ["a\nbcd", Number.POSITIVE_INFINITY, { align: "right" }, ["20,0 a", "0,15 bcd"]],
  ["ab cd", 30, { align: "centre" }, ["5,0 ab", "5,15 cd"]],
  ["  • ab cd", 60, {}, ["15,0 • ab", "35,15 cd"]],
  ["ab cd", 40, { indent: 15 }, ["15,0 ab", "0,15 cd"]],
  ["a b c d e", 54, { justify: true }, ["0,0 a b c +2", "0,15 d e"]],
  ["a bcdefg", 60, { justify: true }, ["0,0 a", "0,15 bcdefg"]],
] as const)("%j in %d is %j", (text, width, layout, lines) => expect(wrapped(text, width, layout)).toEqual(lines));

test("marks stand over their letter, apart from one another, and leave the pen where it was", () => {
  const [beh, fatha, shadda] = ["\u0628", "\u064e", "\u0651"];
  const glyph = simpleGlyph([[0, 0, true]]);
  // The third number of each segment is added to the code, which makes the letter glyph 1 and the
  // marks 2 and 3.
  const cmap = cmapTable([
    3,
    1,
    cmapFormat4([0x628, 0x628, 1 - 0x628], [0x64e, 0x64e, 2 - 0x64e], [0x651, 0x651, 3 - 0x651]),
  ]);
  const program = readTrueType(makeTrueType({ glyphs: [glyph, glyph, glyph, glyph], cmap, advances: [500] }));
  const show = (text: string) => markedShow(new EmbeddedFace(program, "F"), text, 10);
  expect(show(fatha + beh)).toBe("[0 <0002> 500 <0001>] TJ");
  // The pen already stands 500 past the letter: 500 takes it back, and the mark's own advance
  // returns it, leaving 0 to add.
  expect(show(beh + fatha)).toBe("[<0001> 500 <0002> 0] TJ");
  expect(show(fatha)).toBe("[<0002>] TJ");
  // The second mark clears the first: 7.4 at size 10 is a rise of 740 thousandths, 700 of ink and
  // the gap of 40.
  expect(show(shadda + fatha + beh)).toBe("[0 <0003> 500] TJ 7.4 Ts [0 <0002> 500] TJ 0 Ts [<0001>] TJ");
});
