/*
 * Writes a table with ruled lines as Word markup, in the same parts as the other tables, so that
 * it can be joined with one on the next page. The grid of borders gives all widths and heights,
 * and the shared writers in `tables` make the rows and cells. Since Word has no cell that simply
 * reaches down, one over several rows is written again in each of them, with its text only in the
 * first.
 */
import { recordedLineText } from "../../reading/paragraphsAndTables/cells";
import { medianGap } from "../../reading/paragraphsAndTables/paragraphs";
import { alignmentDown, cellAlignment } from "../../reading/ruledTables/cellAlignment";
import { cellTexts } from "../../reading/ruledTables/cellLines";
import type { RuledCell, RuledTable } from "../../reading/ruledTables/ruledTables";
import { paragraph, textRuns, WORD_LINE_BREAK } from "./markup";
import { CELL_MARGIN, cellXml, rowXml, SIDES, TABLE_END, type TableParts, tableStart } from "./tables";

/** From line to line where a cell has but one, as a share of its text's size. */
const LINE_PITCH = 1.2;
const POINTS_PER_TWIP = 1 / 20;

/** A table with ruled lines, cell by cell as on the page. */
export function ruledTableParts(table: RuledTable, pageLeft: number): TableParts {
  const { lefts, tops, cells } = table;
  const widths = lefts.slice(1).map((right, column) => right - lefts[column]);
  const rows = tops.slice(1).map((bottom, row) => {
    // Takes in cells that began further up. Leaving them out would move the cells on their right
    // one place to the left.
    const inRow = cells
      .filter((cell) => cell.row <= row && row < cell.row + cell.rows)
      .sort((a, b) => a.column - b.column);
    const written = inRow.map((cell) => {
      const isBegun = cell.row === row;
      const merge = cell.rows > 1 ? (isBegun ? "begins" : "goes on") : undefined;
      // A cell has to hold a paragraph even when empty; one point of height keeps it from
      // stretching the row.
      const text = isBegun && cell.lines.length > 0 ? cellText(table, cell) : paragraph("", { line: 1 });
      return cellXml(text, {
        width: lefts[cell.column + cell.columns] - lefts[cell.column],
        span: cell.columns,
        merge,
        borders: Object.fromEntries(
          SIDES.flatMap(([side], index) => (cell.looks[index] ? [[side, cell.looks[index]]] : [])),
        ),
        place: cell.lines.length > 0 ? alignmentDown(table, cell) : "top",
      });
    });
    // Other fonts may need more lines than there were.
    return rowXml(written, bottom - tops[row], false);
  });
  const header = cells.filter(({ row }) => row === 0).map(({ lines }) => lines.map(recordedLineText).join(" "));
  // `lefts` keeps the right border as its last entry, and the pitch is 0 because `tableStart`
  // doesn't read it.
  return {
    lefts,
    headerKey: header.join("|"),
    rows,
    pre: tableStart(lefts, widths, { pitch: 0, pageLeft }),
    post: TABLE_END,
  };
}

function cellText(table: RuledTable, cell: RuledCell): string {
  const { lines } = cell;
  const { across, indent } = cellAlignment(table, cell);
  // Lines at 100, 111 and 122 have a pitch of 11, but text of size 10 still gets 1.2 * 10 = 12.
  const pitch = medianGap(lines.slice(1).map(({ top }, above) => top - lines[above].top));
  const runs = cellTexts(table, cell).map(({ text, line }) => textRuns(text, line));
  // Word adds the cell's margin of 80 twips, or 4 points, by itself: an indent of 10 is written as
  // 6, and one of 3 as 0.
  return paragraph(runs.join(WORD_LINE_BREAK), {
    line: Math.max(pitch ?? 0, LINE_PITCH * lines[0].size),
    ...(across === "left" ? { indent: Math.max(0, indent - CELL_MARGIN * POINTS_PER_TWIP) } : { align: across }),
  });
}
