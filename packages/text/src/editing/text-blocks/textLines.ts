import { parseFontName } from "../textFaces/documentFonts";
import { type Ink, isSameInk } from "./inks";
import { withRaisedFigures } from "./raisedFigures";
import type { FramedRun } from "./textFrames";

/** Runs that follow one another on a baseline. */
export interface TextBlockLine {
  /** From left to right. */
  readonly runs: readonly FramedRun[];
  readonly left: number;
  readonly right: number;
  readonly inkRight: number;
  readonly baseline: number;
  readonly size: number;
  readonly ink: Ink;
  readonly invisible: boolean;
  /** The run with most of the text: its font is that of the line. */
  readonly main: FramedRun;
  readonly bold: boolean;
  /** Stands in a column of a table. */
  readonly isCell: boolean;
  /** The columns that have text beside it, its own too. Empty outside of tables. */
  readonly columns: ReadonlySet<number>;
  /** A short text in a column before it tells what it is, as in the fields of a title block. */
  readonly isLabelled: boolean;
  /** Other text goes on beside it, such as a word in another colour: its paragraph can't flow through that. */
  readonly isInterrupted: boolean;
}

const SAME_BASELINE = 0.2;
const FIRST_BASELINE = 0.5;
/** How far a line of scanned text may rise over its length. */
const SLOPE = 0.06;
const SAME_SIZE = 0.05;
const SCAN_SIZE = 0.35;
const GAP = 0.6;
const MARKER_GAP = 2.5;
const OVERLAP = 0.3;
const LONE_MARKER = /^\s*(?:[•‣▪◦·*–—-]|(?:\d{1,3}|[A-Za-z])[.)])\s*$/;
const WORD_GAP = 0.15;

const CELL_ROOM = 1.5;
const CELL_EDGE = 0.3;
const LEAST_CELLS = 3;
/** In font sizes: longer lines may be notes in columns. */
const LONGEST_CELL = 20;
/** In font sizes. */
const LONGEST_LABEL = 6;
const BESIDE = 1.2;

export function isSameTextSize(
  a: { size: number; invisible: boolean },
  b: { size: number; invisible: boolean },
): boolean {
  return Math.abs(a.size - b.size) <= (a.invisible && b.invisible ? SCAN_SIZE : SAME_SIZE) * Math.max(a.size, b.size);
}

class OpenLine {
  readonly runs: FramedRun[];

  constructor(first: FramedRun) {
    this.runs = [first];
  }

  get last(): FramedRun {
    return this.runs[this.runs.length - 1];
  }

  get right(): number {
    return this.last.right;
  }

  takes(next: FramedRun): boolean {
    const { last } = this;
    const [first] = this.runs;
    const { size } = next;
    if (next.run.vertical || last.run.vertical) return false;
    if (Math.abs(last.baseline - next.baseline) >= SAME_BASELINE * size) return false;
    const slope = SLOPE * Math.abs(next.left - first.left);
    if (Math.abs(first.baseline - next.baseline) > FIRST_BASELINE * size + slope) return false;
    const isScan = last.run.invisible && next.run.invisible;
    if (Math.abs(last.size - size) >= (isScan ? SCAN_SIZE : SAME_SIZE) * size) return false;
    const isMarker = this.runs.length === 1 && LONE_MARKER.test(last.text);
    const gap = next.left - last.right;
    if (gap >= (isMarker ? MARKER_GAP : GAP) * size || gap < -OVERLAP * size) return false;
    return last.run.invisible === next.run.invisible && isSameInk(last.ink, next.ink);
  }
}

/** The lines of a page, from the top down. */
export function textLines(drawn: readonly FramedRun[]): TextBlockLine[] {
  const runs = withRaisedFigures(drawn);
  const lines = rowsOf(runs.filter(({ isMark }) => !isMark)).flatMap(linesOfRow);
  for (const mark of runs.filter(({ isMark }) => isMark)) addMark(lines, mark);
  const closed = lines.map(({ runs }) => closedLine(runs));
  return withNeighbours(closed.sort((a, b) => b.baseline - a.baseline || a.left - b.left));
}

/** Runs whose baselines follow closely, each row from left to right. */
function rowsOf(runs: readonly FramedRun[]): FramedRun[][] {
  const rows: FramedRun[][] = [];
  for (const run of [...runs].sort((a, b) => b.baseline - a.baseline)) {
    const row = rows.at(-1);
    const last = row?.at(-1);
    if (row && last && last.baseline - run.baseline < SAME_BASELINE * Math.max(run.size, last.size)) row.push(run);
    else rows.push([run]);
  }
  return rows.map((row) => row.sort((a, b) => a.left - b.left || b.baseline - a.baseline));
}

function linesOfRow(row: readonly FramedRun[]): OpenLine[] {
  const closed: OpenLine[] = [];
  let open: OpenLine[] = [];
  const largest = row.reduce((size, run) => Math.max(size, run.size), 0);
  for (const run of row) {
    const reachable = (line: OpenLine) => line.right > run.left - MARKER_GAP * largest;
    closed.push(...open.filter((line) => !reachable(line)));
    open = open.filter(reachable);
    const line = open.find((candidate) => candidate.takes(run));
    if (line) line.runs.push(run);
    else open.push(new OpenLine(run));
  }
  return [...closed, ...open];
}

function addMark(lines: OpenLine[], mark: FramedRun): void {
  let nearest: OpenLine | null = null;
  let distance = GAP * mark.size;
  for (const line of lines) {
    const aside = Math.max(0, line.runs[0].left - mark.right, mark.left - line.right);
    const away = Math.hypot(aside, line.last.baseline - mark.baseline);
    if (away >= distance) continue;
    [nearest, distance] = [line, away];
  }
  if (nearest) nearest.runs.push(mark);
  else lines.push(new OpenLine(mark));
}

export function longestRun(runs: readonly FramedRun[]): FramedRun {
  return runs.reduce((longest, run) => (run.text.length > longest.text.length ? run : longest));
}

function closedLine(unordered: readonly FramedRun[]): TextBlockLine {
  const runs = [...unordered].sort((a, b) => a.left - b.left);
  const first = runs.find(({ isMark }) => !isMark) ?? runs[0];
  const { size, baseline, run } = first;
  const main = longestRun(runs);
  return {
    runs,
    left: runs[0].left,
    right: runs.reduce((right, run) => Math.max(right, run.right), runs[0].right),
    inkRight: runs.reduce((right, run) => Math.max(right, run.inkRight), runs[0].inkRight),
    baseline,
    size,
    ink: first.ink,
    invisible: run.invisible,
    main,
    bold: parseFontName(main.run.baseFont).bold,
    isCell: false,
    columns: new Set(),
    isLabelled: false,
    isInterrupted: false,
  };
}

/** Tells which lines stand in columns of a table, and which have other text close beside them. */
function withNeighbours(lines: readonly TextBlockLine[]): TextBlockLine[] {
  const interrupted = new Set<TextBlockLine>();
  const candidates: { readonly line: TextBlockLine; readonly row: number }[] = [];
  const labels = new Map<TextBlockLine, TextBlockLine>();
  let [start, row] = [0, 0];
  while (start < lines.length) {
    let end = start + 1;
    while (end < lines.length && lines[end - 1].baseline - lines[end].baseline < SAME_BASELINE * lines[end].size) end++;
    const inRow = lines.slice(start, end).sort((a, b) => a.left - b.left);
    inRow.forEach((line, index) => {
      const before = line.left - (inRow[index - 1]?.right ?? Number.NEGATIVE_INFINITY);
      const after = (inRow[index + 1]?.left ?? Number.POSITIVE_INFINITY) - line.right;
      if (Math.min(before, after) < BESIDE * line.size) interrupted.add(line);
      if (inRow.length > 1 && Math.min(before, after) >= CELL_ROOM * line.size) candidates.push({ line, row });
      const label = inRow[index - 1];
      if (label && label.right - label.left <= LONGEST_LABEL * label.size) labels.set(line, label);
    });
    start = end;
    row++;
  }
  const cells = new Set<TextBlockLine>();
  const columns = new Map<TextBlockLine, Set<number>>();
  const columnsOfRows = Array.from({ length: row }, () => new Set<number>());
  const byEdge = candidates.sort((a, b) => a.line.left - b.line.left);
  for (let from = 0; from < byEdge.length; ) {
    let to = from + 1;
    const { left, size } = byEdge[from].line;
    while (to < byEdge.length && byEdge[to].line.left - left <= CELL_EDGE * size) to++;
    const column = byEdge.slice(from, to);
    if (new Set(column.map((cell) => cell.row)).size >= LEAST_CELLS) {
      for (const { line, row } of column) {
        cells.add(line);
        if (line.right - line.left > LONGEST_CELL * line.size) continue;
        columns.set(line, columnsOfRows[row].add(from));
      }
    }
    from = to;
  }
  return lines.map((line) => ({
    ...line,
    isCell: cells.has(line),
    columns: columns.get(line) ?? line.columns,
    isLabelled: columns.has(line) && columns.has(labels.get(line)!),
    isInterrupted: interrupted.has(line),
  }));
}

/** The text of runs in a line, with the blanks that only show as gaps. */
export function lineText({ runs }: TextBlockLine): string {
  return runs.reduce((text, run, index) => {
    const before = runs[index - 1];
    const isApart = before !== undefined && run.left - before.right > WORD_GAP * run.size;
    return isApart && !/\s$/.test(text) && !/^\s/.test(run.text) ? `${text} ${run.text}` : text + run.text;
  }, "");
}
