/*
 * Checks from recorded lines and rules what tables `pageBlocks` finds, and how the cells of one
 * are aligned. Pages are built by hand from rules and text placed in points, and `textsOf` turns
 * the blocks into plain nested arrays. A string there is a line outside the cells and an array is
 * a table, so one comparison covers cell contents, titles and the order of blocks.
 */
import { expect, test } from "vitest";
import type { PageReading } from "../pageRecord";
import { recordedLineText } from "../paragraphsAndTables/cells";
import { ruledTable, testLine, testPageReading, testRule } from "../testPages";
import { cellAlignment } from "./cellAlignment";
import { pageBlocks } from "./ruledTables";

/** The texts of each table's cells row by row, and the other lines. */
function textsOf(page: PageReading): (string | string[][])[] {
  return pageBlocks(page).flatMap((block) => {
    if ("lines" in block) return block.lines.map(recordedLineText);
    const { tops, cells } = block.table;
    // `tops` has one entry more than there are rows. A cell over several rows shows up only in the
    // one where it begins, and an empty cell gives "".
    const rows = tops
      .slice(1)
      .map((_, row) =>
        cells.filter((cell) => cell.row === row).map((cell) => cell.lines.map(recordedLineText).join("/")),
      );
    // `flatMap` takes off one level, so `rows` stays together as a single entry behind its title.
    return [...(block.title ? [recordedLineText(block.title)] : []), rows];
  });
}

const level = (heights: readonly number[], from = 10, to = 310) => heights.map((y) => testRule(from, y, to, y));
const row = (top: number, ...cells: (readonly [number, string])[]) => testLine(top, cells);

// Distances decide several cases. The blank band from 60 to 80 is as high as the row above it and
// has a row below, so it is passed over, yet its borders 60 and 80 remain and `placeCells` fills
// the gap with empty cells. The hatches are 5 points apart, more than the least band height of
// 4.5, so they do stack up with the line at 300; with no text in their 30 bands the stack is
// dropped.
test.each<[what: string, page: PageReading, texts: ReturnType<typeof textsOf>]>([
  [
    "cells may have several lines, and be empty",
    {
      ...ruledTable(
        [20, 120],
        [
          ["Item", "Price"],
          ["Door", ""],
          ["", "5"],
        ],
        220,
      ),
      lines: [
        row(96, [20, "Item"], [120, "Price"]),
        row(113, [20, "Fire"]),
        row(124, [20, "door"]),
        row(140, [120, "5"]),
      ],
    },
    [
      [
        ["Item", "Price"],
        ["Fire/door", ""],
        ["", "5"],
      ],
    ],
  ],
  [
    "lines between the rows alone; groups have names, and figures a total",
    testPageReading(
      [
        row(30, [10, "Rooms"]),
        ...[row(55, [12, "Name"], [104, "Floor finish"], [166, "Area"]), row(75, [12, "Hall"])],
        ...[row(95, [104, "Oak"], [172, "9.50"]), row(115, [104, "Stone"], [167, "12.25"]), row(135, [167, "21.75"])],
        row(170, [12, "A note"], [150, "beside another"]),
      ],
      { rules: level([40, 60, 80, 100, 120, 140]) },
    ),
    [
      "Rooms",
      [
        ["Name", "Floor finish", "Area"],
        ["Hall", "", ""],
        ["", "Oak", "9.50"],
        ["", "Stone", "12.25"],
        ["", "", "21.75"],
      ],
      "A note beside another",
    ],
  ],
  [
    "a row may be blank, and a list has boxes under each other",
    testPageReading(
      [
        row(55, [12, "a"], [200, "1"]),
        row(95, [12, "b"], [200, "2"]),
        row(215, [12, "first"]),
        row(235, [12, "second"]),
      ],
      {
        rules: [
          ...level([40, 60, 80, 100]),
          ...level([200, 220, 240]),
          ...[10, 310].map((x) => testRule(x, 200, x, 240)),
        ],
      },
    ),
    [
      [
        ["a", "1"],
        ["", ""],
        ["b", "2"],
      ],
      [["first"], ["second"]],
    ],
  ],
  [
    "a line under the head alone",
    testPageReading(
      [
        row(35, [12, "No."], [60, "Kind"], [110, "Size"]),
        ...["a", "b", "c"].map((name, at) => row(50 + 12 * at, [12, name], [60, "Oak"], [110, `${at}`])),
        row(86, [60, "veneer"]),
      ],
      { rules: level([24, 40, 92]) },
    ),
    [
      [
        ["No.", "Kind", "Size"],
        ["a", "Oak", "0"],
        ["b", "Oak", "1"],
        ["c", "Oak/veneer", "2"],
      ],
    ],
  ],
  [
    "lines between rows and columns, but none round the table",
    testPageReading([row(50, [12, "a"], [108, "b"]), row(70, [12, "c"], [108, "d"])], {
      rules: [...level([60]), ...level([40, 80]), testRule(106, 40, 106, 80)],
    }),
    [
      [
        ["a", "b"],
        ["c", "d"],
      ],
    ],
  ],
  [
    "the rooms and the hatches of a plan are no table",
    testPageReading([row(200, [100, "Hall"]), row(200, [250, "Kitchen"])], {
      rules: [
        ...level([100, 300]),
        ...[10, 160, 310].map((x) => testRule(x, 100, x, 300)),
        ...level(Array.from({ length: 30 }, (_, line) => 310 + 5 * line)),
      ],
    }),
    ["Hall", "Kitchen"],
  ],
])("%s", (_, page, texts) => {
  expect(textsOf(page)).toEqual(texts);
});

test("a figure that fills its cell stands at the edge of its column", () => {
  // Only the rules of this page matter: its lines are replaced below.
  const page = ruledTable(
    [20, 120],
    [
      ["Door", ""],
      ["Lock", ""],
      ["Sum", ""],
    ],
    200,
  );
  // Sums end 7 points before the line; the longest begins as far behind the other one.
  const figures = ["3.85", "12.50", "€ 1,212,120.50"];
  // At 5 points a character the texts begin at 173, 168 and 123, and all end at 193.
  const lines = figures.map((text, index) => row(100 + 20 * index, [20, "Door"], [193 - 5 * text.length, text]));
  const [block] = pageBlocks({ ...page, lines });
  // The cast checks nothing at run time. It holds because no text stands above the table, which
  // would come first as a block of lines.
  const { table } = block as Extract<typeof block, { table: unknown }>;
  const inColumn = table.cells.filter(({ column }) => column === 1);
  // Taken alone, the widest sum could pass for centred.
  expect(inColumn.map((cell) => cellAlignment(table, cell).across)).toEqual(["right", "right", "right"]);
});
