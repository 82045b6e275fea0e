import type { PageReading, RecordedLine } from "../pageRecord";
import { lookOf, type PageSegments, type Segments, segmentsOf } from "../segments";
import type { CellLooks } from "../tableBorders";
import { grids } from "./grids";
import { levelStacks } from "./levelStacks";
import { type CellPlace, placeCells, SAME_BORDER, type TableLayout } from "./placeCells";
import { linesOfPieces, type PlacedPiece, placedPieces } from "./placedPieces";
import { stretchesOf } from "./rowColumns";
import { rowTables } from "./rowTables";
import { WholeLines } from "./wholeLines";

export interface RuledCell extends CellPlace {
  /** From the top; none in an empty cell. */
  readonly lines: readonly RecordedLine[];
  readonly looks: CellLooks;
}

/** A table whose cells are parted by lines on the page. */
export interface RuledTable {
  /** Where the columns begin, and where the last one ends. */
  readonly lefts: readonly number[];
  /** As `lefts`, for the rows. */
  readonly tops: readonly number[];
  /** Row by row. Together they fill the table. */
  readonly cells: readonly RuledCell[];
}

/** How far a title stands above its table at most, as a share of its size. */
const TITLE_GAP = 2.5;

/** What stands on a page, from the top: tables with ruled lines, and the text around them. */
export type PageBlock =
  { readonly table: RuledTable; readonly title: RecordedLine | null } | { readonly lines: readonly RecordedLine[] };

export function pageBlocks(page: Pick<PageReading, "lines" | "rules">): PageBlock[] {
  const { tables, others } = ruledTables(page);
  if (tables.length === 0) return [{ lines: page.lines }];
  const left = new Set(placedPieces(others));
  const titled = tables.map((table) => ({ table, title: takeTitle(table, left) }));
  const lines = linesOfPieces([...left]);
  const blocks: PageBlock[] = [];
  let shown = 0;
  for (const block of titled) {
    const above = lines.findIndex(({ top }) => top > block.table.tops[0]);
    const end = above < 0 ? lines.length : above;
    if (end > shown) blocks.push({ lines: lines.slice(shown, end) });
    shown = Math.max(shown, end);
    blocks.push(block);
  }
  return shown < lines.length ? [...blocks, { lines: lines.slice(shown) }] : blocks;
}

/** The only text right above a table, which may share its height with those of others. */
function takeTitle({ lefts, tops }: RuledTable, left: Set<PlacedPiece>): RecordedLine | null {
  const [x1, x2] = [lefts[0] - SAME_BORDER, lefts.at(-1)! + SAME_BORDER];
  const above = [...left].filter(
    ({ x, line: { top, size } }) => x > x1 && x < x2 && top <= tops[0] && top > tops[0] - TITLE_GAP * size,
  );
  const stretches = stretchesOf(above).flat();
  if (stretches.length !== 1) return null;
  for (const piece of above) left.delete(piece);
  return linesOfPieces(above)[0];
}

/** Takes the tables with ruled lines out of a page's text. */
function ruledTables({ lines, rules = [] }: Pick<PageReading, "lines" | "rules">): {
  readonly tables: readonly RuledTable[];
  readonly others: readonly RecordedLine[];
} {
  const segments = segmentsOf(rules);
  if (segments.level.isEmpty) return { tables: [], others: lines };
  const pieces = placedPieces(lines);
  const taken = new Set<PlacedPiece>();
  const tables: RuledTable[] = [];
  const take = (layout: TableLayout) => {
    const inside = layout.contents.flatMap((content) => content.pieces);
    if (inside.some((piece) => taken.has(piece))) return;
    tables.push(tableFrom(layout, segments));
    for (const piece of inside) taken.add(piece);
  };
  const upright = new WholeLines(segments.upright.all);
  const stacks = levelStacks(new WholeLines(segments.level.all), upright, pieces);
  for (const stack of stacks) rowTables(stack).forEach(take);

  const rest = pieces.filter((piece) => !taken.has(piece));
  for (const grid of grids(segments, stacks, rest)) take(grid);
  if (tables.length === 0) return { tables, others: lines };
  const others = linesOfPieces(pieces.filter((piece) => !taken.has(piece)));
  return { tables: tables.sort((a, b) => a.tops[0] - b.tops[0] || a.lefts[0] - b.lefts[0]), others };
}

function tableFrom({ lefts, tops, contents }: TableLayout, segments: PageSegments): RuledTable {
  const cells = placeCells(contents, lefts, tops).map(({ pieces, ...place }) => ({
    ...place,
    lines: linesOfPieces(pieces),
    looks: looksOf(place, lefts, tops, segments),
  }));
  return { lefts, tops, cells };
}

/** The lines at the four sides of a cell. */
function looksOf(
  { row, column, rows, columns }: CellPlace,
  lefts: readonly number[],
  tops: readonly number[],
  { level, upright }: PageSegments,
): CellLooks {
  const [x1, x2, y1, y2] = [lefts[column], lefts[column + columns], tops[row], tops[row + rows]];
  const at = (lines: Segments, border: number, from: number, to: number) =>
    lookOf(lines.heaviest(border - SAME_BORDER / 2, border + SAME_BORDER, (from + to) / 2));
  return [at(level, y1, x1, x2), at(upright, x1, y1, y2), at(level, y2, x1, x2), at(upright, x2, y1, y2)];
}
