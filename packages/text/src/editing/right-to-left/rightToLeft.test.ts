/*
 * Checks right-to-left text from the choice of direction up to whole edits on a page. The pure
 * functions are tested on short strings, while the page tests write text into a drawing, read its
 * blocks back, edit them and compare lines, edges and links. Blocks hold their text in drawn
 * order, so expectations either spell words backwards or turn them round first. Hebrew can be
 * written in these drawings only after the test face is set.
 */
import { inflateRect, rectContainsRect } from "@quorvel/core/geometry/rect";
import { testDrawing } from "@quorvel/editing/content/objects/testDrawings";
import { expect, test } from "vitest";
import { editTextBlock } from "../blockEdits/blockEdits";
import { textEditRefusal } from "../blockEdits/refusal";
import { blocksOn, setTestHebrewFace } from "../testTexts";
import { listUriLinks } from "../textWriter/uriLinks";
import { addRightToLeftText, rtlFaceNeeded } from "./addRightToLeftText";
import { backspaceArabicMark, caretPastArabicMarks, deleteArabicMark } from "./caretMarks";
import { editTextDirection, firstStrongDirection } from "./editDirection";
import { logicalBlockText } from "./logicalText";
import { reversibleReorder, visualPieces } from "./visualLine";

// Direction needs more than half of the letters: two Hebrew of four stay "ltr", three of five give
// "rtl". Digits and signs don't count, so "12!" is left to the fallback text. The last row has a
// Latin beginning but a Hebrew majority, where the two functions differ.
test.each([
  ["אב cd", "", "ltr", "rtl"],
  ["אבג cd", "", "rtl", "rtl"],
  ["12 אב", "", "rtl", "rtl"],
  ["12!", "א", "rtl", null],
  ["12!", "", "ltr", null],
  ["a אבג", "", "rtl", "ltr"],
] as const)("%s (or %s) runs %s and begins %s", (text, fallback, direction, first) => {
  expect(editTextDirection(text, fallback)).toBe(direction);
  expect(firstStrongDirection(text)).toBe(first);
});

test("a line is drawn from left to right and cut into its words as they are read", () => {
  // The ten characters are turned round except for the digits, which keep their own order. Both
  // brackets are swapped for their mirror images, at drawn places 3 and 6.
  const line = visualPieces("אב (גד) 12", "rtl");
  expect(line?.drawn).toBe("12 (דג) בא");
  expect(line?.mirrors).toEqual([3, 6]);
  // Pieces are cut from the drawn line at 0, 3 and 8, each with the blank to its right, then
  // sorted by their smallest place in the read text: 0 for the first word, 3 for the bracket, 8
  // for the number.
  expect(line?.pieces.map(({ text }) => text)).toEqual(["בא", "(דג) ", "12 "]);
  expect(reversibleReorder(line!.drawn, "rtl")).toBe("אב (גד) 12");
  // One unit over the limit of 2000.
  expect(visualPieces("א".repeat(2001), "rtl")).toBeNull();
});

const LONG = "שלום (עולם) 12 ועוד מילה";

test.each([
  ["", "x2", 70],
  ["/Rotate 90", "y2", 140],
] as const)(
  "Hebrew is written, read back in its own order, and edited on a sheet stored with %j",
  async (turn, edge, end) => {
    const document = await testDrawing("", "", {}, turn);
    const request = { origin: { x: 10, y: 80 }, width: 60, text: LONG, style: { size: 10 } };
    // Before the face is set, the check names the script and adding gives null; afterwards the
    // check has nothing left to ask for.
    expect(rtlFaceNeeded(document, {}, LONG)).toBe("hebrew");
    expect(addRightToLeftText(document, 0, request)).toBeNull();
    setTestHebrewFace(document);
    expect(rtlFaceNeeded(document, {}, LONG)).toBeNull();
    // Text without right-to-left letters is turned down even though it could be drawn.
    expect(addRightToLeftText(document, 0, { ...request, text: "abc" })).toBeNull();
    addRightToLeftText(document, 0, request);
    const [block] = blocksOn(document);
    // The request names no alignment, yet the block reads back as "right": the default "left" is
    // flipped for a new right-to-left text.
    expect([logicalBlockText(block), block.lines.length, block.style.align]).toEqual([LONG, 2, "right"]);
    expect(textEditRefusal(document, block, { width: 90 })).toContain("Right-to-left text");
    editTextBlock(document, block, { text: LONG.replace("עולם", "חבר") });
    const [edited, ...others] = blocksOn(document);
    expect([logicalBlockText(edited), others]).toEqual([LONG.replace("עולם", "חבר"), []]);
    // The right edge is the origin plus the width: 10 + 60 = 70 along x, or 80 + 60 = 140 along y
    // on the turned sheet, where the text runs upwards.
    expect(edited.bounds[edge]).toBeCloseTo(end, 0);
    editTextBlock(document, edited, { text: "שלום" });
    const [line] = blocksOn(document);
    // A single short word is replaced by a longer text, which has to grow to the left, away from
    // the fixed right edge.
    editTextBlock(document, line, { text: "עולם רב" });
    const [longer] = blocksOn(document);
    expect([longer.text, longer.angle]).toEqual(["בר םלוע", block.angle]);
    expect(longer.bounds[edge]).toBeCloseTo(end, 0);
  },
);

test("a changed word of a Hebrew text leaves its other lines where they are", async () => {
  const document = await testDrawing("");
  setTestHebrewFace(document);
  addRightToLeftText(document, 0, { origin: { x: 10, y: 80 }, width: 60, text: LONG, style: { size: 10 } });
  const [block] = blocksOn(document);
  editTextBlock(document, block, { text: LONG.replace("שלום", "לא") });
  const [edited] = blocksOn(document);
  // The lines are in drawn order, so the old and new words are spelled backwards here. The second
  // line must be exactly as it was.
  expect(edited.lines).toEqual([block.lines[0].replace("םולש", "אל"), block.lines[1]]);
});

test.each([
  ["a word of the same line", "שלום", "לא"],
  ["words that need another line", "שלום", "שלום רב לכל מי שבא"],
])("spread Hebrew lines keep both edges: %s", async (_, find, replace) => {
  const document = await testDrawing("");
  setTestHebrewFace(document);
  const text = Array(4).fill(LONG).join(" ");
  const style = { size: 10, justify: true as const };
  addRightToLeftText(document, 0, { origin: { x: 10, y: 90 }, width: 180, text, style });
  const [block] = blocksOn(document);
  // A string pattern replaces only its first match, so just the first of the four copies changes.
  editTextBlock(document, block, { text: text.replace(find, replace) });
  const [edited] = blocksOn(document);
  expect([logicalBlockText(edited), edited.style.justify]).toEqual([text.replace(find, replace), true]);
  // Both edges may differ by less than half a unit.
  expect([edited.bounds.x1, edited.bounds.x2]).toEqual(
    [block.bounds.x1, block.bounds.x2].map((x) => expect.closeTo(x, 0)),
  );
});

test("a Hebrew line that grows too long moves no more of the lines below than it has to", async () => {
  const document = await testDrawing("");
  setTestHebrewFace(document);
  const notes = ["שלום עולם ועוד מילה", "אבג", "דהו זחט"];
  const style = { size: 10, link: "https://a.example/" };
  addRightToLeftText(document, 0, { origin: { x: 10, y: 80 }, width: 100, text: notes.join("\n"), style });
  const [block] = blocksOn(document);
  expect(block.lines).toHaveLength(3);
  // The lines were written as three paragraphs, but a block is read with blanks between its lines,
  // so the edit joins them the same way.
  editTextBlock(document, block, { text: notes.join(" ").replace("עולם", "עולם ומלואו") });
  const [edited] = blocksOn(document);
  const read = edited.lines.map((line) => reversibleReorder(line, "rtl"));
  // The added word pushes two words down to the second line, which still has room for them; the
  // third line therefore stays as it is.
  expect(read).toEqual(["שלום עולם ומלואו", "ועוד מילה אבג", notes[2]]);
  const links = listUriLinks(document, document.getPages()[0].node);
  // One link is left, and with a margin of 1 it covers the whole block, the unmoved line included.
  expect(links.map(({ rect }) => rectContainsRect(inflateRect(rect, 1), edited.bounds))).toEqual([true]);
  expect(edited.bounds.x2).toBeCloseTo(block.bounds.x2, 0);
});

test("Hebrew words within a Latin text run right to left", async () => {
  const document = await testDrawing("");
  setTestHebrewFace(document);
  const request = { origin: { x: 10, y: 80 }, width: 100, text: "Room אבג 12", style: { size: 10 } };
  addRightToLeftText(document, 0, request);
  // The first letter is Latin, so the line keeps its left alignment. The number follows the Hebrew
  // word in reading and so stands to the left of it when drawn.
  expect(blocksOn(document).map(({ text, style }) => [text, style.align])).toEqual([["Room 12 גבא", "left"]]);
});

test("marks are edited apart from their letter", () => {
  // Places 1 and 2 are marks on the letter at 0, and the next letter is at 3.
  const text = "ب\u064e\u0651ت";
  expect(backspaceArabicMark(text, 3)).toEqual({ text: "ب\u064eت", caret: 2 });
  expect(deleteArabicMark(text, 1)).toEqual({ text: "ب\u0651ت", caret: 1 });
  // Here the character before the caret, or at it, is a letter, so nothing is removed.
  expect([backspaceArabicMark(text, 1), deleteArabicMark(text, 0)]).toEqual([null, null]);
  expect(caretPastArabicMarks(text, 1)).toBe(3);
});
