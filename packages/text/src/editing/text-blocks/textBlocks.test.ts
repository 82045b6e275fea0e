/*
 * Draws small content streams, reads them back as blocks, and checks their texts, order, style and
 * room to grow. The cases lie in the coordinates: text is set in Courier, mostly at size 10, where
 * a letter is 6 wide, so gaps, centres and wraps can be worked out from the positions and the
 * lengths of the strings.
 */
import { testDrawing, testForm } from "@quorvel/editing/content/objects/testDrawings";
import { expect, test } from "vitest";
import { blocksOn, testLines, testText } from "../testTexts";
import { checkTextBlockFit } from "./blockFit";
import { findTextObject, listTextBlocks } from "./listTextBlocks";

const textsOn = async (content: string) => blocksOn(await testDrawing(content)).map(({ text }) => text);

test.each([
  ["lines below one another", ["one two three", "four five six", "seven"], ["one two three four five six seven"]],
  ["a word cut in two", ["one two thr-", "ee four"], ["one two three four"]],
  ["list items", ["1. one two", "2. three four", "3. five"], ["1. one two", "2. three four", "3. five"]],
  ["single words", ["one", "two", "three"], ["one", "two", "three"]],
  ["an item that wraps", ["1. one two", "   three", "2. four five"], ["1. one two three", "2. four five"]],
  [
    "lines that all end early",
    ["one two three four", "a b", "c d", "e f"],
    ["one two three four", "a b", "c d", "e f"],
  ],
  [
    "notes of two lines",
    ["Check all the doors", "on site.", "Paint all the doors", "twice.", "Order all the doors", "in time."],
    ["Check all the doors on site.", "Paint all the doors twice.", "Order all the doors in time."],
  ],
])("%s", async (_, lines, blocks) => {
  // Each blank at the start of a line becomes a shift of 6, one letter, so "   three" begins at
  // 28. Baselines go down from 90 in steps of 12.
  const content = lines.map((line, index) => {
    const text = line.trimStart();
    return testText(10 + 6 * (line.length - text.length), 90 - 12 * index, text);
  });
  expect(await textsOn(content.join(""))).toEqual(blocks);
});

// "one" ends at 28. A run at 32 leaves 4, less than a letter, and joins it; one at 60 leaves 32
// and doesn't. The -400 between strings also makes a gap of 4 at size 10.
test.each([
  ["runs with a gap like a blank", testText(10, 50, "one") + testText(32, 50, "two"), ["one two"]],
  ["runs far apart", testText(10, 50, "one") + testText(60, 50, "two"), ["one", "two"]],
  ["another colour", `${testText(10, 50, "one")}1 0 0 rg ${testText(30, 50, "two")}`, ["one", "two"]],
  [
    "a drawn line between",
    `${testText(10, 50, "one two")}${testText(10, 34, "three four")}10 45 60 0.5 re f`,
    ["one two", "three four"],
  ],
  ["gaps in place of blanks", "BT /F 10 Tf 10 50 Td [(one) -400 (two)] TJ ET", ["one two"]],
  [
    "text turned upwards",
    "BT /F 10 Tf 0 1 -1 0 50 10 Tm (one) Tj ET BT /F 10 Tf 0 1 -1 0 62 10 Tm (two 2) Tj ET",
    ["one two 2"],
  ],
  [
    "lines indented by blanks and by their place",
    testText(10, 50, "2. one two three") + testText(10, 38, "    four five") + testText(34, 26, "six"),
    ["2. one two three four five six"],
  ],
  ["text that pictures show through", "BT 7 Tr /F 10 Tf 10 50 Td (one) Tj ET", []],
])("%s", async (_, content, blocks) => expect(await textsOn(content)).toEqual(blocks));

test("notes are parted by the room between them, and their numbers stay apart", async () => {
  const notes = ["one two three four", "five", "six seven", "eight nine ten one", "two"];
  // Lines of one note are 12 apart, and notes are 18 apart. The numbers share baselines with the
  // notes but end 24 before them.
  const heights = [90, 78, 60, 42, 30];
  const numbers = [90, 60, 42].map((y, index) => testText(10, y, String(index + 1)));
  const lines = notes.map((text, index) => testText(40, heights[index], text));
  const shown = await textsOn(numbers.join("") + lines.join(""));
  expect(shown).toEqual(["1", "2", "3", "one two three four five", "six seven", "eight nine ten one two"]);
});

test("the rows of a table stay apart, and a text that goes on in its cell doesn't", async () => {
  // Cells begin 120 apart. Empty ones are passed along so that "twice" lands in the third column,
  // and the filter below then drops them by their empty string.
  const row = (y: number, ...cells: readonly string[]) => cells.map((cell, at) => testText(10 + 120 * at, y, cell));
  const table = [
    ...row(90, "G 01", "Front hall", "Oak boards"),
    ...row(76, "G 02", "Reading room", "Steel sheet, painted"),
    ...row(62, "", "", "twice"),
    ...row(48, "G 03", "Hall", "Oak"),
  ].filter((text) => !text.includes("()"));
  const shown = await textsOn(table.join(""));
  expect(shown.slice(0, 6)).toEqual([
    "G 01",
    "Front hall",
    "Oak boards",
    "G 02",
    "Reading room",
    "Steel sheet, painted twice",
  ]);
  // Ten texts are drawn and one of them joins the cell above it, which leaves nine blocks.
  expect(shown).toHaveLength(9);
});

test("the fields of a title block stay apart, and one that has two lines doesn't", async () => {
  const field = (y: number, label: string, value: string) => testText(10, y, label) + testText(90, y, value);
  const fields = field(90, "Drawn", "A. Berger") + field(76, "Date", "04/12/2026") + field(62, "Scale", "As indicated");
  // The added line is 14 below "As indicated", just as far as the fields are from one another, so
  // distance alone can't tell them apart. It is the one row without a label.
  expect(await textsOn(fields + testText(90, 48, "in the views"))).toEqual([
    "Drawn",
    "A. Berger",
    "Date",
    "04/12/2026",
    "Scale",
    "As indicated in the views",
  ]);
});

test("a paragraph doesn't flow through words of another colour", async () => {
  // The gaps on both sides of "two" are 4, which would join runs of one colour. Black is set again
  // before "three", so only the middle word differs.
  const link = `0 0 1 rg ${testText(32, 90, "two")}0 g `;
  const content = `${testText(10, 90, "one")}${link}${testText(54, 90, "three")}${testText(10, 78, "four five six")}`;
  expect(await textsOn(content)).toEqual(["one", "two", "three", "four five six"]);
});

test("a block tells its place and style", async () => {
  // Full tint is red, so the style can tell the colour as RGB while the look keeps the operators
  // that name the colour space.
  const tint = "/Separation /Red /DeviceRGB << /FunctionType 2 /Domain [0 1] /C0 [1 1 1] /C1 [1 0 0] /N 1 >>";
  // The lines are 42 and 18 wide and both have their middle at 31, hence "centre". Baselines 15
  // apart at size 10 give a spacing of 1.5, and each drawn line has its middle 1.7 below its
  // baseline, near enough for an underline.
  const lines = `${testText(10, 90, "one two")}${testText(22, 75, "six")}10 88 42 0.6 re f 22 73 18 0.6 re f`;
  const document = await testDrawing(`/Tint cs 1 scn ${lines}`, `/ColorSpace << /Tint [${tint}] >>`);
  const [block] = blocksOn(document);
  expect(block).toMatchObject({
    lines: ["one two", "six"],
    origin: { x: 10, y: 90 },
    width: 42,
    angle: 0,
    look: { ink: "/Tint cs 1 scn", layers: [], baseFont: "Courier" },
    style: { family: "std:Courier", size: 10, align: "centre", lineSpacing: 1.5, underline: true, strike: false },
  });
  expect(block.style.colour).toEqual({ r: 255, g: 0, b: 0, a: 1 });
  expect(block.decorations).toHaveLength(2);
  expect(findTextObject(document, 0, block.runs[1])?.id).toBe(block.runs[1].id);
  // The id alone isn't enough to find a text object: with another text it counts as gone.
  expect(findTextObject(document, 0, { ...block.runs[1], text: "gone" })).toBeNull();
});

test("a word that is cut in two stays so on a scan, where its halves are two pictures", async () => {
  // Mode 3 draws the letters invisibly. The hyphen stays and a blank follows it, unlike "thr-" and
  // "ee four" in visible text above.
  const lines = `3 Tr ${testText(10, 90, "all dimen-")}${testText(10, 78, "sions here")}`;
  expect(blocksOn(await testDrawing(lines)).map(({ text }) => text)).toEqual(["all dimen- sions here"]);
});

test("pictures stand among the texts as they are drawn", async () => {
  const picture = "q 9 0 0 9 0 0 cm BI /W 1 /H 1 /BPC 8 /CS /G ID x EI Q\n";
  const document = await testDrawing(testText(10, 50, "one") + picture + testText(10, 10, "two"));
  // Only text blocks have runs, so the picture shows by its kind.
  expect(listTextBlocks(document, 0).map((block) => ("runs" in block ? block.text : block.kind))).toEqual([
    "one",
    "image",
    "two",
  ]);
});

// The longer text wraps to three lines at a width of 42 and needs a baseline at 66. A text there
// or a line at 70 is in its way; a frame round the whole page isn't. Size 8 keeps "below" out of
// the block itself.
test.each([
  ["", true, 2],
  [testText(10, 66, "below").replace("/F 10", "/F 8"), false, 2],
  ["10 70 m 100 70 l S", false, 2],
  ["0 0 m 200 0 l 200 100 l 0 100 l h S", true, 2],
])("whether a longer paragraph has room above %j: %s", async (below, fits, was) => {
  const document = await testDrawing(testText(10, 90, "one two") + testText(10, 78, "three") + below);
  const [block] = blocksOn(document);
  expect(checkTextBlockFit(document, block, { text: "one two three four" })).toMatchObject({ fits, lines: 3, was });
});

test("on a page with too much to look at, only what grows has no room", async () => {
  const content = `${testText(10, 90, "one two")}${testText(10, 78, "three")}${"/X Do ".repeat(300)}`;
  const document = await testDrawing(content, "/XObject << /X 5 0 R >>", { 5: testForm("0 0 m 9 9 l S") });
  const [block] = blocksOn(document);
  // "one two four" still takes two lines, while "one two three four" needs a third.
  const fits = (text: string) => checkTextBlockFit(document, block, { text }).fits;
  expect([fits("one two four"), fits("one two three four")]).toEqual([true, false]);
});

test("a label may get longer across a drawn line, not across another text", async () => {
  const document = await testDrawing(`${testText(10, 50, "1507")}40 0 m 40 100 l S ${testText(70, 50, "Hall")}`);
  const [block] = blocksOn(document);
  const fits = (text: string) => checkTextBlockFit(document, block, { text }).fits;
  // "1507 A" ends at 46, past the line at 40 but before "Hall" at 70. "1507 and 1508" would end at
  // 88, over that text.
  expect([fits("1507 A"), fits("1507 and 1508")]).toEqual([true, false]);
});

test("an empty page has no blocks", async () => expect(blocksOn(await testLines())).toEqual([]));
