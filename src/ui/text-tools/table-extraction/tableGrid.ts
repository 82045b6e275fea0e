/** Finds the rows and columns of a table, from its ruled lines or else from where its words stand. */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectUnionAll } from "@quorvel/core/geometry/rect";
import type { Rules } from "./ruledLines";
import type { TableWord } from "./tableWords";

export interface TableGrid {
  /** From left to right, the sides of the box included. */
  readonly cols: readonly number[];
  /** From top to bottom, the same. */
  readonly rows: readonly number[];
}

export const MOST_COLUMNS = 100;
export const MOST_ROWS = 2000;

const COMMON_HEIGHT = 8;
/** A ruled line this close to the box is its edge. */
const EDGE = 2;

/** Shares of a word's height. */
const SAME_LINE = 0.5;
const WRAPPED = 1.35;
/** A word has to pass a column's edge by so much to cross it: where it ends is only estimated. */
const CROSSING = 0.25;

export function medianHeight(words: readonly Rect[]): number {
  const heights = words.map(rectHeight).sort((a, b) => a - b);
  return heights[Math.floor(heights.length / 2)] ?? COMMON_HEIGHT;
}

export interface TableTextLine extends Rect {
  readonly words: readonly TableWord[];
}

const middle = ({ y1, y2 }: Rect) => (y1 + y2) / 2;
const centreAcross = ({ x1, x2 }: Rect) => (x1 + x2) / 2;

/** From top to bottom, each with its words from left to right. */
export function tableTextLines(words: readonly TableWord[], height: number): TableTextLine[] {
  const lines: TableWord[][] = [];
  for (const word of words.toSorted((a, b) => middle(b) - middle(a))) {
    const line = lines.at(-1);
    if (line && middle(line[0]!) - middle(word) <= SAME_LINE * height) line.push(word);
    else lines.push([word]);
  }
  return lines.map((line) => ({ ...rectUnionAll(line), words: line.sort((a, b) => a.x1 - b.x1) }));
}

/** Whether a line is one text that runs over columns, as titles do. */
export function crossesColumns({ words }: TableTextLine, columns: readonly number[], height: number): boolean {
  const isOneRun = words.every((word, index) => index === 0 || word.x1 - words[index - 1]!.x2 < height);
  const margin = CROSSING * height;
  return isOneRun && words.some(({ x1, x2 }) => columns.some((x) => x1 < x - margin && x2 > x + margin));
}

export function detectTableGrid(words: readonly TableWord[], box: Rect, rules: Rules): TableGrid {
  const height = medianHeight(words);
  const ruledColumns = innerRules(rules.v, words.map(centreAcross), { from: box.x1, to: box.x2, height });
  const ruledRows = innerRules(rules.h, words.map(middle), { from: box.y1, to: box.y2, height }).reverse();
  const lines = tableTextLines(words, height);
  const unruledColumns = () => {
    const gaps = gapsBetween(words, box, height);
    return gaps.length === 0 && ruledRows.length >= LEAST_UNRULED ? gapsOfMostLines(lines, height) : gaps;
  };
  const columns = (ruledColumns.length > 0 ? ruledColumns : unruledColumns()).slice(0, MOST_COLUMNS - 1);
  const rows =
    ruledRows.length > 0
      ? withUnruledRows([box.y2, ...ruledRows, box.y1], lines, columns, height)
      : rowsOfLines(lines, columns[0], height);
  const withTitles = ruledColumns.length > 0 ? splitTitles([box.y2, ...rows, box.y1], lines, columns, height) : rows;
  return { cols: [box.x1, ...columns, box.x2], rows: [box.y2, ...withTitles.slice(0, MOST_ROWS - 1), box.y1] };
}

interface RuledSide {
  readonly from: number;
  readonly to: number;
  /** Of a word. */
  readonly height: number;
}

/** Ascending. Double lines count once, and a frame round all words parts nothing. */
function innerRules(places: readonly number[], words: readonly number[], { from, to, height }: RuledSide): number[] {
  const [first, last] = words.reduce(
    ([least, most], word) => [Math.min(least, word), Math.max(most, word)],
    [to - EDGE, from + EDGE],
  );
  const kept: number[] = [];
  for (const place of places.toSorted((a, b) => a - b)) {
    if (place <= Math.max(first, from + EDGE) || place >= Math.min(last, to - EDGE)) continue;
    if (place - (kept.at(-1) ?? Number.NEGATIVE_INFINITY) >= Math.max(2, 0.6 * height)) kept.push(place);
  }
  return kept;
}

/** The middles of the gaps that no word reaches into. */
function gapsBetween(words: readonly TableWord[], box: Rect, height: number): number[] {
  const least = Math.max(4, 0.75 * height);
  const gaps: number[] = [];
  let end: number | null = null;
  for (const { x1, x2 } of words.toSorted((a, b) => a.x1 - b.x1)) {
    if (end !== null && x1 - end >= least) gaps.push((x1 + end) / 2);
    end = Math.max(end ?? x2, x2);
  }
  return gaps.filter((x) => x > box.x1 && x < box.x2);
}

/** The share of the lines that may reach into a gap: a title, the heads, one long name. */
const INTRUDING = 0.1;

/** The middles of the gaps that hardly a line reaches into, for rows between ruled lines. */
function gapsOfMostLines(lines: readonly TableTextLine[], height: number): number[] {
  const most = Math.floor(INTRUDING * lines.length);
  const ends = lines.flatMap(({ words }) =>
    words.flatMap(({ x1, x2 }, index) => {
      const next = words[index + 1];
      // Words of one text have no gap between them.
      return [
        { x: x1, step: 1 },
        { x: next && next.x1 - x2 < height ? next.x1 : x2, step: -1 },
      ];
    }),
  );
  const centres = lines.flatMap(({ words }) => words.map(centreAcross));
  const gaps: number[] = [];
  const addGap = (gap: number) => {
    const before = gaps.at(-1) ?? Number.NEGATIVE_INFINITY;
    // Where only those lines meet that reach into the gap, it is still the same one.
    if (centres.filter((centre) => centre > before && centre < gap).length > most) gaps.push(gap);
  };
  let covering = 0;
  let start: number | null = null;
  for (const { x, step } of ends.sort((a, b) => a.x - b.x || b.step - a.step)) {
    const before = covering;
    covering += step;
    if (before > most && covering <= most) start = x;
    if (before <= most && covering > most && start !== null && x - start >= height) addGap((start + x) / 2);
  }
  return gaps;
}

/** A line without a word in the first column, close under another, goes on with that one's row. */
function rowsOfLines(lines: readonly TableTextLine[], firstColumn: number | undefined, height: number): number[] {
  return lines.slice(1).flatMap((line, index) => {
    const above = lines[index]!;
    const isIndented = firstColumn !== undefined && line.x1 >= firstColumn;
    const isClose = middle(above) - middle(line) <= WRAPPED * height;
    return isIndented && isClose ? [] : [(above.y1 + line.y2) / 2];
  });
}

/** So many lines with a text in every column are rows of their own, and no long texts side by side. */
const LEAST_UNRULED = 3;

/** Many tables have lines only under their head and above their totals. */
function withUnruledRows(
  edges: readonly number[],
  lines: readonly TableTextLine[],
  columns: readonly number[],
  height: number,
): number[] {
  return edges.slice(1).flatMap((bottom, index) => {
    const inRow = lines.filter((line) => middle(line) < edges[index]! && middle(line) > bottom);
    const isFull = ({ words }: TableTextLine) => {
      const filled = new Set(words.map((word) => columns.filter((x) => x <= centreAcross(word)).length));
      return filled.size === columns.length + 1;
    };
    const isUnruled = columns.length > 0 && inRow.filter(isFull).length >= Math.max(LEAST_UNRULED, inRow.length / 2);
    const split = isUnruled ? rowsOfLines(inRow, columns[0], height) : [];
    return index === edges.length - 2 ? split : [...split, bottom];
  });
}

/** A title often stands in one ruled box with the heads of the columns. */
function splitTitles(
  edges: readonly number[],
  lines: readonly TableTextLine[],
  columns: readonly number[],
  height: number,
) {
  return edges.slice(1).flatMap((bottom, index) => {
    const top = edges[index]!;
    const [first, second] = lines.filter((line) => middle(line) < top && middle(line) > bottom);
    const isTitled =
      first && second && crossesColumns(first, columns, height) && !crossesColumns(second, columns, height);
    const split = isTitled ? [(first.y1 + second.y2) / 2] : [];
    return index === edges.length - 2 ? split : [...split, bottom];
  });
}
