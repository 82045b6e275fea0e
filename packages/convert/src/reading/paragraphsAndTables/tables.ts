import { type RecordedLine, RULE_LIMIT, type RuleLine } from "../pageRecord";
import { type Cell, cellsOf, type LineCell } from "./cells";
import type { LineGroup } from "./paragraphs";
import { cellsFromColumnStart, columnLefts, columnReach, columnsOfCells, nearestColumn } from "./textColumns";

const MAX_ROWS = 2000;
const MAX_COLUMNS = 63;

/** Shares of the text's size. */
const WRAP_GAP_SHARE = 1.35;
const SAME_LINE_SHARE = 0.4;
const SPAN_SHARE = 0.3;

/** Every line has a cell in every column. */
export interface TableModel {
  /** Where the columns begin, from left to right. */
  readonly lefts: readonly number[];
  readonly rows: readonly { readonly line: RecordedLine; readonly cells: readonly LineCell[] }[];
}

/** Null when the lines are no such table. */
export function tableModel(lines: LineGroup): TableModel | null {
  if (lines.length < 2 || lines.length > MAX_ROWS) return null;
  const rows = lines.map((line) => ({ line, size: line.size, cells: cellsOf(line) }));
  if (rows.some(({ cells }) => cells.length < 2 || cells.length > MAX_COLUMNS)) return null;
  const aligned = cellsFromColumnStart(rows, MAX_COLUMNS + 1);
  const lefts = columnLefts(aligned, MAX_COLUMNS + 1);
  if (lefts.length < 2 || lefts.length > MAX_COLUMNS) return null;
  const isInPlace = ({ x, w }: Cell, column: number) =>
    nearestColumn(lefts, x) === column && (column === lefts.length - 1 || x + w <= lefts[column + 1] + 1);
  if (!aligned.every(({ cells }) => cells.length === lefts.length && cells.every(isInPlace))) return null;
  return { lefts, rows: rows.map(({ line, cells }) => ({ line, cells })) };
}

export interface LooseCell {
  /** One for each of its lines, which have the pieces of this cell alone. */
  readonly texts: string[];
  readonly lines: RecordedLine[];
  readonly x: number;
  w: number;
  /** How many columns it covers. */
  readonly span: number;
}

export interface LooseRow {
  /** The first of them. */
  readonly line: RecordedLine;
  readonly lines: RecordedLine[];
  /** One place for each column; null where no cell begins. */
  readonly cells: (LooseCell | null)[];
}

/** Cells may cover several columns, run on over several lines, or be missing. */
export interface LooseTableModel {
  readonly lefts: readonly number[];
  readonly rows: readonly LooseRow[];
}

/** Null when the lines are no such table. */
export function looseTableModel(lines: LineGroup, rules: readonly RuleLine[] = []): LooseTableModel | null {
  if (lines.length < 2 || lines.length > MAX_ROWS) return null;
  const read = lines.map((line) => ({ line, size: line.size, cells: cellsOf(line) }));
  const tableLines = read.filter(({ cells }) => cells.length >= 2);
  const isReadable = ({ line, cells }: (typeof read)[number]) =>
    cells.length > 0 && cells.length <= MAX_COLUMNS && Number.isFinite(line.top) && line.size > 0 && line.size < 1e9;
  if (read[0].cells.length < 2 || tableLines.length < 2 || !read.every(isReadable)) return null;
  const aligned = cellsFromColumnStart(read, MAX_COLUMNS + 1);
  const lefts = columnLefts(
    aligned.filter(({ cells }) => cells.length >= 2),
    MAX_COLUMNS + 1,
  );
  if (lefts.length < 2 || lefts.length > MAX_COLUMNS) return null;

  const rows: LooseRow[] = [];
  const levelRules = levelRulesOf(rules);
  for (const [index, { line, cells }] of read.entries()) {
    const isTaken =
      cells.length >= 2
        ? addRow(rows, lefts, line, cells, columnsOfCells(aligned[index].cells, lefts))
        : addSingleCell(rows, lefts, line, cells[0], levelRules);
    if (!isTaken) return null;
  }
  return { lefts, rows };
}

/** Level and long enough to part the lines above from those below. */
function levelRulesOf(rules: readonly RuleLine[]): RuleLine[] {
  return rules
    .slice(0, RULE_LIMIT)
    .filter(({ x1, y1, x2, y2 }) => Math.abs(y2 - y1) <= 1 && Math.abs(x2 - x1) >= 2 && Number.isFinite(x1 + x2));
}

function addRow(
  rows: LooseRow[],
  lefts: readonly number[],
  line: RecordedLine,
  cells: readonly LineCell[],
  columns: readonly number[],
): boolean {
  if (columns.at(-1)! >= lefts.length || !cells.every(({ w }) => Number.isFinite(w))) return false;
  const row = emptyRow(lefts, line);
  for (const [index, cell] of cells.entries()) {
    row.cells[columns[index]] = cellOf(cell, line, spanOf(cell, line.size, lefts, columns[index], columns[index + 1]));
  }
  rows.push(row);
  return true;
}

/** How many columns a cell reaches over, up to the one where the next cell stands. */
export function spanOf(
  { x, w }: Cell,
  size: number,
  lefts: readonly number[],
  column: number,
  next = lefts.length,
): number {
  let end = column + 1;
  while (end < next && lefts[end] < x + w - SPAN_SHARE * size) end++;
  return end - column;
}

function emptyRow(lefts: readonly number[], line: RecordedLine): LooseRow {
  return { line, lines: [line], cells: lefts.map(() => null) };
}

function cellOf({ x, w, text, items }: LineCell, line: RecordedLine, span: number): LooseCell {
  return { texts: [text], lines: [{ ...line, items }], x, w, span };
}

/** A line of one cell may belong to the row above it. */
function addSingleCell(
  rows: LooseRow[],
  lefts: readonly number[],
  line: RecordedLine,
  cell: LineCell,
  rules: readonly RuleLine[],
): boolean {
  const row = rows.at(-1);
  const { x, w } = cell;
  if (!row || !Number.isFinite(x) || !Number.isFinite(w) || x < lefts[0] - columnReach(line.size)) return false;
  const column = nearestColumn(lefts, x);
  const previous = row.lines.at(-1)!;
  const gap = line.top - previous.top;
  const above = row.cells[column];
  if (Math.abs(gap) <= SAME_LINE_SHARE * line.size && !isCovered(row, column)) {
    const next = row.cells.findIndex((other, index) => other !== null && index > column);
    const end = next < 0 ? lefts.length : next;
    row.cells[column] = cellOf(cell, line, spanOf(cell, line.size, lefts, column, end));
    return true;
  }
  const wraps = gap > 0 && gap <= WRAP_GAP_SHARE * line.size && above?.span === 1;
  if (wraps && !rules.some((rule) => isBetween(rule, previous, line, x))) {
    above.texts.push(cell.text);
    above.lines.push({ ...line, items: cell.items });
    above.w = Math.max(above.w, x + w - above.x);
    row.lines.push(line);
    return true;
  }
  const next = emptyRow(lefts, line);
  next.cells[column] = cellOf(cell, line, spanOf(cell, line.size, lefts, column));
  rows.push(next);
  return true;
}

/** Whether a cell stands in the column, or reaches over it. */
export function isCovered({ cells }: Pick<LooseRow, "cells">, column: number): boolean {
  return cells.some((cell, from) => cell && from <= column && column < from + cell.span);
}

function isBetween({ x1, y1, x2, y2 }: RuleLine, above: RecordedLine, below: RecordedLine, x: number): boolean {
  const y = (y1 + y2) / 2;
  return (
    y > above.top + 0.1 * above.size &&
    y < below.top - 0.7 * below.size &&
    Math.min(x1, x2) <= x + 1 &&
    Math.max(x1, x2) >= x - 1
  );
}
