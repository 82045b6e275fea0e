import type { RecordedLine, RecordedPiece } from "../pageRecord";

/** A stretch of a line whose pieces stand close together. */
export interface Cell {
  readonly x: number;
  readonly w: number;
  readonly text: string;
}

export interface LineCell extends Cell {
  readonly items: readonly RecordedPiece[];
}

/** Shares of the text's size: a wider gap parts two cells, and a narrower one is no blank. */
const CELL_GAP_SHARE = 1.2;
const BLANK_SHARE = 0.15;

/** A word can be drawn in several pieces, as where its font lacks a letter. */
export function recordedLineText(line: RecordedLine): string {
  return cellsOf(line)
    .map(({ text }) => text)
    .join(" ")
    .replace(/\s+/g, " ")
    .trim();
}

/** From left to right. A ruled line parts cells, however close they stand. */
export function cellsOf({ items, size }: RecordedLine): LineCell[] {
  const cells: LineCell[] = [];
  const pieces = items.filter(({ text }) => text.trim() !== "").sort((a, b) => a.x - b.x);
  for (const piece of pieces) {
    const { x, w, text, isParted } = piece;
    const last = cells.at(-1);
    const gap = last ? x - (last.x + last.w) : Number.POSITIVE_INFINITY;
    if (!last || isParted || gap > CELL_GAP_SHARE * size) cells.push({ x, w, text, items: [piece] });
    else {
      const joined = `${last.text}${gap > BLANK_SHARE * size ? " " : ""}${text}`;
      cells[cells.length - 1] = { x: last.x, w: x + w - last.x, text: joined, items: [...last.items, piece] };
    }
  }
  return cells;
}

export function isTableLine(line: RecordedLine): boolean {
  return cellsOf(line).length >= 2;
}
