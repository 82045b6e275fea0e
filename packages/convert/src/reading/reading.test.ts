/*
 * Checks the steps that lead from painted operations to tables: texts gathered into lines, lines
 * cut into cells, titles and spacing, and rules matched with the edges of cells. Several cases
 * build small pages by hand with testLine and testRule, where a greater top lies lower on the
 * page. The last case feeds raw operations to a RuleReader instead, so it depends on the layout of
 * operands and on the order in which the painting state changes.
 */
import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { LINE_OPERATION, OPERATION, PATH_PAINTING, PATH_STEP } from "@quorvel/viewer/document/renderer/operations";
import { expect, test } from "vitest";
import { cellsOf, recordedLineText } from "./paragraphsAndTables/cells";
import { paragraphSpacing, splitTitles } from "./paragraphsAndTables/paragraphs";
import { looseTableModel, tableModel } from "./paragraphsAndTables/tables";
import { RuleReader } from "./ruledLines";
import { borderStyleOf, EDGE_BOTTOM, EDGE_LEFT, EDGE_RIGHT, EDGE_TOP, ruleEdges } from "./tableBorders";
import { ruledTable, testLine, testRule } from "./testPages";
import { LineBuilder } from "./textLines";

// The tops 100 and 103 join at size 10, and the line starts at the smaller x although that text
// was added later. One text that isn't bold makes the whole line not bold. The larger text shares
// the top of 100 and still gets a line of its own.
test("texts at one height make a line, which is bold when all of them are", () => {
  const builder = new LineBuilder();
  const show = { w: 20, size: 10, bold: true, italic: false };
  builder.add({ ...show, x: 50, top: 100, text: "second" });
  builder.add({ ...show, x: 10, top: 103, text: "first", bold: false });
  builder.add({ ...show, x: 10, top: 105, text: "lower" });
  builder.add({ ...show, x: 90, top: 100, text: "larger", size: 15 });
  expect(builder.lines.map((line) => [recordedLineText(line), line.x, line.bold])).toEqual([
    ["first second", 10, false],
    ["lower", 10, true],
    ["larger", 90, true],
  ]);
});

test.each([
  [1, ["1234"]],
  [2, ["12 34"]],
  [13, ["12", "34"]],
])("pieces %d points apart at a size of 10 are %j", (gap, cells) => {
  // The gap holds only while testLine makes "12" 10 points wide, from 10 to 20.
  expect(
    cellsOf(
      testLine(100, [
        [10, "12"],
        [20 + gap, "34"],
      ]),
    ).map(({ text }) => text),
  ).toEqual(cells);
});

test("titles above and within a table stand for themselves", () => {
  const row = (top: number) =>
    testLine(top, [
      [10, "a"],
      [100, "b"],
    ]);
  const title = testLine(60, [[10, "Doors"]], 20);
  // At 160 this title keeps the even step of 20 between the rows at 140 and 180, so distance alone
  // can't set it apart.
  const middle = testLine(160, [[10, "Windows"]], 12);
  const rows = [row(100), row(120), row(140), row(180), row(200)];
  const groups = splitTitles([[title, ...rows.slice(0, 3), middle, ...rows.slice(3)]]);
  expect(groups).toEqual([[title], rows.slice(0, 3), [middle], rows.slice(3)]);
});

test("a group keeps its height on the page", () => {
  const groups = [[testLine(50, [[10, "Title"]], 20)], [100, 112, 130].map((top) => testLine(top, [[10, "text"]]))];
  // The lines of the second group lie 12 and 18 apart, and the expected line height is the larger,
  // 18, not their mean of 15.
  expect(paragraphSpacing(groups)).toEqual({
    top: 30,
    items: [
      { before: 0, line: 24, rowBefore: [] },
      { before: 30, line: 18, rowBefore: [0, 0] },
    ],
  });
});

test("a table may lack cells, and have some of several lines unless a rule parts them", () => {
  const lines = [
    testLine(100, [
      [10, "No."],
      [100, "Place"],
      [200, "Door"],
    ]),
    testLine(120, [
      [10, "1"],
      [100, "Long hall"],
    ]),
    testLine(132, [[100, "and stairs"]]),
  ];
  expect(tableModel(lines)).toBeNull();
  const texts = (rules = [testRule(0, 110, 300, 110)]) =>
    looseTableModel(lines, rules)?.rows.map(({ cells }) => cells.map((cell) => cell?.texts.join("/") ?? null));
  expect(texts()).toEqual([
    ["No.", "Place", "Door"],
    ["1", "Long hall/and stairs", null],
  ]);
  // A rule at 123 runs between the tops 120 and 132, so "and stairs" becomes a row of its own
  // instead of joining "Long hall".
  expect(texts([testRule(0, 123, 300, 123)])).toHaveLength(3);
  const note = testLine(150, [[10, "a note that runs on under two columns"]]);
  expect(looseTableModel([...lines, note])!.rows.at(-1)!.cells[0]).toMatchObject({ span: 2 });
});

test("cells have the lines that run round them", () => {
  const { lines, rules = [] } = ruledTable(
    [20, 120],
    [
      ["a", "b"],
      ["c", "d"],
    ],
    220,
  );
  const rows = lines.map((line) => ({ line, cells: cellsOf(line) }));
  const all = EDGE_TOP | EDGE_LEFT | EDGE_BOTTOM | EDGE_RIGHT;
  expect([...ruleEdges(rules, rows, [20, 120]).bits]).toEqual([
    [0, [all, all]],
    [1, [all, all]],
  ]);
  // Without rules the map stays empty; it doesn't hold rows of zeros.
  expect(ruleEdges([], rows, [20, 120]).bits.size).toBe(0);

  // Index 2 picks the bottom among the sides of the first cell. Two rules 2 points apart count as
  // one double border, while at 5 apart a thin one is expected.
  const bottomOf = (gap: number) => {
    const double = [testRule(15, 106, 220, 106), testRule(15, 106 + gap, 220, 106 + gap)];
    return borderStyleOf(ruleEdges(double, rows, [20, 120]).looks.get(0)![0][2]!);
  };
  expect([bottomOf(2), bottomOf(5)]).toEqual(["double", "thin"]);
});

test("lines and boxes are found in what a page paints", () => {
  const { move, line, close } = PATH_STEP;
  const box = (x: number, y: number, width: number, height: number) => {
    const [right, bottom] = [x + width, y + height];
    return Float32Array.of(move, x, y, line, right, y, line, right, bottom, line, x, bottom, close);
  };
  const path = (painting: number, steps: Float32Array) => [OPERATION.constructPath, [painting, [steps], null]] as const;
  // The form doubles everything inside it: the line at 10 lands at 20 with a width of 2, and its
  // slanting second segment is dropped. After endForm the scale and the dash are gone. Of the
  // filled boxes, the one 0.3 high becomes a rule, the one 3 high a fill, and the white one
  // nothing.
  const operations = [
    [OPERATION.save, null],
    [OPERATION.beginForm, [[2, 0, 0, 2, 0, 0], null]],
    [LINE_OPERATION.setDash, [[3], 0]],
    path(PATH_PAINTING.stroke, Float32Array.of(move, 0, 10, line, 50, 10, line, 60, 40)),
    [OPERATION.endForm, null],
    [LINE_OPERATION.setFillColour, ["#AA0000"]],
    path(PATH_PAINTING.fill, box(10, 10, 200, 0.3)),
    path(PATH_PAINTING.fill, box(10, 50, 200, 3)),
    [LINE_OPERATION.setFillColour, ["#ffffff"]],
    path(PATH_PAINTING.fill, box(10, 90, 200, 30)),
  ] as const;
  const reader = new RuleReader(IDENTITY_MATRIX);
  const list = { fnArray: operations.map(([code]) => code), argsArray: operations.map(([, operands]) => operands) };
  reader.read(list as never, 0, operations.length);
  // The steps are stored as 32-bit floats, which can't hold 10.3 exactly, hence closeTo for the
  // middle of the thin box.
  expect(reader.rules).toEqual([
    { x1: 0, y1: 20, x2: 100, y2: 20, w: 2, color: "000000", dash: "dashed" },
    { x1: 10, y1: expect.closeTo(10.15), x2: 210, y2: expect.closeTo(10.15), w: 0.3, color: "aa0000" },
  ]);
  expect(reader.fills).toEqual([{ x1: 10, y1: 50, x2: 210, y2: 53, color: "aa0000" }]);
});
