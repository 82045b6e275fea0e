import { clamp, roundTo } from "@quorvel/core/geometry/numbers";
import type { FillBox, PageReading, RecordedLine } from "../../reading/pageRecord";
import type { Cell } from "../../reading/paragraphsAndTables/cells";
import { spanOf } from "../../reading/paragraphsAndTables/tables";
import {
  cellsFromColumnStart,
  columnLefts,
  columnReach,
  columnsOfCells,
  nearestColumn,
} from "../../reading/paragraphsAndTables/textColumns";
import { type CellLooks, EDGE_BOTTOM, EDGE_TOP, ruleEdges, type TableEdges } from "../../reading/tableBorders";
import { UprightLines } from "./ruledCells";

export interface SpreadsheetCell {
  text: string;
  /** Stays a text even where it could be a number. */
  readonly isText?: boolean;
  bold: boolean;
  italic: boolean;
  readonly fill?: string;
  /** The sides that have a line, as bits. */
  readonly edges: number;
  readonly looks?: CellLooks;
  valign?: "top" | "center" | "bottom";
  readonly wraps?: boolean;
}

/** Cells that are shown as one, from the first to the last; counted from 0. */
export interface GridMerge {
  readonly r1: number;
  readonly c1: number;
  readonly r2: number;
  readonly c2: number;
}

/** A page laid out on rows and columns. */
export interface Grid {
  readonly rows: readonly (readonly SpreadsheetCell[])[];
  /** In characters. */
  readonly widths: readonly number[];
  /** In points, where a row has a height of its own. */
  readonly heights: readonly (number | null)[];
  readonly merges: readonly GridMerge[];
}

export const POINTS_PER_CHARACTER = 5.25;
const WIDTH_LIMITS = [4, 100] as const;
export const ROW_HEIGHT = { least: 12, most: 200 } as const;
const MAX_MERGES = 5000;
/** As many as spreadsheet programs have, with room for a crowded last one. */
const MAX_LEFTS = 16_000;
const MAX_SHADED_COLUMNS = 256;
/** Boxes looked at for one page. */
const FILL_LOOKUPS = 2_000_000;
/** From the line that letters stand on to their middle, as a share of their size. */
const MIDDLE = 0.3;
/** Lines of one table lie no further apart, as a share of their size, and their texts are about equally large. */
const TABLE_GAP = 2.5;
const MAX_TEXT_CHANGE = 1.15;

interface GridLine {
  readonly line: RecordedLine;
  readonly size: number;
  readonly cells: readonly Cell[];
}

/** Lays texts out in columns by where they stand. */
export function gridOfLines(page: PageReading): Grid {
  const upright = new UprightLines(page.rules ?? []);
  const read = [...page.lines]
    .sort((a, b) => a.top - b.top || a.x - b.x)
    .map((line) => ({ line, size: line.size, cells: upright.cellsOf(line) }))
    .filter(({ cells }) => cells.length > 0);
  const lines = cellsFromColumnStart(read, MAX_LEFTS);
  const lefts = columnLefts(
    lines.filter(({ cells }) => cells.length >= 2),
    MAX_LEFTS,
  );
  return new GridBuilder(lines, lefts, page).build();
}

class GridBuilder {
  readonly #edges: TableEdges;
  readonly #shading: Shading;
  readonly #rows: SpreadsheetCell[][] = [];
  readonly #merges: GridMerge[] = [];
  /** The places within merges, as "row column": programs refuse a file in which two merges share one. */
  readonly #merged = new Set<string>();

  constructor(
    private readonly lines: readonly GridLine[],
    private readonly lefts: readonly number[],
    page: PageReading,
  ) {
    this.#edges = ruleEdges(page.rules, lines, lefts);
    this.#shading = new Shading(page.fills ?? []);
  }

  build(): Grid {
    for (const [row, line] of this.lines.entries()) {
      this.#rows.push(line.cells.length === 1 ? this.#singleCell(line, row) : this.#cellsInColumns(line, row));
    }
    for (const [row, cells] of this.#rows.entries()) {
      for (const column of cells.keys()) this.#mergeDown(row, column);
    }
    return { rows: this.#rows, widths: this.#widths(), heights: this.#heights(), merges: this.#merges };
  }

  /**
   * A text that stands alone goes to the first column, unless it is part of a table; the ground that it stands on goes as
   * far as it does on the page.
   */
  #singleCell({ line, cells: [cell] }: GridLine, number: number): SpreadsheetCell[] {
    const box = this.#shading.at(cell.x + cell.w / 2, line.top - MIDDLE * line.size);
    const fill = box && { fill: box.color };
    const place = this.#columnInTable(number);
    const row: SpreadsheetCell[] = [];
    for (let column = 0; column < Math.max(place + 1, Math.min(this.lefts.length, MAX_SHADED_COLUMNS)); column++) {
      const left = this.lefts[column];
      const isShaded = box && left >= box.x1 - 1 && left < box.x2;
      if (column !== place && !isShaded) continue;
      while (row.length < column) row.push(emptyCell());
      row.push({ ...emptyCell(), ...(column === place && { text: cell.text.trim(), ...looksOf(line) }), ...fill });
    }
    return row;
  }

  /** Where the only cell of a line belongs: a figure or the rest of a text, close under a line of the same table. */
  #columnInTable(number: number): number {
    const { line, size, cells } = this.lines[number];
    const [{ x }] = cells;
    for (let above = number - 1; above >= 0; above--) {
      const { line: former, cells: others } = this.lines[above];
      if (this.lines[above + 1].line.top - former.top > TABLE_GAP * size) return 0;
      if (others.length < 2) continue;
      const column = nearestColumn(this.lefts, x);
      const isUnder = others.some((other) => x >= other.x - columnReach(size) && x < other.x + other.w);
      return isUnder && line.size <= MAX_TEXT_CHANGE * former.size ? column : 0;
    }
    return 0;
  }

  #cellsInColumns({ line, cells }: GridLine, row: number): SpreadsheetCell[] {
    const { lefts } = this;
    const columns = columnsOfCells(cells, lefts);
    const spans = cells.map((cell, index) => spanOf(cell, line.size, lefts, columns[index], columns[index + 1]));
    const edges = this.#edges.bits.get(row);
    const looks = this.#edges.looks.get(row);
    const length = Math.max(columns.at(-1)! + spans.at(-1)!, edges?.some(Boolean) ? lefts.length : 0);
    const boxes = this.#shading.across(line.top - MIDDLE * line.size);
    for (const [index, span] of spans.entries()) {
      if (span > 1) this.#merge({ r1: row, c1: columns[index], r2: row, c2: columns[index] + span - 1 });
    }
    return Array.from({ length }, (_, column) => {
      const cell = cells[columns.indexOf(column)];
      const x = cell ? cell.x + cell.w / 2 : lefts[column] + 1;
      const fill = smallestRound(boxes, x)?.color;
      return {
        ...(cell ? { text: cell.text.trim(), ...looksOf(line) } : emptyCell()),
        edges: edges?.[column] ?? 0,
        ...(looks?.[column]?.some(Boolean) && { looks: looks[column] }),
        ...(fill && { fill }),
      };
    });
  }

  #merge(merge: GridMerge): boolean {
    if (this.#merges.length >= MAX_MERGES) return false;
    this.#merges.push(merge);
    for (let row = merge.r1; row <= merge.r2; row++) {
      for (let column = merge.c1; column <= merge.c2; column++) this.#merged.add(`${row} ${column}`);
    }
    return true;
  }

  /** Gives a text the empty places above and below it that no line parts from it. */
  #mergeDown(row: number, column: number): void {
    const cell = this.#rows[row][column];
    if (cell.text === "" || this.#merged.has(`${row} ${column}`)) return;
    let [first, last] = [row, row];
    while (this.#isEmpty(first - 1, column) && this.#isOpen(first - 1, column)) first--;
    while (this.#isEmpty(last + 1, column) && this.#isOpen(last, column)) last++;
    if (first === last || !this.#merge({ r1: first, c1: column, r2: last, c2: column })) return;
    const valign = first === row ? "top" : last === row ? "bottom" : "center";
    const { text, bold, italic } = cell;
    Object.assign(cell, { text: "" });
    Object.assign(this.#rows[first][column], { text, bold, italic, valign });
  }

  #isEmpty(row: number, column: number): boolean {
    return this.#rows[row]?.[column]?.text === "" && !this.#merged.has(`${row} ${column}`);
  }

  /** Whether nothing parts a place from the one below it, while a line runs between the rows elsewhere. */
  #isOpen(row: number, column: number): boolean {
    const [above, below] = [this.#edges.bits.get(row), this.#edges.bits.get(row + 1)];
    if (!above || !below || above[column] & EDGE_BOTTOM || below[column] & EDGE_TOP) return false;
    return above.some((edges, other) => other !== column && edges & EDGE_BOTTOM);
  }

  #widths(): number[] {
    const longest: number[] = [];
    for (const row of this.#rows) {
      for (const [column, { text }] of row.entries()) longest[column] = Math.max(longest[column] ?? 0, text.length);
    }
    const { lefts } = this;
    return Array.from({ length: Math.max(lefts.length, longest.length, 1) }, (_, column) => {
      const isInner = column < lefts.length - 1;
      const width = isInner
        ? (lefts[column + 1] - lefts[column]) / POINTS_PER_CHARACTER
        : Math.max((longest[column] ?? 0) * 1.1 + 2, 8);
      return roundTo(clamp(width, ...WIDTH_LIMITS), 2);
    });
  }

  /** Rows of a table are as high as on the page. */
  #heights(): (number | null)[] {
    return this.lines.map(({ line, cells }, row) => {
      const next = this.lines[row + 1];
      const height = next ? next.line.top - line.top : 0;
      if (cells.length < 2 || !(height > 0) || height > ROW_HEIGHT.most) return null;
      return roundTo(Math.max(height, ROW_HEIGHT.least), 2);
    });
  }
}

export function emptyCell(): SpreadsheetCell {
  return { text: "", bold: false, italic: false, edges: 0 };
}

function looksOf({ bold, italic }: RecordedLine): Pick<SpreadsheetCell, "bold" | "italic"> {
  return { bold, italic };
}

/** The filled boxes of a page, asked for no longer than that takes a moment. */
export class Shading {
  #lookups = FILL_LOOKUPS;

  constructor(private readonly fills: readonly FillBox[]) {}

  at(x: number, y: number): FillBox | null {
    return smallestRound(this.across(y), x);
  }

  /** The boxes that reach over a height. */
  across(y: number): FillBox[] {
    if (this.#lookups < this.fills.length) return [];
    this.#lookups -= this.fills.length;
    return this.fills.filter(({ y1, y2 }) => y1 <= y && y <= y2);
  }
}

function smallestRound(boxes: readonly FillBox[], x: number): FillBox | null {
  const areaOf = ({ x1, y1, x2, y2 }: FillBox) => (x2 - x1) * (y2 - y1);
  let smallest: FillBox | null = null;
  for (const box of boxes) {
    if (box.x1 <= x && x <= box.x2 && (!smallest || areaOf(box) < areaOf(smallest))) smallest = box;
  }
  return smallest;
}
