import type { PageReading } from "../../reading/pageRecord";
import { pageBlocks } from "../../reading/ruledTables/ruledTables";
import { emptyCell, type Grid, gridOfLines } from "./grid";
import { gridOfTable } from "./tableGrid";

/** A page as it stands in its sheet: tables one under another, each from the first column on, and the text around them. */
export function gridCells(page: PageReading): Grid {
  const grids: Grid[] = [];
  let tableWidths: readonly number[] = [];
  for (const block of pageBlocks(page)) {
    if ("lines" in block) {
      grids.push(gridOfLines({ ...page, lines: block.lines }));
      continue;
    }
    const grid = gridOfTable(block.table, page.fills);
    tableWidths = widest(tableWidths, grid.widths);
    if (grids.length > 0) grids.push(EMPTY_ROW);
    if (block.title) grids.push(gridOfLines({ ...page, lines: [block.title] }));
    grids.push(grid);
  }
  const widths = grids.reduce<readonly number[]>((all, grid) => widest(all, grid.widths), []);
  let start = 0;
  const merges = grids.flatMap((grid) => {
    const above = start;
    start += grid.rows.length;
    return grid.merges.map(({ r1, c1, r2, c2 }) => ({ r1: r1 + above, c1, r2: r2 + above, c2 }));
  });
  return {
    rows: grids.flatMap(({ rows }) => rows),
    // Tables need their widths; the text around them may reach over several columns.
    widths: widths.map((width, column) => tableWidths[column] ?? width),
    heights: grids.flatMap(({ heights }) => heights),
    merges,
  };
}

const EMPTY_ROW: Grid = { rows: [[emptyCell()]], widths: [], heights: [null], merges: [] };

function widest(a: readonly number[], b: readonly number[]): number[] {
  return Array.from({ length: Math.max(a.length, b.length) }, (_, column) => Math.max(a[column] ?? 0, b[column] ?? 0));
}
