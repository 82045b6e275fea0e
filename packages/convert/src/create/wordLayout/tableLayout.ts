/*
 * Breaks the cells of a table into lines, gives its rows their heights and draws them into the
 * flow. Measuring happens once, in the constructor, which also cuts rows higher than a page into
 * parts, so a laid row needn't match a row of the document's table. Placing and drawing read the
 * flow's current page and `y`, so their results depend on when they are called. `y` counts up from
 * the bottom of the page, and drawing moves it down row by row.
 */
import { clamp } from "@quorvel/core/geometry/numbers";
import type { CreatedPage } from "../faces/createdPage";
import type { FaceSet } from "../faces/faceSet";
import type { CellEdge, TableFloat, WordCell, WordTable } from "../word-reading/model";
import type { PageFlow, Zone } from "./flow";
import {
  breakLines,
  brokenWord,
  drawLine,
  type LineMetrics,
  lineMetrics,
  offsetInLine,
  splitWords,
  type Word,
} from "./wordLines";

/** A line of a cell, with the distance of its paragraph from the one before. */
interface CellLine extends LineMetrics {
  readonly words: readonly Word[];
  /** Where it begins within the room of its cell. */
  readonly offset: number;
  /**
   * Only the first line of a paragraph has this and only the last has `after`, so a row cut
   * between lines neither repeats nor loses a gap.
   */
  readonly before: number;
  readonly after: number;
}

interface LaidCell {
  readonly cell: WordCell;
  readonly lines: readonly CellLine[];
}

interface LaidRow {
  readonly cells: readonly LaidCell[];
  readonly height: number;
  /** Of the edges above and below. */
  readonly edgeAbove: number;
  readonly edgeBelow: number;
}

const LEAST_TEXT_WIDTH = 10;
const MAX_EDGE_SHIFT = 20;
const DASH_PATTERNS = { dashed: [8, 2.5], dotted: [0.5, 1], dotDash: [8, 2.5, 2.5, 2.5] } as const;

const heightOf = (lines: readonly CellLine[]) =>
  lines.reduce((sum, { before, height, after }) => sum + before + height + after, 0);
const widest = (edges: readonly (CellEdge | null)[]) => edges.reduce((most, edge) => Math.max(most, edge?.w ?? 0), 0);

/** A table whose rows have their heights, for a flow of pages. */
export class TableLayout {
  /** Where each column begins, and the last one ends. */
  readonly #offsets: readonly number[];
  readonly #rows: readonly LaidRow[];
  readonly height: number;

  constructor(
    private readonly table: WordTable,
    private readonly flow: PageFlow,
    faces: FaceSet,
  ) {
    let end = 0;
    // Widths of 100 and 50 give 0, 100 and 150. A cell's `col + span` must not pass the last of
    // these.
    this.#offsets = [0, ...table.cols.map((width) => (end += width))];
    const mostRoom = flow.height - 2 * flow.margin;
    this.#rows = table.rows.flatMap((cells, row) => {
      // A cell that continues the one above has no lines but stays in the row for its fill and
      // edges.
      const laid = cells.map((cell) => ({ cell, lines: cell.vm === "cont" ? [] : this.#linesOf(cell, faces) }));
      return rowParts(this.#row(laid, row), mostRoom);
    });
    this.height = this.#rows.reduce((sum, { height }) => sum + height, 0);
  }

  get width(): number {
    return this.#offsets.at(-1)!;
  }

  #linesOf({ col, span, padL, padR, paras }: WordCell, faces: FaceSet): CellLine[] {
    const cellWidth = this.#offsets[col + span]! - this.#offsets[col]! - padL - padR;
    // Padding can use up a narrow column: 12 wide with 5 on both sides leaves 2, which becomes 10.
    const width = Math.max(LEAST_TEXT_WIDTH, cellWidth);
    return paras.flatMap(({ runs, fmt }) => {
      // A word may stand on the padding, but not on the cell beside.
      const pieces = splitWords(runs, faces).flatMap((word) => brokenWord(word, width + padR));
      const lines = breakLines(pieces, width);
      return lines.map((words, at) => ({
        ...{ words, ...lineMetrics(words, fmt), offset: offsetInLine(words, width, fmt.align) },
        before: at === 0 ? fmt.before : 0,
        after: at === lines.length - 1 ? fmt.after : 0,
      }));
    });
  }

  #row(cells: readonly LaidCell[], row: number): LaidRow {
    const { rows, rowH } = this.table;
    const below = rows[row + 1] ?? [];
    // An edge between two rows counts in the upper one alone, at the wider of both widths. With
    // 0.5 below this row and 1.5 above the next, this row takes 1.5 and the next 0.
    const edgeAbove = row === 0 ? widest(cells.map(({ cell }) => cell.top)) : 0;
    const edgeBelow = widest([...cells.map(({ cell }) => cell.bottom), ...below.map(({ top }) => top)]);
    const tallest = cells.reduce(
      (most, { cell, lines }) => Math.max(most, cell.vm === "cont" ? 0 : cell.padT + cell.padB + heightOf(lines)),
      0,
    );
    const given = rowH[row];
    // An exact height holds even if the text is higher. Any other is a minimum: with 20 given,
    // text of 30 and edges of 0.5 above and below make 31.
    const height = given?.exact ? given.height : Math.max(given?.height ?? 0, tallest + edgeAbove + edgeBelow, 1);
    return { cells, height, edgeAbove, edgeBelow };
  }

  /** Draws the table where the text has come to, or where it asks to stand. */
  draw(): void {
    const { flow, table } = this;
    const edgeShift = widest(
      table.rows.flatMap((cells) => cells.filter(({ col }) => col === 0).map(({ left }) => left)),
    );
    const place = table.float && this.place(table.float);
    // The left edge is drawn inside the table, so half its width is taken off to centre it on the
    // indent: for an edge of 2 at 100, the table starts at 99.
    const left = place?.x ?? flow.margin + table.ind - Math.min(MAX_EDGE_SHIFT, edgeShift / 2);
    const [textPage, textY] = [flow.page, flow.y];
    if (place) flow.y = place.top;
    // Each entry holds the page of its row, so an edge lands on the right page even after the flow
    // has moved on.
    const edges: (() => void)[] = [];
    for (const [at, row] of this.#rows.entries()) {
      const before = flow.page;
      flow.makeRoom(row.height);
      this.#drawRow(row, left);
      edges.push(...this.#rowEdges(at, left, flow.page, at === 0 || flow.page !== before));
      // Moves only now, because the fill, text and edges take `y` as the top of the row.
      flow.y -= row.height;
    }
    for (const draw of edges) draw();
    // A floating table hands the text its place back. After a change of page, the text goes on
    // below the table instead.
    if (place && flow.page === textPage) flow.y = textY;
  }

  #drawRow({ cells, height, edgeAbove, edgeBelow }: LaidRow, left: number): void {
    const { page, y } = this.flow;
    const padding = cells.reduce((most, { cell }) => Math.max(most, cell.padT), 0);
    for (const { cell, lines } of cells) {
      const { col, span, fill, valign, padL, padB } = cell;
      const [x1, x2] = [left + this.#offsets[col]!, left + this.#offsets[col + span]!];
      if (fill) page.fill({ x1, y1: y - height, x2, y2: y }, fill);
      // Text too high for an exact row leaves 0, so it begins at the top and runs past the bottom.
      // With 20 free, a centred cell starts 10 lower.
      const free = Math.max(0, height - edgeAbove - padding - heightOf(lines) - padB - edgeBelow);
      let lineTop = y - edgeAbove - padding - free * { top: 0, center: 0.5, bottom: 1 }[valign];
      for (const line of lines) {
        lineTop -= line.before + line.height;
        drawLine(page, line.words, x1 + padL + line.offset, lineTop + line.drop);
        lineTop -= line.after;
      }
    }
  }

  /** The edges of a row. They come after all fills, which would cover them. */
  #rowEdges(at: number, left: number, page: CreatedPage, isFirst: boolean): (() => void)[] {
    const row = this.#rows[at]!;
    const [top, bottom] = [this.flow.y, this.flow.y - row.height];
    const draws: (() => void)[] = [];
    const add = (edge: CellEdge | null, x1: number, y1: number, x2: number, y2: number) => {
      if (edge) draws.push(() => drawEdge(page, edge, x1, y1, x2, y2));
    };
    const [above, beside, below] = [at - 1, at, at + 1].map((place) => cellsByColumn(this.#rows[place])) as [
      Map<number, WordCell>,
      Map<number, WordCell>,
      Map<number, WordCell>,
    ];
    for (const { cell } of row.cells) {
      const end = cell.col + cell.span;
      const [x1, x2] = [left + this.#offsets[cell.col]!, left + this.#offsets[end]!];
      // Cells side by side share one edge.
      if (cell.left && cell.col === 0) add(cell.left, x1 + cell.left.w / 2, bottom, x1 + cell.left.w / 2, top);
      const right = stronger(cell.right, beside.get(end)?.left ?? null);
      if (right) add(right, x2 - right.w / 2, bottom, x2 - right.w / 2, top);
      for (let col = cell.col; col < end; col++) {
        const [from, to] = [left + this.#offsets[col]!, left + this.#offsets[col + 1]!];
        // The row above has drawn this edge as its lower one, unless it is on another page or has
        // no cell here. On a new page, its bottom edge stands in for a missing top.
        const upper = isFirst || !above.has(col) ? (cell.top ?? above.get(col)?.bottom ?? null) : null;
        if (upper) add(upper, from, top - upper.w / 2, to, top - upper.w / 2);
        const lower = stronger(cell.bottom, below.get(col)?.top ?? null);
        if (lower) add(lower, from, bottom + lower.w / 2, to, bottom + lower.w / 2);
      }
    }
    return draws;
  }

  /** Where a table stands that text flows around. */
  place({ x, xRel, xSpec, y, yRel, ySpec, gap }: TableFloat): { readonly x: number; readonly top: number } {
    const { flow, width, height } = this;
    const [start, room] = xRel === "page" ? [0, flow.width] : [flow.margin, flow.room];
    const left = {
      center: start + (room - width) / 2,
      right: start + room - width - gap.r,
      left: start + gap.l,
      none: start + x,
    }[sideOf(xSpec)];
    const anchor = { page: flow.height, margin: flow.top, text: flow.y }[yRel];
    const free = (yRel === "page" ? flow.height : flow.height - 2 * flow.margin) - height;
    const isAligned = yRel !== "text" && (ySpec === "center" || ySpec === "bottom");
    // Centre takes half of the free height and bottom all of it: on a page of 792, a table of 200
    // has its top at 496 or 200. One higher than the space starts at the anchor. Any other `ySpec`
    // sets `y` aside.
    const top = isAligned ? anchor - Math.max(0, free) / (ySpec === "center" ? 2 : 1) : anchor - (ySpec ? 0 : y);
    // At least 1 of the width stays on the page, and the top never rises above it.
    return { x: clamp(left, 1 - width, flow.width - 1), top: Math.min(top, flow.height) };
  }

  /** What text keeps clear of on the page that the flow has come to. */
  zone(float: TableFloat): Zone {
    const { x, top } = this.place(float);
    const { l, r, t, b } = float.gap;
    return { page: this.flow.page, x1: x - l, x2: x + this.width + r, top: top + t, bottom: top - this.height - b };
  }
}

/**
 * `inside` and `outside` are left and right on odd and even pages alike, and no value leaves the
 * place to `x`.
 */
function sideOf(spec: TableFloat["xSpec"]): "center" | "right" | "left" | "none" {
  if (spec === "inside") return "left";
  return spec === "outside" ? "right" : (spec ?? "none");
}

/** A row that no page can hold goes on with the lines that are left. */
function rowParts(row: LaidRow, mostRoom: number): LaidRow[] {
  if (row.height <= mostRoom) return [row];
  const { edgeAbove, edgeBelow } = row;
  const padding = row.cells.reduce((most, { cell }) => Math.max(most, cell.padT + cell.padB), 0);
  const room = mostRoom - edgeAbove - edgeBelow - padding;
  const rests = row.cells.map(({ lines }) => lines.toReversed());
  const parts: LaidRow[] = [];
  // Runs once even if no cell has lines, so a high empty row becomes one part with just its
  // padding and edges.
  do {
    let tallest = 0;
    const cells = row.cells.map(({ cell }, at): LaidCell => {
      const lines: CellLine[] = [];
      let used = 0;
      for (let next = rests[at]!.at(-1); next; next = rests[at]!.at(-1)) {
        const height = heightOf([next]);
        // The first line is taken even if it exceeds the room, or the outer loop would never end.
        // With a room of 100, lines of 40 go two to a part.
        if (lines.length > 0 && used + height > room) break;
        lines.push(next);
        used += height;
        rests[at]!.pop();
      }
      tallest = Math.max(tallest, used);
      return { cell: { ...cell, valign: "top" }, lines };
    });
    parts.push({ ...row, cells, height: tallest + edgeAbove + edgeBelow + padding });
  } while (rests.some((lines) => lines.length > 0));
  return parts;
}

function cellsByColumn(row: LaidRow | undefined): Map<number, WordCell> {
  const cells = new Map<number, WordCell>();
  for (const { cell } of row?.cells ?? []) for (let at = 0; at < cell.span; at++) cells.set(cell.col + at, cell);
  return cells;
}

/**
 * At equal widths the first stays, and an edge wins over none.
 */
function stronger(first: CellEdge | null, second: CellEdge | null): CellEdge | null {
  return second && (!first || second.w > first.w) ? second : first;
}

function drawEdge(page: CreatedPage, edge: CellEdge, x1: number, y1: number, x2: number, y2: number): void {
  const { w, color, style } = edge;
  if (style !== "double") {
    page.line(
      [
        [x1, y1],
        [x2, y2],
      ],
      { width: w, colour: color, dash: style && DASH_PATTERNS[style] },
    );
    return;
  }
  // Two lines, each a third wide, lie a third off the middle: at a width of 3 they cover -1.5 to
  // -0.5 and 0.5 to 1.5, so the whole keeps its width.
  const third = w / 3;
  const [dx, dy] = Math.abs(x2 - x1) > Math.abs(y2 - y1) ? [0, third] : [third, 0];
  for (const side of [-1, 1]) {
    const places = [
      [x1 + side * dx, y1 + side * dy],
      [x2 + side * dx, y2 + side * dy],
    ] as const;
    page.line(places, { width: third, colour: color });
  }
}
