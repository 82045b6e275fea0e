import { groupBy } from "@quorvel/core/groupBy";
import type { CellContent } from "./placeCells";
import { linesOfPieces } from "./placedPieces";

/** So many lines with a text in every column are rows of their own, and no long texts side by side. */
const LEAST_LINES = 3;
/** In wide tables two are enough. */
const [FEW_LINES, MANY_COLUMNS] = [2, 4];
/** Shares of the text's size: how far the texts of one row may stand above each other, and where it begins above its letters. */
const SAME_LINE = 0.4;
const ABOVE_LETTERS = 1;

/** Many tables have lines only under their head and above their totals: parts what lies between them into its rows. */
export function withUnruledRows(contents: readonly CellContent[]): CellContent[] {
  const rows = groupBy(contents, ({ room }) => `${room.y1} ${room.y2}`);
  return [...rows.values()].flatMap((row) => {
    const starts = rowStarts(row.filter(({ pieces }) => pieces.length > 0));
    if (starts.length < 2) return row;
    return row.flatMap(({ room, pieces }) =>
      starts.map((start, at) => {
        const [y1, y2] = [at === 0 ? room.y1 : start, starts[at + 1] ?? room.y2];
        return { room: { ...room, y1, y2 }, pieces: pieces.filter(({ y }) => y >= y1 && y < y2) };
      }),
    );
  });
}

/** Where the rows within one ruled row begin: with the lines that stand in every column. */
function rowStarts(cells: readonly CellContent[]): number[] {
  const lines: { readonly top: number; readonly size: number; readonly cells: Set<CellContent> }[] = [];
  const all = cells.flatMap((cell) => linesOfPieces(cell.pieces).map((line) => ({ cell, line })));
  for (const { cell, line } of all.sort((a, b) => a.line.top - b.line.top)) {
    const last = lines.at(-1);
    if (last && line.top - last.top <= SAME_LINE * last.size) last.cells.add(cell);
    else lines.push({ top: line.top, size: line.size, cells: new Set([cell]) });
  }
  const full = lines.filter((line) => line.cells.size === cells.length);
  const least = cells.length >= MANY_COLUMNS ? FEW_LINES : LEAST_LINES;
  const isSplit = cells.length > 1 && full.length >= Math.max(least, lines.length / 2) && full[0] === lines[0];
  return isSplit ? full.map(({ top, size }) => top - ABOVE_LETTERS * size) : [];
}
