/*
 * Turns a table with ruled lines into a grid for a sheet. Each cell is spread over the places that
 * it covers: all of them get its fill and its outer edges, but only the first one gets its text.
 * What covers several places is also listed as a merge. Widths are measured in characters, from
 * the page and from the texts, and a row with wrapping text has null for its height.
 */
import { clamp, roundTo } from "@quorvel/core/geometry/numbers";
import type { PageReading } from "../../reading/pageRecord";
import { recordedLineText } from "../../reading/paragraphsAndTables/cells";
import { alignmentDown } from "../../reading/ruledTables/cellAlignment";
import { cellTexts } from "../../reading/ruledTables/cellLines";
import type { RuledCell, RuledTable } from "../../reading/ruledTables/ruledTables";
import { EDGE_BOTTOM, EDGE_LEFT, EDGE_RIGHT, EDGE_TOP } from "../../reading/tableBorders";
import { emptyCell, type Grid, POINTS_PER_CHARACTER, ROW_HEIGHT, Shading, type SpreadsheetCell } from "./grid";

/** In characters: longer texts take several lines. */
const WIDTH_LIMITS = [4, 60] as const;

/** A table with ruled lines, each of its cells in a cell of its own. */
export function gridOfTable(table: RuledTable, fills: PageReading["fills"] = []): Grid {
  // Both lists end with the closing border, so four `lefts` make three columns.
  const { lefts, tops, cells } = table;
  const shading = new Shading(fills);
  const rows = tops.slice(1).map(() => lefts.slice(1).map(emptyCell));
  for (const cell of cells) {
    const [x, y] = [
      (lefts[cell.column] + lefts[cell.column + cell.columns]) / 2,
      (tops[cell.row] + tops[cell.row + cell.rows]) / 2,
    ];
    // Asked once, at the middle of the whole cell, so that all places of a merged one get the same
    // fill.
    const fill = shading.at(x, y)?.color;
    for (let row = cell.row; row < cell.row + cell.rows; row++) {
      for (let column = cell.column; column < cell.column + cell.columns; column++)
        rows[row][column] = {
          ...emptyCell(),
          edges: edgesOf(cell, row, column),
          looks: cell.looks,
          ...(fill && { fill }),
        };
    }
    // Has to follow the loops: they put a new object in each place, which would drop the text
    // again.
    if (cell.lines.length > 0) Object.assign(rows[cell.row][cell.column], textOf(table, cell));
  }
  const merged = cells.filter((cell) => cell.rows > 1 || cell.columns > 1);
  return {
    rows,
    widths: lefts.slice(1).map((right, column) => {
      // Cells over several columns are left out, or their texts would widen the one that they
      // begin in.
      const longest = cells
        .filter((cell) => cell.column === column && cell.columns === 1)
        .flatMap(({ lines }) => lines.map((line) => recordedLineText(line).length));
      // A longest line of 20 letters asks for 1.1 * 20 + 2 = 24 characters; the column takes that
      // or its width on the page, whichever is more.
      const width = Math.max(
        (right - lefts[column]) / POINTS_PER_CHARACTER,
        ...longest.map((length) => 1.1 * length + 2),
      );
      return roundTo(clamp(width, ...WIDTH_LIMITS), 2);
    }),
    // Programs find the height of texts of several lines by themselves.
    heights: rows.map((inRow, row) =>
      inRow.some(({ wraps }) => wraps)
        ? null
        : roundTo(clamp(tops[row + 1] - tops[row], ROW_HEIGHT.least, ROW_HEIGHT.most), 2),
    ),
    merges: merged.map(({ row, column, rows: down, columns }) => {
      return { r1: row, c1: column, r2: row + down - 1, c2: column + columns - 1 };
    }),
  };
}

/**
 * Expects a cell with lines: without any, `every` would make it bold and italic.
 */
function textOf(table: RuledTable, cell: RuledCell): Partial<SpreadsheetCell> {
  const { lines } = cell;
  const text = cellTexts(table, cell)
    .map((one) => one.text)
    .join("\n");
  const down = alignmentDown(table, cell);
  return {
    text,
    bold: lines.every(({ bold }) => bold),
    italic: lines.every(({ italic }) => italic),
    ...((lines.length > 1 || text.length > WIDTH_LIMITS[1]) && { wraps: true }),
    ...(down !== "bottom" && { valign: down }),
  };
}

/** The sides of a cell that a place in it touches. */
function edgesOf({ row, column, rows, columns, looks }: RuledCell, inRow: number, inColumn: number): number {
  const sides = [
    [inRow === row, EDGE_TOP],
    [inColumn === column, EDGE_LEFT],
    [inRow === row + rows - 1, EDGE_BOTTOM],
    [inColumn === column + columns - 1, EDGE_RIGHT],
  ] as const;
  // `looks` has the order of `sides`. In a cell over two columns the left place gets top, left and
  // bottom, the right one top, bottom and right, so no line runs between them.
  return sides.reduce((sum, [isOuter, edge], side) => sum + (isOuter && looks[side] ? edge : 0), 0);
}
