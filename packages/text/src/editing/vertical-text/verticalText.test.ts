/*
 * Checks text set in vertical columns, from splitting and layout to its life in a PDF. The first
 * tests call the character and layout rules with plain values. The later ones write into a test
 * drawing and read the blocks back with `blocksOn`, so they see what the page's content holds.
 * After an edit or a move the block is taken anew from the document.
 */
import { contentOf, testDrawing } from "@quorvel/editing/content/objects/testDrawings";
import { expect, test } from "vitest";
import { deleteTextBlock, editTextBlock, moveTextBlock } from "../blockEdits/blockEdits";
import { textEditRefusal } from "../blockEdits/refusal";
import { blocksOn } from "../testTexts";
import { addVerticalText, newColumnsPlace } from "./addVerticalText";
import { layoutVerticalText } from "./layoutVerticalText";
import { canSetVertical, cjkScriptOf, splitVerticalRuns } from "./verticalCharacters";

// Two digits or letters make a `tcy` run, three digits a `turn` run. A space between ideographs
// turns full-width inside their run, and one before a change of kind becomes a gap.
test.each([
  ["文 字", ["cjk 文\u3000字"]],
  ["文12字123", ["cjk 文", "tcy 12", "cjk 字", "turn 123"]],
  ["one two ab", ["turn one two", "gap  ", "tcy ab"]],
])("%s is set as %j", (text, runs) => {
  expect(splitVerticalRuns(text).map(({ kind, text }) => `${kind} ${text}`)).toEqual(runs);
});

// At size 10 a column of 30 holds three characters. A closing 。 may hang on as a fourth, but 。」
// would be two too many, so the 文 before them moves on with them. An opening 「 may not end a
// column. Latin letters measure 10 here, so a word breaks after three.
test.each([
  ["文文文文", 30, ["0:文文文", "1:文"]],
  ["文文文。文", 30, ["0:文文文。", "1:文"]],
  ["文文文。」文", 30, ["0:文文", "1:文。」", "2:文"]],
  ["文文「文", 30, ["0:文文", "1:「文"]],
  ["abcde", 30, ["0:abc", "1:de"]],
])("%s in columns of %d is %j", (text, height, columns) => {
  const { pieces, overflow } = layoutVerticalText(text, 10, height, (latin) => 10 * latin.length);
  expect(pieces.map((piece) => `${piece.column}:${piece.text}`)).toEqual(columns);
  expect(overflow).toBe(false);
});

test("there are limits to what is set in columns", () => {
  // With a height equal to the size, one character fills a column, so 200 characters are 200
  // columns and the 201st overflows.
  const columns = (count: number) => layoutVerticalText("文".repeat(count), 10, 10, () => 0);
  expect([columns(200).overflow, columns(201).overflow]).toEqual([false, true]);
  expect(["文".repeat(100_000), "文".repeat(100_001), " ", "文é", "Ω"].map(canSetVertical)).toEqual([
    true,
    false,
    false,
    true,
    false,
  ]);
  expect([cjkScriptOf("文", "sc"), cjkScriptOf("文の", "sc"), cjkScriptOf("한")]).toEqual(["sc", "jp", "kr"]);
});

test("vertical text on a sheet that is stored turned is upright for the reader, and stays so", async () => {
  const document = await testDrawing("", "", {}, "/Rotate 90");
  const near = (number: number) => expect.closeTo(number);
  // Its lower left corner is the upper left one to the reader.
  const place = newColumnsPlace({ x1: 10, y1: 20, x2: 40, y2: 80 }, 90);
  expect(place).toEqual({ origin: { x: near(10), y: near(20) }, angle: 90 });
  // 文字12 fills the first column and の opens a second. On the stored page columns run along x, so a
  // height of 30 gives 10 to 40, and two columns, 10 wide and 12 apart, give y from 20 to 42.
  const written = addVerticalText(document, 0, { ...place, text: "文字12の", style: { size: 10 }, height: 30 });
  const bounds = { x1: near(10), y1: near(20), x2: near(40), y2: near(42) };
  expect(written?.bounds).toEqual(bounds);
  expect(contentOf(document)).toContain("0 1 -1 0 10 37 Tm");
  const [block] = blocksOn(document);
  expect(block).toMatchObject({ text: "文字12の", angle: 90, bounds, verticalBox: { angle: 90, columns: 2 } });
  editTextBlock(document, block, { text: "字" });
  expect(blocksOn(document)).toMatchObject([
    { text: "字", verticalBox: { angle: 90, origin: { x: near(10), y: near(20) } } },
  ]);
});

test("a text on a sheet that is stored turned is made vertical where it stands", async () => {
  const document = await testDrawing("BT /F 10 Tf 0 1 -1 0 30 20 Tm (AB) Tj ET", "", {}, "/Rotate 90");
  const [{ bounds }] = blocksOn(document);
  editTextBlock(document, blocksOn(document)[0], { text: "文字", style: { vertical: true } });
  const [block] = blocksOn(document);
  expect(block).toMatchObject({ text: "文字", verticalBox: { angle: 90 } });
  const { x, y } = block.verticalBox!.origin;
  expect([x, y]).toEqual([expect.closeTo(bounds.x1), expect.closeTo(bounds.y1)]);
});

test("vertical text is read back as it was typed, edited, moved and deleted", async () => {
  const document = await testDrawing("");
  const style = { size: 10, lineSpacing: 1.5 };
  const place = { origin: { x: 20, y: 90 }, height: 30, look: { ink: null, layers: ["Notes"] } };
  const written = addVerticalText(document, 0, { text: "文字12の", style, ...place });
  // Across: 10 for one column and 1.5 times 10 to the next make 25. Down: 30 from the origin at 90
  // to 60.
  expect(written?.bounds).toEqual({ x1: 20, y1: 60, x2: 45, y2: 90 });
  const [block] = blocksOn(document);
  expect(block).toMatchObject({ text: "文字12の", verticalBox: { height: 30, region: "jp", columns: 2 } });
  expect(textEditRefusal(document, block, { style: { vertical: undefined } })).toContain(
    "cannot be set across the page",
  );
  expect(textEditRefusal(document, block, { text: "Ω" })).toContain("Vertical text takes");
  moveTextBlock(document, block, { x: 5, y: -5 });
  editTextBlock(document, blocksOn(document)[0], { text: "字" });
  const [edited, ...others] = blocksOn(document);
  // The move takes the origin from (20, 90) to (25, 85), and the shorter text keeps it. `others`
  // is empty, so nothing of the old block stays behind as a second one.
  expect([edited.text, edited.verticalBox?.origin, others]).toEqual(["字", { x: 25, y: 85 }, []]);
  expect(contentOf(document)).toContain("/OC /Notes BDC /Quorvel");
  deleteTextBlock(document, edited);
  expect(blocksOn(document)).toEqual([]);
  expect(contentOf(document)).not.toContain("/Quorvel");
});
