/*
 * Checks the way from words and ruled lines to cells and files on small made-up tables, without a
 * page being drawn. Most tests pass words through `detectTableGrid` and `tableRows` and compare
 * the cells, since a misplaced edge shows there as a word in the wrong cell. Others check a single
 * step: finding lines in pixels, turning a sideways table, cutting page text into words, reading
 * form fields, writing files and splitting a grid. The words, box and rules at the top are shared
 * and must not be altered by a test.
 */
import type { FormField } from "@quorvel/forms/fields/model/formField";
import { strFromU8, unzipSync } from "fflate";
import { expect, test } from "vitest";
import { withSplit } from "./GridPreview";
import { uprightContent } from "./readTable";
import { ruledLinesIn } from "./ruledLines";
import { looksLikeHeader, tableRows } from "./tableCells";
import { tableCsv, tableToXlsx } from "./tableFiles";
import { detectTableGrid } from "./tableGrid";
import { answersInBox, type TableWord, withoutRules, wordsInBox } from "./tableWords";

const BOX = { x1: 0, y1: 0, x2: 300, y2: 100 };
const NO_RULES = { h: [], v: [] };
/** Ten points high, five wide for each letter. */
const word = (text: string, x1: number, y1: number, more: Partial<TableWord> = {}): TableWord => {
  // `more` comes last, so it can replace the computed width and height, as the upright words below
  // need.
  return { text, x1, y1, x2: x1 + 5 * text.length, y2: y1 + 10, ...more };
};
/**
 * The note of D1 runs over two lines, 12 apart, while D2 follows 40 further down and has no note.
 */
const LIST = [
  ...[word("Door", 10, 80), word("Width", 100, 80), word("Note", 200, 80)],
  ...[word("D1", 10, 60), word("926", 100, 60), word("fire", 200, 60), word("door", 224, 60)],
  ...[word("with", 200, 48), word("closer", 224, 48)],
  ...[word("D2", 10, 20), word("826", 100, 20)],
];

test("a list without lines between its words gets its columns from the gaps, and wrapped lines stay in their row", () => {
  // A frame round the whole list: its lines part no columns, so these have to come from the gaps.
  const frame = { h: [5, 95], v: [5, 280] };
  const rows = tableRows(LIST, detectTableGrid(LIST, BOX, frame));
  expect(rows).toEqual([
    ["Door", "Width", "Note"],
    ["D1", "926", "fire door with closer"],
    ["D2", "826", ""],
  ]);
  // Without its first row the list begins with "926", a figure, which no header holds.
  expect([looksLikeHeader(rows), looksLikeHeader(rows.slice(1))]).toEqual([true, false]);
});

test("ruled lines part the cells, a title over them stays whole, and upright words keep their column", () => {
  const words = [
    ...[word("Schedule", 60, 88), word("of", 105, 88), word("doors", 120, 88), word("Width", 150, 70)],
    ...[word("D1", 10, 40), word("926", 150, 40)],
    { ...word("lower", 210, 20), x2: 220, y2: 50, ang: 90 },
    { ...word("upper", 222, 20), x2: 232, y2: 50, ang: 90 },
  ];
  // The lines at 90 and 91 are expected to give one edge, and those at 1 and 299 to fall together
  // with the sides of the box. No line runs below the title; the edge at 84 is halfway between its
  // foot at 88 and the top of "Width" at 80.
  const grid = detectTableGrid(words, BOX, { h: [66, 1], v: [1, 90, 91, 140, 200, 299] });
  expect(grid).toEqual({ cols: [0, 90, 140, 200, 300], rows: [100, 84, 66, 0] });
  // The title reaches from 60 to 145, over the edges at 90 and 140, and stays in the column where
  // its first word has its middle, at 80.
  expect(tableRows(words, grid)).toEqual([
    ["Schedule of doors", "", "", ""],
    ["", "", "Width", ""],
    ["D1", "", "926", "lower upper"],
  ]);
});

test("a title and a long name over the gaps of ruled rows keep no figures from their columns", () => {
  // The long name has 18 letters and reaches from 10 to 100, just short of the figures at 120;
  // "ROOM 0" ends at 40.
  const rooms = Array.from({ length: 20 }, (_, index) => (index === 7 ? "KITCHEN AND DINING" : `ROOM ${index}`));
  const y = (row: number) => 500 - 20 * row;
  // The title covers 55 to 134 and so lies right across the gap between names and figures.
  const words = [
    ...[word("Schedule", 55, y(0)), word("of", 97, y(0)), word("rooms", 109, y(0))],
    ...rooms.flatMap((name, index) => [word(name, 10, y(index + 1)), word(`${index}.50`, 120, y(index + 1))]),
  ];
  const box = { x1: 0, y1: 90, x2: 200, y2: 515 };
  // One line below the title and one below each room but the last, which makes 21 rows.
  const rules = { h: rooms.map((_, index) => y(index) - 5), v: [] };
  const rows = tableRows(words, detectTableGrid(words, box, rules));
  // Row 0 is the title, so the room with index 7 stands in row 8.
  expect([rows.length, rows[1], rows[8]]).toEqual([21, ["ROOM 0", "0.50"], ["KITCHEN AND DINING", "7.50"]]);
});

test("rows without lines between them are parted where only the head is ruled, and long texts are not", () => {
  const rowsOf = (words: readonly TableWord[]) => {
    return tableRows(words, detectTableGrid(words, BOX, { h: [75], v: [] })).map((row) => row.join("|"));
  };
  // Each line has both a name and a figure, and lines are 15 apart.
  const figures = [60, 45, 30].flatMap((y) => [word(`D${y}`, 10, y), word(`${y}`, 100, y)]);
  const head = [word("Door", 10, 80), word("Width", 100, 80)];
  expect(rowsOf([...head, ...figures])).toEqual(["Door|Width", "D60|60", "D45|45", "D30|30"]);
  // Only the first line has something in the first column, and the lines are just 12 apart, so
  // they are one wrapped text.
  const wrapped = [word("D1", 10, 60), ...[60, 48, 36].map((y) => word("text", 100, y))];
  expect(rowsOf([...head, ...wrapped])).toEqual(["Door|Width", "D1|text text text"]);
});

test.each([90, 180, 270] as const)("a table printed at %d degrees is turned back", (quarter) => {
  // The opposite of the turn in `uprightContent`: at 90, (x, y) goes to (-y, x) and from there
  // back to (x, y).
  const turn = ({ x, y }: { x: number; y: number }) =>
    quarter === 90 ? { x: -y, y: x } : quarter === 180 ? { x: -x, y: -y } : { x: y, y: -x };
  const turned = ({ x1, y1, x2, y2 }: typeof BOX) => {
    // Turning can swap which corner is the lower left, so the smaller and larger values are picked
    // anew.
    const [a, b] = [turn({ x: x1, y: y1 }), turn({ x: x2, y: y2 })];
    return { x1: Math.min(a.x, b.x), y1: Math.min(a.y, b.y), x2: Math.max(a.x, b.x), y2: Math.max(a.y, b.y) };
  };
  const words = LIST.map((item) => ({ ...item, ...turned(item), ang: quarter }));
  const content = uprightContent({ words, rules: NO_RULES, box: turned(BOX) });
  // This cell holds four words on two lines, so it only comes out right if both the order of words
  // and that of lines survive the turn.
  expect(tableRows(content.words, detectTableGrid(content.words, content.box, content.rules))[1]![2]).toBe(
    "fire door with closer",
  );
});

/**
 * Rows 10 and 11 are one line with its middle at 11. The line at x = 70 covers 20 of 60 pixels,
 * too few to be sure, but starts at the level one. The stroke at y = 40 is 20 of 100 long and
 * meets no line.
 */
const long = (x: number, y: number) =>
  (y >= 10 && y < 12) || (x === 40 && y >= 11) || (x === 70 && y >= 11 && y < 30) || (y === 40 && x < 20);
/** A low table in a tall box, with a letter that touches one of its lines. */
const low = (x: number, y: number) =>
  y === 10 || y === 32 || (x === 40 && y >= 10 && y <= 32) || (x === 70 && y >= 10 && y < 24);

// In the low table the line at x = 40 is only 23 of 200 pixels high but ends at a level line on
// both sides, so it counts. The letter at x = 70 touches just the upper one and doesn't.
test.each([
  ["of a table", 60, long, { h: [11], v: [40.5, 70.5] }],
  ["of a low one", 200, low, { h: [10.5, 32.5], v: [40.5] }],
] as const)("lines %s are found in the picture, letters are not", (_, height, isInk, lines) => {
  const width = 100;
  // Four bytes a pixel: `at >> 2` is the pixel and every fourth byte its opacity, which stays 255.
  // Ink is black on white.
  const rgba = Uint8ClampedArray.from({ length: width * height * 4 }, (_, at) => {
    return at % 4 === 3 || !isInk((at >> 2) % width, Math.floor((at >> 2) / width)) ? 255 : 0;
  });
  expect(ruledLinesIn(rgba, width, height)).toEqual(lines);
});

test("text of a page becomes words, as far as their middle lies in the box", () => {
  const item = (str: string, transform: number[], width: number) => {
    return { str, transform, width, height: 10, dir: "ltr", fontName: "", hasEOL: false };
  };
  // "one two" is 70 wide for seven characters, so "two" lies from 40 to 70 with its middle outside
  // the box. The mark has no text and has to be passed over.
  const items = [item("one two", [10, 0, 0, 10, 0, 50], 70), item("up", [0, 10, -10, 0, 20, 10], 12), { type: "mark" }];
  expect(wordsInBox(items, { x1: 0, y1: 0, x2: 40, y2: 100 })).toEqual([
    { text: "one", x1: 0, x2: 30, y1: 48, y2: 58 },
    { text: "up", x1: 12, y1: 10, x2: 22, y2: 22, ang: 90 },
  ]);
  // A row of cells may be one text, which is only known to be parted once the table is upright.
  const row = wordsInBox([item("A1 12 34", [0, 10, -10, 0, 20, 0], 80)], BOX);
  expect(row.map(({ text }) => text)).toEqual(["A1 12 34"]);
  const { words } = uprightContent({ words: row, rules: NO_RULES, box: BOX });
  // Eight characters over 80 points make 10 each, blanks included, which puts "12" at 30 to 50.
  expect(words.map(({ text, x1, x2 }) => [text, x1, x2])).toEqual([
    ["A1", 0, 20],
    ["12", 30, 50],
    ["34", 60, 80],
  ]);
});

test("files keep codes as text and run no formulas", () => {
  const rows = [
    ["1", "Sum"],
    ["007", "=SUM(A1)"],
    ["12.50", 'a "b", c\u0001'],
  ];
  // The formula gets an apostrophe before it, which makes it text for a spreadsheet; quotes are
  // doubled, and each row ends with CR and LF.
  expect(tableCsv(rows)).toBe('1,Sum\r\n007,\'=SUM(A1)\r\n12.50,"a ""b"", c\u0001"\r\n');
  // With the header on, the "1" of the first row is expected as text, while "12.50" becomes a
  // number that keeps its written form. "007" has to stay text, as a number would lose its zeros.
  const sheet = strFromU8(unzipSync(tableToXlsx(rows, true))["xl/worksheets/sheet1.xml"]!);
  expect(sheet).toContain('<c r="A1" s="1" t="inlineStr"><is><t xml:space="preserve">1</t>');
  expect(sheet).toContain('<t xml:space="preserve">007</t>');
  expect(sheet).toContain('<c r="A3" s="64"><v>12.50</v></c>');
  // XML 1.0 doesn't allow this character, not even escaped, so the sheet has to go without it.
  expect(sheet).not.toContain("\u0001");
});

test("a split needs room", () => {
  const grid = { cols: [0, 50, 100], rows: [100, 0] };
  // Row edges descend, so the new one has to be put between 100 and 0 and not at the end.
  expect(withSplit(grid, "rows", 30)?.rows).toEqual([100, 30, 0]);
  // Refused are a place 0.4 from an edge, one on an edge and one outside the grid.
  expect([withSplit(grid, "cols", 50.4), withSplit(grid, "cols", 100), withSplit(grid, "rows", -1)]).toEqual([
    null,
    null,
    null,
  ]);
});

test("ruled lines that were read as strokes aren't text", () => {
  // With lines at 100 and 200, the first bar lies on a line and goes. "|-910" and "D1]" lose only
  // the stroke at the end next to a line. The bar inside "a|b" and the one at 50 are near no line
  // and stay.
  const words = [
    word("|", 98, 20),
    word("|-910", 101, 20),
    word("D1]", 185, 20),
    word("a|b", 20, 20),
    word("|", 50, 20),
  ];
  expect(withoutRules(words, [100, 200]).map(({ text }) => text)).toEqual(["-910", "D1", "a|b", "|"]);
});

test("what is seen in the fields of a table's cells is read with it", () => {
  const password = 1 << 13;
  // Gives only the properties this test needs, hence the cast.
  const field = (name: string, { page = 0, x1 = 100, annotationFlags = 0, flags = 0 }) => {
    const widget = { page, fieldName: name, annotationFlags, rect: { x1, y1: 20, x2: x1 + 50, y2: 50 } };
    return { name, type: "text", flags, widgets: [widget] } as unknown as FormField;
  };
  // Just the first field may come through. The others have nothing to show, lie on another page,
  // start at 400 beside a box that ends at 300, are hidden, or hold a password.
  const fields = [
    ...[field("Width", {}), field("", {}), field("On the next page", { page: 1 }), field("Beside it", { x1: 400 })],
    ...[field("Hidden", { annotationFlags: 2 }), field("Secret", { flags: password })],
  ];
  const isHidden = ({ annotationFlags }: { readonly annotationFlags: number }) => annotationFlags === 2;
  // A field shows its own name here, so the one without a name has an empty answer.
  const answers = answersInBox({ fields, displayValue: (name) => name, isHidden }, 0, BOX);
  expect(answers).toEqual([{ text: "Width", x1: 100, y1: 20, x2: 150, y2: 50 }]);
});
