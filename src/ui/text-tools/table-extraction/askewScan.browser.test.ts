/*
 * Draws a ruled table that leans by one degree, has it read from the page like any other and
 * expects its cells to come out as they were written.
 */
import { openForCommands } from "@app/commands/pages/testCommands";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { expect, test } from "vitest";
import { readTable } from "./readTable";
import { tableRows } from "./tableCells";
import { tableStore } from "./tableStore";

test("the ruled table of a scan that lies askew keeps its rows when its text was read before", async () => {
  const lean = Math.tan(degToRad(1));
  const rows = [0, 1, 2, 3].map((row) => ["Pipe", "laid", "to", "falls", `${row}.50`]);
  // Raises a point by its distance from the left: at x = 500 by about 8.7, against 20 from row to
  // row.
  const at = (x: number, y: number) => `${x} ${y + lean * x}`;
  const texts = rows.flatMap((words, row) =>
    words.map((word, index) => {
      return `/F1 ${10 + index / 10} Tf 1 0 0 1 ${at(index < 4 ? 20 + 24 * index : 450, 110 - 20 * row)} Tm (${word}) Tj`;
    }),
  );
  const lines = [0, 1, 2, 3, 4].map((row) => `${at(10, 124 - 20 * row)} m ${at(500, 124 - 20 * row)} l S`);
  const columns = [10, 400, 500].map((x) => `${at(x, 124)} m ${at(x, 44)} l S`);
  const content = `BT ${texts.join(" ")} ET ${[...lines, ...columns].join(" ")}`;
  const { end } = await openForCommands(testDrawing([content], { width: 520, height: 150 }));
  await readTable(0, { x1: 2, y1: 30, x2: 518, y2: 145 });
  const { words, grid, error } = tableStore.get();
  expect(error).toBeNull();
  // The first four words stand left of the line at 400 and make one cell; the fifth, at 450, makes
  // the second.
  expect(tableRows(words, grid!)).toEqual(rows.map((row) => [row.slice(0, 4).join(" "), row[4]]));
  await end();
});
