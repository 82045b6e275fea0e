import type { RecordedLine, RuleLine } from "./pageRecord";
import type { Cell } from "./paragraphsAndTables/cells";
import { nearestColumn } from "./paragraphsAndTables/textColumns";
import { type EdgeLook, lookOf, REACH, type Segment, type Segments, segmentsOf } from "./segments";

/** The sides of a cell that have a line, as bits of one number. */
export const EDGE_TOP = 1;
export const EDGE_LEFT = 2;
export const EDGE_BOTTOM = 4;
export const EDGE_RIGHT = 8;

/** Top, left, bottom and right. */
export type CellLooks = readonly (EdgeLook | null)[];

/** Shares of the text's size: where the lines round a row may lie, from the height that its letters stand on. */
export const ABOVE_FIRST_ROW = 2.2;
export const BELOW_LAST_ROW = 1.8;
const LETTERS = 0.6;
const MIDDLE = 0.3;
const FAR_EDGE = 30;

export interface RuledRow {
  readonly line: Pick<RecordedLine, "top" | "size">;
  readonly cells: readonly Cell[];
}

export interface TableEdges {
  /** The bits of each column by the row's number. Rows without any line about them are missing. */
  readonly bits: Map<number, number[]>;
  readonly looks: Map<number, CellLooks[]>;
}

/** Which sides of a table's cells have a line on the page. Rows of one cell belong to no table. */
export function ruleEdges(
  rules: readonly RuleLine[] | undefined,
  rows: readonly RuledRow[],
  lefts: readonly number[],
): TableEdges {
  const edges: TableEdges = { bits: new Map(), looks: new Map() };
  if (!rules?.length || lefts.length === 0) return edges;
  const { level, upright } = segmentsOf(rules);
  if (level.isEmpty && upright.isEmpty) return edges;
  for (let start = 0; start < rows.length; start++) {
    let end = start;
    while (end < rows.length && rows[end].cells.length >= 2) end++;
    if (end > start) addBlock(edges, new Block(rows.slice(start, end), lefts, level, upright), start);
    start = end;
  }
  return edges;
}

function addBlock({ bits, looks }: TableEdges, block: Block, start: number): void {
  const found = block.rows.map((_, row) => block.lefts.map((_, column) => block.sides(row, column)));
  if (!found.flat(2).some(Boolean)) return;
  for (const [row, cells] of found.entries()) {
    bits.set(
      start + row,
      cells.map((sides) => sides.reduce((sum, side, index) => sum + (side ? 1 << index : 0), 0)),
    );
    looks.set(
      start + row,
      cells.map((sides) => sides.map(lookOf)),
    );
  }
}

/** Rows of a table that follow each other. */
class Block {
  readonly #rights: readonly number[];
  /** Each row's cells by column. */
  readonly #placed: readonly (Cell | undefined)[][];
  readonly #sizes: readonly number[];
  readonly #leftmost: number;
  readonly #rightmost: number;

  constructor(
    readonly rows: readonly RuledRow[],
    readonly lefts: readonly number[],
    private readonly level: Segments,
    private readonly upright: Segments,
  ) {
    this.#sizes = rows.map(({ line }) => Math.max(1, line.size));
    this.#placed = rows.map(({ cells }) => {
      const placed: (Cell | undefined)[] = lefts.map(() => undefined);
      for (const cell of cells) placed[nearestColumn(lefts, cell.x)] ??= cell;
      return placed;
    });
    this.#rights = lefts.map((left, column) =>
      this.#placed.reduce((right, cells) => {
        const cell = cells[column];
        return cell ? Math.max(right, cell.x + cell.w) : right;
      }, left),
    );
    const round = level.between(this.#above(0).from, this.#above(rows.length).to);
    this.#leftmost = round.reduce((least, { from }) => Math.min(least, from), Number.POSITIVE_INFINITY);
    this.#rightmost = round.reduce((most, { to }) => Math.max(most, to), Number.NEGATIVE_INFINITY);
  }

  /** The lines at the top, the left, the bottom and the right of a cell. */
  sides(row: number, column: number): (Segment | null)[] {
    const x = this.#middleOf(row, column);
    const y = this.rows[row].line.top - MIDDLE * this.#sizes[row];
    const [above, below] = [this.#above(row), this.#above(row + 1)];
    const [before, after] = [this.#before(column, row), this.#before(column + 1, row)];
    return [
      this.level.heaviest(above.from, above.to, x),
      this.upright.heaviest(before.from, before.to, y),
      this.level.heaviest(below.from, below.to, x),
      this.upright.heaviest(after.from, after.to, y),
    ];
  }

  #middleOf(row: number, column: number): number {
    const cell = this.#placed[row][column];
    if (cell) return cell.x + cell.w / 2;
    return (this.lefts[column] + (this.lefts[column + 1] ?? this.#rights[column])) / 2;
  }

  /** Where the line above a row may lie; past the last row, the one below it. */
  #above(row: number): { readonly from: number; readonly to: number } {
    const top = (index: number) => this.rows[index].line.top;
    const count = this.rows.length;
    return {
      from: row === 0 ? top(0) - ABOVE_FIRST_ROW * this.#sizes[0] : top(row - 1),
      to:
        row === count
          ? top(count - 1) + BELOW_LAST_ROW * this.#sizes[count - 1]
          : top(row) - LETTERS * this.#sizes[row],
    };
  }

  /** Where the line on the left of a column may lie; past the last column, the one on its right. */
  #before(column: number, row: number): { readonly from: number; readonly to: number } {
    const { lefts } = this;
    const size = this.#sizes[row];
    const last = lefts.length - 1;
    return {
      from:
        column === 0
          ? Math.min(lefts[0] - FAR_EDGE * size, this.#leftmost - REACH)
          : Math.min(this.#rights[column - 1], lefts[Math.min(column, last)]) - MIDDLE * size,
      to:
        column > last
          ? Math.max(this.#rights[last] + FAR_EDGE * size, this.#rightmost + REACH)
          : lefts[column] + MIDDLE * size,
    };
  }
}

/** From which thickness on a line is no longer hair-thin, thin or medium in a spreadsheet. */
const THIN_FROM = 0.45;
const MEDIUM_FROM = 1.1;
const THICK_FROM = 1.9;

/** What a spreadsheet calls a border like this. */
export function borderStyleOf({ w, style }: Pick<EdgeLook, "w" | "style">): string {
  if (style === "dashed") return w < MEDIUM_FROM ? "dashed" : "mediumDashed";
  if (style) return style;
  if (w < THIN_FROM) return "hair";
  if (w < MEDIUM_FROM) return "thin";
  return w < THICK_FROM ? "medium" : "thick";
}
