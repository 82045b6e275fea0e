/*
 * Takes edits all the way from page content to page content: a small page is drawn with PDF
 * operators, a block is changed through editTextBlock, and the page is read again. Read as blocks,
 * it shows where words and edges went; read as operators, it shows what was rewritten and what
 * stayed. In font F at size 10 a letter is 6 wide, from which many of the expected positions
 * follow.
 */
import { contentOf, shownOn, testDrawing } from "@quorvel/editing/content/objects/testDrawings";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { editTextBlock } from "../blockEdits/blockEdits";
import { blocksOn, testText } from "../testTexts";

/** Lines 12 apart from the top of the page down, each with its left edge. */
function drawn(...lines: readonly (readonly [left: number, text: string])[]): Promise<PDFDocument> {
  return testDrawing(lines.map(([left, text], index) => testText(left, 190 - 12 * index, text)).join(""));
}

function change(document: PDFDocument, find: string, replace: string): void {
  // The block is looked up anew at each call, so edits can follow one another. A text that is in
  // no block makes the next line throw, and only its first occurrence is replaced.
  const block = blocksOn(document).find(({ text }) => text.includes(find))!;
  editTextBlock(document, block, { text: block.text.replace(find, replace) });
}

// In the last case "the the" is short enough to take "cold", but "water" would make 18 characters
// of it, more than the 16 of the widest line, so that word opens the next one.
test.each([
  ["a letter moves no word of another line", "cold", "cord", ["the hot and the", "cord water pipes", "are lagged"]],
  [
    "a longer line hands on what has no room",
    "hot",
    "hottest",
    ["the hottest and", "the cold water", "pipes are lagged"],
  ],
  ["a line without a word takes the next ones", "hot and ", "", ["the the cold", "water pipes are", "lagged"]],
])("%s", async (_, find, replace, lines) => {
  const document = await drawn([10, "the hot and the"], [10, "cold water pipes"], [10, "are lagged"]);
  change(document, find, replace);
  expect(blocksOn(document)[0].lines).toEqual(lines);
});

test("a line that took words of the next one is still one line where lines end in blanks", async () => {
  const document = await drawn([10, "the hot and the "], [10, "cold water pipes "], [10, "are lagged"]);
  change(document, "hot and ", "");
  // The blank that ended the first line is not drawn again behind "the the": it would reach over
  // "cold", and the line would be read as two.
  expect(blocksOn(document)[0].lines).toEqual(["the the cold", "water pipes are", "lagged"]);
});

test("a letter typed between two blanks is there", async () => {
  const document = await drawn([10, "cold  water"]);
  change(document, "  ", " a ");
  expect(blocksOn(document)[0].text).toBe("cold a water");
});

test("a text that outgrows the box that cuts it off is drawn behind that", async () => {
  // The clip runs from x 10 to 30. "Rev" and "Rex" end at 28 and stay inside, while "Revision B"
  // needs 60 and would be cut off.
  const boxed = "q 10 48 20 12 re W n 1 0 0 rg BT /F 10 Tf 10 50 Td (Re) Tj (v) Tj ET Q";
  const document = await testDrawing(`${boxed} 0 0 1 rg`);
  change(document, "Rev", "Rex");
  expect(contentOf(document)).toBe(boxed.replace("(v)", "<78>").concat(" 0 0 1 rg"));
  change(document, "Rex", "Revision B");
  const [inside, behind] = contentOf(document).split("ET Q");
  // The "x" is gone, but -600 thousandths of size 10 move the pen on by its 6, so whatever
  // followed in the box would keep its place.
  expect(inside).toMatch(/\(Re\) Tj \[-600\] TJ $/); // the pen goes on
  // Q has ended the red set inside the box, so the part behind it has to set that colour itself.
  expect(behind).toContain("1 0 0 rg");
  expect(blocksOn(document).map(({ text, bounds }) => [text, bounds.x1])).toEqual([["Revision B", 10]]);
});

test("texts that stay are written as they were, within their marks and with their gaps", async () => {
  const first = "/P << /MCID 0 >> BDC BT /F 10 Tf 10 90 Td [(on)-20(e two)] TJ ET EMC";
  const second = "/P << /MCID 1 /ActualText (three) >> BDC BT /F 10 Tf 10 78 Td [(th)-30(ree)] TJ ( four) Tj ET EMC";
  const document = await testDrawing(`${first}\n${second}`);
  change(document, "ree", "rew");
  // The mark keeps its MCID but loses ActualText, which would still say "three". The gap of -30
  // stays between "th" and "rew", and " four" is not rewritten.
  const changed = "BT /F 10 Tf 10 78 Td [<7468> -30 <726577>] TJ ( four) Tj ET EMC";
  expect(contentOf(document)).toBe(`${first} /P <</MCID 1>> BDC ${changed}`);
});

test("a ligature that only moves keeps the letters that it stands for", async () => {
  const ligature = "/Span << /ActualText (fi) >> BDC (y) Tj EMC";
  const document = await testDrawing(`BT /F 10 Tf 10 50 Td (in thirty ) Tj ${ligature} ( days) Tj ET`);
  change(document, "thirty", "ten");
  expect(contentOf(document)).toContain("/ActualText (fi)");
  // The block's text holds the drawn "y", not the "fi" it stands for, or this would find nothing.
  // Once that glyph is replaced, its ActualText has to go too.
  change(document, "y ", "ne ");
  expect(contentOf(document)).not.toContain("/ActualText (fi)");
});

test("a figure of a column keeps its right edge", async () => {
  const cell = (left: number, y: number, text: string) => `BT /F 10 Tf ${left} ${y} Td (${text}) Tj ET\n`;
  const figures = [cell(88, 90, "48"), cell(94, 66, "3"), cell(64, 42, "1,850")];
  const document = await testDrawing([...figures, cell(10, 90, "Lamps"), cell(10, 66, "Boards")].join(""));
  const edges = () => blocksOn(document).map(({ bounds }) => Math.round(bounds.x2));
  const before = edges();
  change(document, "48", "7");
  change(document, "Lamps", "Lamp");
  // "7" moves from 88 to 94 so that it still ends at 100 like "48" did. "Lamp" keeps its left edge
  // instead, and ends one letter, or 6, earlier.
  expect(edges()).toEqual(before.with(3, before[3] - 6));
});

test("columns that are one text keep their places until they are reached", async () => {
  const document = await testDrawing("BT /F 10 Tf 10 50 Td [(Hall)-6000(12)-6000(Oak)] TJ ET");
  const columns = () => contentOf(document).match(/-\d+/g)?.map(Number);
  change(document, "Hall", "Hallway");
  // "12" stays at 94: "Hall" ended at 34, 60 before it, and "Hallway" ends at 52, which leaves 42.
  expect(columns()).toEqual([-4200, -6000]);
  change(document, "Hallway", "Hallway and stairs");
  // The text now ends at 118, past 94, so "12" follows after the least gap of 2.5 and ends at
  // 132.5. "Oak" is not reached and stays at 166, 33.5 further on.
  expect(columns()).toEqual([-250, -3350]);
});

test("a hyphen that only parts a word at the end of its line goes when the word is whole again", async () => {
  const document = await drawn([10, "check all dimen-"], [10, "sions of the fire-"], [10, "resistant doors"]);
  // The typed words push "dimen-" onto one line with "sions", where its hyphen is dropped; that of
  // "fire-" belongs to the word and stays.
  change(document, "all", "every one of all");
  const { text } = blocksOn(document)[0];
  expect(text).toBe("check every one of all dimensions of the fire-resistant doors");
});

test.each([
  ["sions", "zions", ["check all dimen-", "zions of doors"]],
  ["nsions", "msions", ["check all dimem-", "sions of doors"]],
  ["sions", "", ["check all dimen of", "doors"]],
])("a word stays parted when a letter beside its hyphen changes: %s -> %s", async (find, replace, lines) => {
  // The block's text reads "dimensions" without the hyphen, so "nsions" is found across the line
  // break. With "sions" deleted there is nothing left to part, and the hyphen goes.
  const document = await drawn([10, "check all dimen-"], [10, "sions of doors"]);
  change(document, find, replace);
  expect(blocksOn(document)[0].lines).toEqual(lines);
});

test("spread lines keep their edge, and their last one its own", async () => {
  const line = (y: number, words: string, gap: number) => `BT /F 10 Tf ${gap} Tw 10 ${y} Td (${words}) Tj ET\n`;
  const lines = [
    line(90, "one two three", 3),
    line(78, "four five six", 3),
    line(66, "seven ten two", 3),
    line(54, "end", 0),
  ];
  const document = await testDrawing(lines.join(""));
  const right = () => blocksOn(document)[0].runs.map(({ bounds }) => Math.round(bounds.x2));
  expect(right()).toEqual([94, 94, 94, 28]);
  change(document, "five", "fiv");
  // Ten letters take 60 of the 84 between the edges, so the two blanks get 12 each instead of 9.
  expect(right()).toEqual([94, 94, 94, 28]);
  expect(blocksOn(document)[0].lines[1]).toBe("four fiv six");
  // The first line starts 6 further in with blanks of plain width, and so still ends at 94: an
  // indent must not stop the lines from counting as spread.
  const indented = await testDrawing(lines.join("").replace("3 Tw 10 90", "0 Tw 16 90"));
  change(indented, "five", "fiv");
  expect(blocksOn(indented)[0].runs.map(({ bounds }) => Math.round(bounds.x2))).toEqual([94, 94, 94, 28]);
});

test("a note that grows doesn't run into the next one", async () => {
  const document = await drawn([10, "1. check the sizes"], [10, "   of all doors"], [10, "2. paint"]);
  change(document, "doors", "doors and windows");
  // The third line was drawn at 190 - 24 = 166; it has neither moved nor taken in words of the
  // note above.
  expect(shownOn(document)).toContain("2. paint 10 166");
  expect(blocksOn(document).map(({ text }) => text)).toContain("2. paint");
});

test("only a letter that the font lacks is written in another face, and a ligature by its letters", async () => {
  const encoding = "/Encoding << /Type /Encoding /Differences [1 /a /b /f /i] >>";
  const font = `<< /Type /Font /Subtype /Type1 /BaseFont /Own ${encoding} /FirstChar 1 /Widths [500 500 500 500] >>`;
  const page = testPage("/Contents 4 0 R /Resources << /Font << /G 5 0 R >> >>");
  const content = testStream("BT /G 10 Tf 10 50 Td <010201> Tj ET");
  const document = await loadPdf(testPdf({ 3: page, 4: content, 5: font }));
  const [block] = blocksOn(document);
  const written = editTextBlock(document, block, { text: "a\ufb01zab" });
  expect(written).toMatchObject({ substituted: true, face: "Helvetica" });
  // The ligature becomes codes 03 and 04, the font's own "f" and "i". Only "z" needs the other
  // face, and /G has to be set again for the "ab" after it.
  expect(contentOf(document)).toMatch(/ <010304> Tj \/\S+ 10 Tf <7a> Tj \/G 10 Tf <0102> Tj ET$/);
});
