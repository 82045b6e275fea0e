/** What stands in the cells of a table. */

import type { Rect } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees } from "@quorvel/core/geometry/numbers";
import { rectHeight, rectUnion, rectWidth } from "@quorvel/core/geometry/rect";
import { crossesColumns, medianHeight, type TableGrid, tableTextLines } from "./tableGrid";
import type { TableWord } from "./tableWords";

/**
 * In characters; what is longer is cut off, not refused.
 */
const LONGEST_CELL = 2000;
/**
 * Degrees by which a word may miss 90 or 270 and still count as upright.
 */
const LEAN = 10;

/** Row by row, all of one length, without blank rows and columns around. */
export type TableRows = readonly (readonly string[])[];

/**
 * Edges enclose the cells, so four column edges make three columns. Level words are placed by
 * their middle, upright ones by where they start and what they cover, and each cell's words are
 * then joined in reading order.
 */
export function tableRows(words: readonly TableWord[], grid: TableGrid): TableRows {
  const height = medianHeight(words);
  const { cols, rows } = grid;
  const cells = rows
    .slice(1)
    .map(() => cols.slice(1).map(() => ({ level: [] as TableWord[], upright: [] as string[] })));
  const level = words.filter((word) => uprightDirection(word) === null);

  const byRow = rows.slice(1).map(() => [] as TableWord[]);
  for (const word of level) byRow[placeIn(rows, (word.y1 + word.y2) / 2)]!.push(word);
  for (const [row, inRow] of byRow.entries()) {
    // A row with a single line of text that runs across inner column edges is taken for a title:
    // all its words go to the column of the first. Otherwise "Schedule of doors" would be spread
    // over the cells below it.
    const [line, ...others] = tableTextLines(inRow, height);
    const isTitle = line !== undefined && others.length === 0 && crossesColumns(line, cols.slice(1, -1), height);
    const titleColumn = isTitle ? columnOf(line.words[0]!, cols) : null;
    for (const word of inRow) cells[row]![titleColumn ?? columnOf(word, cols)]!.level.push(word);
  }
  for (const word of joinedUpright(words)) {
    // Text that reads upwards starts at its lower end, downwards at its upper one, and belongs to
    // the row where it starts, even if it reaches into others.
    const start = uprightDirection(word) === 90 ? word.y1 : word.y2;
    cells[placeIn(rows, start)]![widestOverlap(word, cols)]!.upright.push(word.text);
  }
  const texts = cells.map((row) =>
    row.map((cell) => {
      const lines = tableTextLines(cell.level, height).flatMap((line) => line.words.map(({ text }) => text));
      // Upright text follows the level text of its cell, and any run of white space becomes one
      // blank.
      return [...lines, ...cell.upright].join(" ").replace(/\s+/g, " ").trim().slice(0, LONGEST_CELL);
    }),
  );
  return trimmed(texts);
}

const columnOf = ({ x1, x2 }: Rect, cols: readonly number[]) => placeIn(cols, (x1 + x2) / 2);

/** Between which two edges a place lies. They ascend or descend; what is outside belongs to the nearest. */
function placeIn(edges: readonly number[], place: number): number {
  // Only inner edges are counted. In [100, 84, 66, 0] the place 45 has passed 84 and 66 and lies
  // in row 2; 120 has passed none and falls into row 0. A place on an inner edge belongs to the
  // cell after it.
  const isRising = edges[0]! < edges.at(-1)!;
  const passed = edges.slice(1, -1).filter((edge) => (isRising ? edge <= place : edge >= place));
  return passed.length;
}

function widestOverlap(word: Rect, cols: readonly number[]): number {
  // Negative where word and column don't touch, so a word outside the grid still goes to the
  // nearest column.
  const overlaps = cols.slice(1).map((right, index) => Math.min(right, word.x2) - Math.max(cols[index]!, word.x1));
  return overlaps.indexOf(Math.max(...overlaps));
}

/** 90 for text that reads upwards, 270 for downwards, null for any other. */
function uprightDirection({ ang = 0 }: TableWord): 90 | 270 | null {
  const angle = normaliseDegrees(ang);
  return ([90, 270] as const).find((upright) => Math.abs(angle - upright) <= LEAN) ?? null;
}

/** The lines of an upright text stand side by side. */
function joinedUpright(words: readonly TableWord[]): TableWord[] {
  const joined: TableWord[] = [];
  for (const direction of [90, 270] as const) {
    const order = direction === 90 ? 1 : -1;
    const turned = words.filter((word) => uprightDirection(word) === direction);
    const lines: { last: TableWord; whole: TableWord }[] = [];
    // Lines of text that reads upwards follow each other from left to right, of text that reads
    // downwards from right to left.
    for (const word of turned.sort((a, b) => order * (a.x1 - b.x1))) {
      // Compared with the last line, not the whole, which grows wider with each line and would
      // reach ever further.
      const text = lines.find(({ last }) => standSideBySide(last, word));
      if (!text) {
        lines.push({ last: word, whole: word });
        continue;
      }
      text.last = word;
      text.whole = { ...text.whole, ...rectUnion(text.whole, word), text: `${text.whole.text} ${word.text}` };
    }
    joined.push(...lines.map(({ whole }) => whole));
  }
  return joined;
}

function standSideBySide(a: Rect, b: Rect): boolean {
  const distance = Math.abs(a.x1 + a.x2 - b.x1 - b.x2) / 2;
  const overlap = Math.min(a.y2, b.y2) - Math.max(a.y1, b.y1);
  return distance < 1.3 * Math.max(rectWidth(a), rectWidth(b)) && overlap >= Math.min(rectHeight(a), rectHeight(b)) / 2;
}

/**
 * Blank rows and columns inside the table stay; only those around it go.
 */
function trimmed(rows: TableRows): TableRows {
  const isFilled = (cell: string) => cell !== "";
  const top = rows.findIndex((row) => row.some(isFilled));
  if (top < 0) return [];
  const bottom = rows.findLastIndex((row) => row.some(isFilled));
  const kept = rows.slice(top, bottom + 1);
  // A blank row in between gives -1, which would spoil the smallest place, so it is left out.
  const left = Math.min(...kept.map((row) => row.findIndex(isFilled)).filter((at) => at >= 0));
  const right = Math.max(...kept.map((row) => row.findLastIndex(isFilled)));
  return kept.map((row) => row.slice(left, right + 1));
}

/**
 * Matches "926", "£1,200" and "45 %", but not "D1".
 */
const NUMBER = /^[+-]?\s*[£$€]?\s*\d[\d,]*(?:\.\d+)?\s*(?:mm|m|kg|%)?$/;

/** Whether the first row names the columns. */
export function looksLikeHeader(rows: TableRows): boolean {
  // One blank cell or one figure is enough to say no, and so is a table of a single row.
  return rows.length >= 2 && rows[0]!.every((cell) => cell !== "" && !NUMBER.test(cell));
}
