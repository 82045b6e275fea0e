/*
 * Writes tables as Word markup, kept in parts so that rows from several pages can share one start
 * and end. Both kinds of tables take the same path: the rules of the page give the edges of each
 * row, the column positions and texts give the widths, and then each cell gets its paragraph and
 * borders before its row is closed. Loose tables also look for cells that go on downwards. Lengths
 * stay in points until they are written, when they become twips.
 */
import { clamp } from "@quorvel/core/geometry/numbers";
import { RULE_LIMIT, type RuleLine } from "../../reading/pageRecord";
import { medianGap } from "../../reading/paragraphsAndTables/paragraphs";
import {
  isCovered,
  type LooseCell,
  type LooseRow,
  type LooseTableModel,
  type TableModel,
} from "../../reading/paragraphsAndTables/tables";
import type { EdgeLook } from "../../reading/segments";
import {
  ABOVE_FIRST_ROW,
  BELOW_LAST_ROW,
  EDGE_BOTTOM,
  EDGE_LEFT,
  EDGE_RIGHT,
  EDGE_TOP,
  type RuledRow,
  ruleEdges,
  type TableEdges,
} from "../../reading/tableBorders";
import { lengthTwips, paragraph, textRuns, twips, WORD_LINE_BREAK } from "./markup";

/** A table in parts, since one on the next page may go on with it. */
export interface TableParts {
  /**
   * Where the columns begin, in points. A ruled table has its right border as one more entry.
   */
  readonly lefts: readonly number[];
  /** The texts of the first row. */
  readonly headerKey: string;
  /**
   * Complete row elements from top to bottom, which can be put behind those of another table.
   */
  readonly rows: readonly string[];
  /** What stands before and after the rows. */
  readonly pre: string;
  readonly post: string;
}

/** Where a table stands, in points. */
export interface TablePlace {
  /** From line to line. */
  readonly pitch: number;
  /**
   * The table's indent counts from here.
   */
  readonly pageLeft: number;
}

export const TABLE_END = "</w:tbl>";
/**
 * In twips, so 4 points, on the left and on the right of each cell.
 */
export const CELL_MARGIN = 80;
const EMPTY_PARAGRAPH =
  '<w:p><w:pPr><w:spacing w:before="0" w:after="0" w:line="240" w:lineRule="auto"/></w:pPr></w:p>';
/** A row up to so many times as high as its text keeps that height. */
const EXACT_ROW_SHARE = 1.3;
/** Eighths of a point. */
const PLAIN_BORDER = 4;
/**
 * A quarter of a point and 12 points, the range that the format takes.
 */
const BORDER_LIMITS = [2, 96] as const;

/** In the order that the format asks for, which is that of a cell's looks. */
export const SIDES = [
  ["top", EDGE_TOP],
  ["left", EDGE_LEFT],
  ["bottom", EDGE_BOTTOM],
  ["right", EDGE_RIGHT],
] as const;

type Side = (typeof SIDES)[number][0];
/**
 * A side that is missing has no line; one with null has a line of unknown look, which is drawn
 * plain.
 */
type Borders = Partial<Record<Side, EdgeLook | null>>;

/** A table with a cell in every place. */
export function tableParts(model: TableModel, rules: readonly RuleLine[] | undefined, place: TablePlace): TableParts {
  // There has to be at least one row: the header and the widths read the first and the last.
  const { lefts, rows } = model;
  const edges = ruleEdges(rules, rows, lefts);
  const widths = columnWidths(lefts, rows, rules);
  return {
    lefts,
    headerKey: rows[0].cells.map(({ text }) => text.trim()).join("|"),
    pre: tableStart(lefts, widths, place),
    post: TABLE_END,
    rows: rows.map(({ line, cells }, row) => {
      // From the row above to this one: lines at 100 and 114 make 14 points. The first row has
      // none above it and takes the usual pitch.
      const height = row === 0 ? place.pitch : Math.max(1, line.top - rows[row - 1].line.top);
      // Text of size 10 keeps a height of 12 but may stretch one of 14, as 13 is the limit. A row
      // with any ruled edge keeps its height in either case.
      const isExact = edges.bits.get(row)?.some(Boolean) || height < EXACT_ROW_SHARE * line.size;
      const written = cells.map(({ x, text, items }, column) => {
        // The line's own pieces are replaced by those of the cell, because `textRuns` counts
        // through them to find where bold and italic begin.
        const content = paragraph(textRuns(text.trim(), { ...line, items }), {
          line: height,
          indent: x - lefts[column],
        });
        return cellXml(content, { width: widths[column], borders: bordersOf(edges, row, column) });
      });
      return rowXml(written, height, isExact);
    }),
  };
}

/** A table whose cells may be missing, cover several columns or rows, or have several lines. */
export function looseTableParts(
  model: LooseTableModel,
  rules: readonly RuleLine[] | undefined,
  place: TablePlace,
): TableParts {
  const { lefts, rows } = model;
  // Drops the missing cells but keeps every row, so that the numbers of the rows still fit those
  // in `edges`.
  const ruled = rows.map(({ line, cells }) => ({
    line,
    cells: cells.flatMap((cell) => (cell ? ruledCell(cell) : [])),
  }));
  const edges = ruleEdges(rules, ruled, lefts);
  // The last row may have several lines, so the table ends at the last of these.
  const widths = columnWidths(lefts, ruled, rules, rows.at(-1)!.lines.at(-1)!.top);
  const merges = verticalMerges(rows, edges);
  const writeRow = (row: LooseRow, index: number) => {
    const above = rows[index - 1]?.lines.at(-1);
    // Measured from the last line of the row above, which may have several.
    const first = above ? Math.max(1, row.line.top - above.top) : place.pitch;
    // From line to line within the row; with a single line there is nothing to measure.
    const further = medianGap(row.lines.slice(1).map(({ top }, line) => top - row.lines[line].top)) ?? first;
    const isExact = edges.bits.get(index)?.some(Boolean) || first < EXACT_ROW_SHARE * row.line.size;
    const written: string[] = [];
    // Moves on by the span of each cell, so columns under a wide one get no cell of their own,
    // while a missing cell still gets an empty one.
    for (let column = 0; column < lefts.length; ) {
      const cell = row.cells[column];
      const span = cell?.span ?? 1;
      const merge = merges[index][column];
      const content =
        merge === "goes on"
          ? paragraph("", { line: first })
          : cell
            ? looseCellText(cell, lefts[column], first, further)
            : EMPTY_PARAGRAPH;
      // With columns of 50, 30 and 40 points, a cell over the first two is 80 wide.
      const width = widths.slice(column, column + span).reduce((sum, one) => sum + one, 0);
      written.push(cellXml(content, { width, span, merge, borders: bordersOf(edges, index, column, span) }));
      column += span;
    }
    // Three lines with 14 points to the first and 12 to each further one make 14 + 2 * 12 = 38.
    return rowXml(written, first + (row.lines.length - 1) * further, isExact);
  };
  return {
    lefts,
    headerKey: rows[0].cells.map((cell) => cell?.texts.join(" ").trim() ?? "").join("|"),
    pre: tableStart(lefts, widths, place),
    post: TABLE_END,
    rows: rows.map(writeRow),
  };
}

function ruledCell({ x, w, texts }: LooseCell): RuledRow["cells"] {
  return [{ x, w, text: texts.join(" ") }];
}

/**
 * All lines of the cell share one paragraph and thus one line height. With 14 points to the first
 * line and 12 between the others, the lines are 12 high and the missing 2 go above the paragraph.
 * `texts` and `lines` have to run in parallel.
 */
function looseCellText({ x, texts, lines }: LooseCell, left: number, first: number, further: number): string {
  const runs = texts.map((text, index) => textRuns(text.trim(), lines[index])).join(WORD_LINE_BREAK);
  const isLong = texts.length > 1;
  return paragraph(runs, {
    before: isLong ? Math.max(0, first - further) : 0,
    line: isLong ? further : first,
    indent: x - left,
  });
}

type Merge = "begins" | "goes on" | undefined;

/** Cells that nothing parts from the empty ones under them. */
function verticalMerges(rows: readonly LooseRow[], { bits }: TableEdges): Merge[][] {
  const merges: Merge[][] = rows.map(({ cells }) => cells.map(() => undefined));
  // Whether the place below belongs to the one in this row. Both rows need known edges, and no
  // line may part the two places.
  const goesOn = (row: number, column: number) => {
    const [above, below] = [bits.get(row), bits.get(row + 1)];
    if (!above || !below || isCovered(rows[row + 1], column)) return false;
    const isParted = above[column] & EDGE_BOTTOM || below[column] & EDGE_TOP;
    // A missing line only means something where other columns have one: with lines under B and C
    // but not under A, A goes on. With none at all, the rows are merely set without lines.
    return !isParted && above.some((edges, other) => other !== column && edges & EDGE_BOTTOM);
  };
  for (const [row, { cells }] of rows.entries()) {
    for (const [column, cell] of cells.entries()) {
      if (cell?.span !== 1) continue;
      // Follows the column down until something parts it. A cell above two missing ones gets
      // "begins", and they get "goes on".
      for (let last = row; last + 1 < rows.length && goesOn(last, column); last++) {
        merges[row][column] = "begins";
        merges[last + 1][column] = "goes on";
      }
    }
  }
  return merges;
}

/** The last column is as wide as its texts, and as the lines of the table. */
function columnWidths(
  lefts: readonly number[],
  rows: readonly RuledRow[],
  rules: readonly RuleLine[] = [],
  bottom = rows.at(-1)!.line.top,
): number[] {
  // Every other column ends where the next begins; this one has to be measured.
  const last = lefts.at(-1)!;
  const [{ line: first }, { line: final }] = [rows[0], rows.at(-1)!];
  let width = 8;
  // Takes the text that reaches furthest right, with 8 points to spare: one ending at 340 in a
  // column from 300 asks for 48.
  for (const { cells } of rows) {
    const cell = cells.at(-1);
    if (cell) width = Math.max(width, cell.x + cell.w - last + 8);
  }
  for (const { x1, y1, x2, y2 } of rules.slice(0, RULE_LIMIT)) {
    // Lines elsewhere on the page must not widen the table, so only those between its first and
    // last row count, with some text sizes of room above and below.
    const isNear =
      Math.min(y1, y2) >= first.top - ABOVE_FIRST_ROW * first.size &&
      Math.max(y1, y2) <= bottom + BELOW_LAST_ROW * final.size;
    // Only level lines that end right of the column's start count. One reaching to 360 in a column
    // from 300 asks for 64.
    if (isNear && Math.abs(y2 - y1) <= 1 && Math.max(x1, x2) > last)
      width = Math.max(width, Math.max(x1, x2) - last + 4);
  }
  return lefts.map((left, column) => (column < lefts.length - 1 ? lefts[column + 1] - left : width));
}

/**
 * Opens the table without closing it; rows and `TABLE_END` have to follow. The fixed layout holds
 * Word to these widths whatever the cells contain, and a table that begins left of `pageLeft` gets
 * no negative indent.
 */
export function tableStart(lefts: readonly number[], widths: readonly number[], { pageLeft }: TablePlace): string {
  const total = widths.reduce((sum, width) => sum + width, 0);
  const margin = (side: string, width: number) => `<w:${side} w:w="${width}" w:type="dxa"/>`;
  // Nothing is added above and below, so that the heights of the rows stay as measured.
  const margins = [margin("top", 0), margin("left", CELL_MARGIN), margin("bottom", 0), margin("right", CELL_MARGIN)];
  return [
    `<w:tbl><w:tblPr><w:tblW w:w="${lengthTwips(total)}" w:type="dxa"/>`,
    `<w:tblInd w:w="${Math.max(0, twips(lefts[0] - pageLeft))}" w:type="dxa"/><w:tblLayout w:type="fixed"/>`,
    `<w:tblCellMar>${margins.join("")}</w:tblCellMar></w:tblPr>`,
    `<w:tblGrid>${widths.map((width) => `<w:gridCol w:w="${lengthTwips(width)}"/>`).join("")}</w:tblGrid>`,
  ].join("");
}

/**
 * With "exact" Word cuts off what is higher than the row, with "atLeast" the row grows. In both
 * cases it moves to the next page as a whole.
 */
export function rowXml(cells: readonly string[], height: number, isExact: boolean): string {
  const rule = isExact ? "exact" : "atLeast";
  const looks = `<w:cantSplit/><w:trHeight w:val="${lengthTwips(height)}" w:hRule="${rule}"/>`;
  return `<w:tr><w:trPr>${looks}</w:trPr>${cells.join("")}</w:tr>`;
}

/** A row that is shown again on each page that the table reaches. */
export function asHeaderRow(row: string): string {
  // Replaces the first match alone, which is the row's own, as `rowXml` writes its looks before
  // the cells.
  return row.replace("</w:trPr>", "<w:tblHeader/></w:trPr>");
}

interface CellLook {
  /**
   * In points, over all columns that the cell spans.
   */
  readonly width: number;
  readonly span?: number;
  readonly merge?: Merge;
  readonly borders: Borders;
  /** Where its text stands; at the top unless it says otherwise. */
  readonly place?: "top" | "center" | "bottom";
}

/**
 * The looks stand in the order that the format asks for. `content` needs at least one paragraph,
 * even in a cell that goes on from above.
 */
export function cellXml(content: string, { width, span = 1, merge, borders, place = "top" }: CellLook): string {
  // Asks for the key and not for its value, since null still means a line.
  const sides = SIDES.flatMap(([side]) => (side in borders ? borderXml(side, borders[side]) : []));
  const looks = [
    `<w:tcW w:w="${lengthTwips(width)}" w:type="dxa"/>`,
    span > 1 && `<w:gridSpan w:val="${span}"/>`,
    merge && (merge === "begins" ? '<w:vMerge w:val="restart"/>' : "<w:vMerge/>"),
    sides.length > 0 && `<w:tcBorders>${sides.join("")}</w:tcBorders>`,
    place !== "top" && `<w:vAlign w:val="${place}"/>`,
  ];
  return `<w:tc><w:tcPr>${looks.filter(Boolean).join("")}</w:tcPr>${content}</w:tc>`;
}

function borderXml(side: Side, look: EdgeLook | null | undefined): string {
  // In eighths of a point: 0.5 becomes 4, 0.1 is raised to 2, and 20 is held at 96. An unknown
  // width gets the plain border.
  const width = look && Number.isFinite(look.w) ? clamp(Math.round(look.w * 8), ...BORDER_LIMITS) : PLAIN_BORDER;
  const color = look && look.color !== "000000" ? look.color.toUpperCase() : "auto";
  return `<w:${side} w:val="single" w:sz="${width}" w:space="0" w:color="${color}"/>`;
}

/** The sides that have a line, each with the first look that is known of it. */
function bordersOf({ bits, looks }: TableEdges, row: number, column: number, span = 1): Borders {
  const borders: Borders = {};
  const columns = Array.from({ length: span }, (_, index) => column + index);
  for (const [index, [side, edge]] of SIDES.entries()) {
    // A cell over columns 1 to 3 has its left side in 1 and its right side in 3, but a line in any
    // of the three is enough for its top or bottom.
    const asked = side === "left" ? columns.slice(0, 1) : side === "right" ? columns.slice(-1) : columns;
    const ruled = asked.filter((one) => (bits.get(row)?.[one] ?? 0) & edge);
    if (ruled.length === 0) continue;
    // Null keeps the side with its line even where no look is known.
    borders[side] = ruled.map((one) => looks.get(row)?.[one][index]).find(Boolean) ?? null;
  }
  return borders;
}
