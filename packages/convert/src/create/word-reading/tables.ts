/*
 * Reads a table into rows of placed cells with widths, edges, margins, fills and text.
 * `readWordTable` goes over the rows twice: first for spans and widths, from which the columns
 * follow, then for the contents, because the style parts, inner edges and clipped spans depend on
 * the final number of rows and columns. `TableLook` decides which parts of the style a cell
 * belongs to, and `CellReader` layers these with the table's and the cell's own settings. Cells
 * are read row by row, as their paragraphs draw list numbers in order. Edges within joined cells
 * are removed at the end, when neighbouring rows are known.
 */
import { clamp } from "@quorvel/core/geometry/numbers";
import type { XmlElement } from "@quorvel/core/guardedXml";
import { childrenNamed } from "../source-files/packageXml";
import { DOCX_TABLE, type NoteLeftOut } from "../source-files/sourceFileLimits";
import {
  type CellEdge,
  type CellParagraph,
  type CellSide,
  type RowHeight,
  type TableFloat,
  type WordCell,
  type WordTable,
  X_SPECS,
  Y_SPECS,
} from "./model";
import {
  contentNamed,
  MAX_TWIPS,
  merged,
  officeAttribute,
  officeChild,
  officeNumber,
  officeWidth,
  twipsOf,
} from "./officeValues";
import { isDeleted, PAGE_BREAK, paragraphRuns, USUAL_WORD_SIZE } from "./paragraphRuns";
import type { RunProps, WordStyles } from "./styles";
import {
  type CondFormat,
  type Edges,
  edgesOf,
  fillOf,
  joinedFormat,
  MAX_MARGIN,
  type Margins,
  marginsOf,
  type TableStyle,
  tableStyle,
} from "./tableStyles";

/** Left and right in a cell. */
const CELL_PAD = 5.4;
/**
 * In twentieths of a point, so 200 points.
 */
const MAX_GAP = 4000;
/** Of the room between the margins. */
const MAX_SHARE = 5;

interface ReadCell {
  readonly element: XmlElement;
  readonly tcPr: XmlElement | null;
  /**
   * As the cell tells it; `CellReader.row` cuts it where the table ends.
   */
  readonly span: number;
  readonly width: number | null;
}

/** Reads a table for a page with that much room between its margins. */
export function readWordTable(
  table: XmlElement,
  styles: WordStyles,
  available: number,
  leftOut: NoteLeftOut,
): WordTable {
  const tblPr = officeChild(table, "tblPr");
  const style = tableStyle(styles, officeAttribute(officeChild(tblPr, "tblStyle")));
  // The table's own margins and edges override those of its style.
  const margins = merged<Margins>(style.margins, marginsOf(officeChild(tblPr, "tblCellMar")));
  const edges = merged<Edges>(style.edges, edgesOf(officeChild(tblPr, "tblBorders"), styles.theme));

  // Deleted rows go first, so they use up none of the row limit and don't shift the banding or the
  // place of the last row.
  const elements = [...contentNamed(table, "tr")].filter((row) => !isDeleted(row));
  if (elements.length > DOCX_TABLE.rows) leftOut("row", elements.length - DOCX_TABLE.rows);
  const kept = elements.slice(0, DOCX_TABLE.rows);
  const rows = kept.map(readCells);
  const rowH = kept.map((row) => rowHeight(officeChild(officeChild(row, "trPr"), "trHeight")));
  const columns = childrenNamed(officeChild(table, "tblGrid") ?? table, "gridCol").slice(0, DOCX_TABLE.cols);
  const grid = columns.map((column) => twipsOf(column, "w", 1));
  const cols = columnWidths(grid, rows, preferredShare(officeChild(tblPr, "tblW")), available);
  const look = new TableLook(officeChild(tblPr, "tblLook"), style, rows.length, cols.length);
  const reader = new CellReader(styles, look, edges, margins);
  const read = rows.map((cells, row) => reader.row(cells, row));
  const indent = officeWidth(officeChild(tblPr, "tblInd"), MAX_MARGIN) ?? style.indent;
  const float = floatOf(officeChild(tblPr, "tblpPr"));
  // The indent is measured to the text of the first cell and the table starts a left margin before
  // it: an indent of 0 with the usual margin gives -5.4. Without any indent the table's edge
  // stands at 0.
  return {
    ...{ kind: "table", rows: withoutInnerEdges(read), cols, rowH },
    ind: indent === null ? 0 : indent - (margins.left ?? CELL_PAD),
    ...(float && { float }),
  };
}

function readCells(row: XmlElement): ReadCell[] {
  const cells: ReadCell[] = [];
  for (const element of contentNamed(row, "tc")) {
    if (cells.length === DOCX_TABLE.cols) break;
    const tcPr = officeChild(element, "tcPr");
    // A missing span is 1, fractions are cut, and zero or less is raised to 1, so the column
    // always moves on.
    const span = clamp(Math.trunc(officeNumber(officeChild(tcPr, "gridSpan")) ?? 1), 1, DOCX_TABLE.cols);
    // `||` and not `??`: a width of 0 is also taken as not told.
    cells.push({ element, tcPr, span, width: officeWidth(officeChild(tcPr, "tcW")) || null });
  }
  return cells;
}

function rowHeight(element: XmlElement | null): RowHeight | null {
  const height = twipsOf(element, "val", 1);
  return height === null ? null : { height, exact: officeAttribute(element, "hRule") === "exact" };
}

/** The width that a table asks for, as a part of the room that there is. */
function preferredShare(width: XmlElement | null): number | null {
  // Comes in two spellings: "50%", or 2500 with the type "pct", where 5000 is the full room. Both
  // give 0.5. Other types give 0 and so null, and the columns then decide the width.
  const text = officeAttribute(width, "w") ?? "";
  const percents = /^([\d.]+)%$/.exec(text);
  const share = percents
    ? Number(percents[1]) / 100
    : officeAttribute(width, "type") === "pct"
      ? Number(text) / 5000
      : 0;
  return share > 0 ? Math.min(share, MAX_SHARE) : null;
}

export function columnWidths(
  grid: readonly (number | null)[],
  rows: readonly (readonly Pick<ReadCell, "span" | "width">[])[],
  share: number | null,
  available: number,
): number[] {
  // The widest row can have more columns than the grid tells; the larger count holds, at least 1
  // and at most the limit.
  const spans = rows.map((cells) => cells.reduce((sum, { span }) => sum + span, 0));
  const count = Math.min(
    spans.reduce((most, span) => Math.max(most, span), Math.max(grid.length, 1)),
    DOCX_TABLE.cols,
  );
  const known = Array.from({ length: count }, (_, at) => grid[at] ?? null);
  for (const cells of rows) {
    let col = 0;
    for (const { span, width } of cells) {
      // Fills only gaps: the grid comes first, then the first row that tells a width. A cell over
      // several columns is passed over, as its width can't be split among them.
      if (span === 1 && col < count) known[col] ??= width;
      col += span;
    }
  }
  const told = known.filter((width) => width !== null);
  // Columns without a width get the average of the others, or equal parts of the room if none is
  // told.
  const usual = told.length > 0 ? told.reduce((sum, width) => sum + width, 0) / told.length : available / count;
  const widths = known.map((width) => width ?? usual);
  const sum = widths.reduce((all, width) => all + width, 0);
  // Without a share the table is shrunk to fit but never widened. Columns of 100, unknown and 200
  // with 240 available: the unknown one becomes 150, the sum is 450, and scaling gives about 53.3,
  // 80 and 106.7.
  const wanted = share === null ? Math.min(sum, available) : share * available;
  return wanted === sum ? widths : widths.map((width) => (width * wanted) / sum);
}

const LOOK_FLAGS = {
  firstRow: 0x20,
  lastRow: 0x40,
  firstColumn: 0x80,
  lastColumn: 0x100,
  noHBand: 0x200,
  noVBand: 0x400,
} as const;
/**
 * First row, first column and no vertical bands: 0x20 + 0x80 + 0x400.
 */
const USUAL_LOOK = 0x04a0;

/** Which parts of its style a table shows. */
class TableLook {
  readonly #flags: Readonly<Record<keyof typeof LOOK_FLAGS, boolean>>;

  constructor(
    element: XmlElement | null,
    readonly style: TableStyle,
    readonly rows: number,
    readonly cols: number,
  ) {
    const digits = officeAttribute(element) ?? "";
    const bits = /^[\da-f]{1,8}$/i.test(digits) ? Number.parseInt(digits, 16) : USUAL_LOOK;
    this.#flags = Object.fromEntries(
      Object.entries(LOOK_FLAGS).map(([name, bit]) => {
        // A flag written as an attribute of its own overrides its bit in the hexadecimal value.
        const own = officeAttribute(element, name);
        return [name, own === null ? (bits & bit) !== 0 : own === "1" || own === "true"];
      }),
    ) as Record<keyof typeof LOOK_FLAGS, boolean>;
  }

  format(row: number, col: number, span: number): CondFormat {
    const { formats } = this.style;
    return joinedFormat(...this.#condTypes(row, col, span).map((type) => formats.get(type)));
  }

  /** The parts of the style that a cell is in; later ones override earlier ones. */
  #condTypes(row: number, col: number, span: number): string[] {
    const { firstRow, lastRow, firstColumn, lastColumn, noHBand, noVBand } = this.#flags;
    const { formats } = this.style;
    const [isTop, isBottom] = [firstRow && row === 0, lastRow && row === this.rows - 1];
    // A cell that spans to the last column counts as part of it.
    const [isLeft, isRight] = [firstColumn && col === 0, lastColumn && col + span >= this.cols];
    const types = ["wholeTable"];
    // Bands alternate from 1, after a first row or column that has a format of its own. With such
    // a row, row 1 is band 1 and row 2 is band 2; without it, row 0 is band 1.
    const band = (place: number, isFirstOwn: boolean) => ((place - (isFirstOwn ? 1 : 0)) % 2 === 0 ? 1 : 2);
    // The flag isn't enough: if the style has nothing for the first row, that row is banded like
    // the others.
    const hasOwn = (is: boolean, type: string) => is && formats.has(type);
    if (!noVBand && !hasOwn(isLeft, "firstCol") && !hasOwn(isRight, "lastCol")) {
      types.push(`band${band(col, hasOwn(firstColumn, "firstCol"))}Vert`);
    }
    if (!noHBand && !hasOwn(isTop, "firstRow") && !hasOwn(isBottom, "lastRow")) {
      types.push(`band${band(row, hasOwn(firstRow, "firstRow"))}Horz`);
    }
    if (isLeft) types.push("firstCol");
    if (isRight) types.push("lastCol");
    if (isTop) types.push("firstRow");
    if (isBottom) types.push("lastRow");
    // Corners come last because they are the most specific, after rows, which override columns.
    if (isTop && isLeft) types.push("nwCell");
    if (isTop && isRight) types.push("neCell");
    if (isBottom && isLeft) types.push("swCell");
    if (isBottom && isRight) types.push("seCell");
    return types;
  }
}

class CellReader {
  constructor(
    private readonly styles: WordStyles,
    private readonly look: TableLook,
    private readonly edges: Edges,
    private readonly margins: Margins,
  ) {}

  row(cells: readonly ReadCell[], row: number): WordCell[] {
    const read: WordCell[] = [];
    let col = 0;
    for (const cell of cells) {
      // Cells beyond the last column are dropped, and the span of the last one kept is cut, so
      // `col + span` stays within the table.
      if (col >= this.look.cols) break;
      const span = Math.min(cell.span, this.look.cols - col);
      read.push(this.#cell(cell, row, col, span));
      col += span;
    }
    return read;
  }

  #cell({ element, tcPr }: ReadCell, row: number, col: number, span: number): WordCell {
    const format = this.look.format(row, col, span);
    // Looked up with the cut span, on which belonging to the last column depends.
    const margins = merged<Margins>(
      { left: CELL_PAD, right: CELL_PAD },
      this.margins,
      marginsOf(officeChild(tcPr, "tcMar")),
    );
    const merge = officeChild(tcPr, "vMerge");
    const align = officeAttribute(officeChild(tcPr, "vAlign"));
    // Without the element this is null. An element without a value continues the cell above, which
    // is why anything but "restart" is "cont".
    const vm = merge && (officeAttribute(merge) === "restart" ? "restart" : "cont");
    // Order matters in this object: the null `top` of a continued cell has to follow the edges to
    // replace theirs.
    return {
      ...{ col, span, vm },
      ...this.#cellEdges(edgesOf(officeChild(tcPr, "tcBorders"), this.styles.theme), format.edges, row, col, span),
      ...(vm === "cont" && { top: null }),
      paras: Array.from(cellParagraphs(element), (paragraph) => this.#paragraph(paragraph, format)),
      padL: margins.left!,
      padR: margins.right!,
      padT: margins.top ?? 0,
      padB: margins.bottom ?? 0,
      fill: fillOf(officeChild(tcPr, "shd"), this.styles.theme) ?? format.fill ?? null,
      valign: align === "center" || align === "bottom" ? align : "top",
    };
  }

  #cellEdges(own: Edges, given: Edges, row: number, col: number, span: number): Record<CellSide, CellEdge | null> {
    const { rows, cols } = this.look;
    const { edges } = this;
    // The cell's own edge, then the style's, then the table's. Null is a found answer and ends the
    // search, so a cell with "none" has no edge even if the table draws one.
    const first = (side: CellSide, last: CellEdge | null | undefined) =>
      [own[side], given[side], last].find((edge) => edge !== undefined) ?? null;
    // At the rim of the table its outer edges apply, elsewhere the inner ones: the bottom of the
    // last row takes `bottom`, that of other rows `insideH`.
    return {
      top: first("top", row === 0 ? edges.top : edges.insideH),
      left: first("left", col === 0 ? edges.left : edges.insideV),
      bottom: first("bottom", row === rows - 1 ? edges.bottom : edges.insideH),
      right: first("right", col + span >= cols ? edges.right : edges.insideV),
    };
  }

  #paragraph(paragraph: XmlElement, format: CondFormat): CellParagraph {
    const { styles } = this;
    const pPr = officeChild(paragraph, "pPr");
    // The table's paragraph properties go in as `extra`, which ranks them below the paragraph's
    // styles.
    const fmt = styles.resolveFmt(pPr, format.paragraphs);
    const style = styles.paragraphProps(officeAttribute(officeChild(pPr, "pStyle")));
    const { def } = styles;
    // The merge ranks the table's format over the paragraph style, but bold, italic, size and
    // color are then set the other way round. If the paragraph style says 10 points and the first
    // row says 12, the text has 10; with no size in the paragraph style it has 12.
    const base: RunProps = {
      ...merged<RunProps>(def, style, format.props),
      bold: style.bold ?? format.props.bold ?? def.bold,
      italic: style.italic ?? format.props.italic ?? def.italic,
      size: style.size ?? format.props.size ?? fmt.size ?? USUAL_WORD_SIZE,
      color: style.color ?? format.props.color ?? def.color,
      font: fmt.font,
    };
    // A table breaks between its rows alone.
    const runs = paragraphRuns(paragraph, base, styles).map((run) => ({
      ...run,
      text: run.text.replaceAll(PAGE_BREAK, ""),
    }));
    return { fmt, runs };
  }
}

/** A table in a cell gives its text alone. */
function* cellParagraphs(cell: XmlElement): Generator<XmlElement> {
  // Goes down into nested tables and yields their paragraphs in reading order, row by row and cell
  // by cell, so their text joins that of the outer cell.
  for (const element of contentNamed(cell, "p", "tbl")) {
    if (isDeleted(element)) continue;
    if (!element.name.endsWith("tbl")) yield element;
    else
      for (const row of contentNamed(element, "tr"))
        for (const inner of contentNamed(row, "tc")) yield* cellParagraphs(inner);
  }
}

/** Cells that are joined downwards have no edge between them. */
function withoutInnerEdges(rows: readonly (readonly WordCell[])[]): WordCell[][] {
  return rows.map((cells, row) => {
    // The starting columns of cells in the next row that continue one above. The last row has no
    // next one, so the set is empty and its bottom edges stay.
    const goingOn = new Set(rows[row + 1]?.filter(({ vm }) => vm === "cont").map(({ col }) => col));
    return cells.map((cell) => (goingOn.has(cell.col) ? { ...cell, bottom: null } : cell));
  });
}

const ANCHORS = ["page", "margin", "text"] as const;

function floatOf(element: XmlElement | null): TableFloat | null {
  if (!element) return null;
  // Limited in twentieths of a point first, then turned into points: 1440 gives 72. A missing
  // value is 0.
  const place = (name: string, least = -MAX_TWIPS, most = MAX_TWIPS) =>
    clamp(officeNumber(element, name) ?? 0, least, most) / 20;
  const gap = (name: string) => place(name, 0, MAX_GAP);
  // Undefined for a missing or unlisted name, which leaves out `xSpec` and `ySpec` and brings in
  // the usual anchors below.
  const oneOf = <Value extends string>(values: readonly Value[], name: string) =>
    values.find((value) => value === officeAttribute(element, name));
  const [xSpec, ySpec] = [oneOf(X_SPECS, "tblpXSpec"), oneOf(Y_SPECS, "tblpYSpec")];
  // With no anchor told, the place is measured from the text across and from the margin down.
  return {
    x: place("tblpX"),
    xRel: oneOf(ANCHORS, "horzAnchor") ?? "text",
    ...(xSpec && { xSpec }),
    y: place("tblpY"),
    yRel: oneOf(ANCHORS, "vertAnchor") ?? "margin",
    ...(ySpec && { ySpec }),
    gap: { l: gap("leftFromText"), r: gap("rightFromText"), t: gap("topFromText"), b: gap("bottomFromText") },
  };
}
