import type { WorkLimit } from "@quorvel/core/workLimit";
import { type BandedLine, type Block, blockOf, follows, MAX_LINE_STEP } from "./blocks";
import { byFirstLine, orderByPrecedence } from "./precedence";

export interface Arranging {
  readonly lines: readonly BandedLine[];
  /** Columns are read from the right. */
  readonly rightToLeft: boolean;
  readonly work: WorkLimit;
}

const MAX_CUTS = 200;

/** A heading stands over a column of at least this many lines, itself included. */
const MIN_HEADED_LINES = 4;

/** A heading is at most this wide, measured by the widest other line of its column. */
const MAX_HEAD_WIDTH = 0.75;

/** Parts the blocks wherever a straight line across the whole page lies between them; the highest come first. */
export function cutAcross(blocks: readonly Block[], arranging: Arranging): Block[][] {
  if (!arranging.work.spend(blocks.length * Math.max(1, Math.ceil(Math.log2(blocks.length))))) return [[...blocks]];
  const sorted = blocks.toSorted((a, b) => b.maxBase - a.maxBase || a.first - b.first);
  const stacks = splitAtGaps(
    sorted,
    (block) => -block.maxBase,
    (block) => -block.minBase,
  );
  return joinTorn(stacks, arranging);
}

/**
 * Undoes cuts through a text that has others beside it. Notes at the edge of a sheet would else be read in turns with
 * the labels of the plan next to them.
 */
function joinTorn(stacks: readonly Block[][], { lines, work }: Arranging): Block[][] {
  const joined: Block[][] = [];
  for (const stack of stacks) {
    const above = joined.at(-1) ?? [];
    const isTorn = work.spend(above.length + stack.length) && goesOn(above, stack, lines);
    const whole = isTorn ? [...above, ...stack] : [];
    if (cutAlong(whole).length > 1) joined[joined.length - 1] = whole;
    else joined.push(stack);
  }
  return joined;
}

/**
 * Whether the text of an upper block goes on in a lower one; the highest of these comes first. A line with several below
 * it is the head of a table.
 */
function goesOn(above: readonly Block[], below: readonly Block[], lines: readonly BandedLine[]): boolean {
  return above.some((block) => {
    const last = lines[block.lines[block.lines.length - 1]];
    const lowest = last.base - MAX_LINE_STEP * last.height;
    if (below[0].maxBase < lowest) return false;
    return below.filter(({ first }) => lines[first].base >= lowest && follows(lines[first], last)).length === 1;
  });
}

/** Puts blocks into reading order by cutting them apart across and along the page until they lie one by one. */
export function arrangeBlocks(blocks: readonly Block[], arranging: Arranging, depth = 1): Block[] {
  if (blocks.length < 2) return [...blocks];
  if (depth > MAX_CUTS) return byFirstLine(blocks);
  const arrangeAll = (parts: readonly Block[][]) => parts.flatMap((part) => arrangeBlocks(part, arranging, depth + 1));

  const stacks = cutAcross(blocks, arranging);
  if (stacks.length > 1) return arrangeAll(stacks);

  const columns = cutAlong(blocks);
  if (columns.length < 2) return orderByPrecedence(blocks, arranging.rightToLeft, arranging.work);
  if (arranging.rightToLeft) columns.reverse();
  const heads = headsOf(columns, arranging.lines);
  if (!heads) return arrangeAll(columns);
  const bodies = columns.map((column, place) => withoutLine(column, heads[place], arranging.lines));
  return [...heads.map((head) => blockOf([head], arranging.lines)), ...arrangeAll(bodies)];
}

function cutAlong(blocks: readonly Block[]): Block[][] {
  const sorted = blocks.toSorted((a, b) => a.lo - b.lo || a.first - b.first);
  return splitAtGaps(
    sorted,
    (block) => block.lo,
    (block) => block.hi,
  );
}

/** Takes blocks in the order of their starts; a new part begins after the end of all before. */
function splitAtGaps(
  blocks: readonly Block[],
  startOf: (block: Block) => number,
  endOf: (block: Block) => number,
): Block[][] {
  const parts: Block[][] = [];
  let end = Number.NEGATIVE_INFINITY;
  for (const block of blocks) {
    if (parts.length === 0 || startOf(block) > end) parts.push([]);
    parts[parts.length - 1].push(block);
    end = Math.max(end, endOf(block));
  }
  return parts;
}

/** The top line of every column when together they are a row of headings, such as the header of a table. */
function headsOf(columns: readonly Block[][], lines: readonly BandedLine[]): number[] | null {
  const heads = columns.map((column) => headOf(column, lines));
  if (!heads.every((head) => head !== null)) return null;
  return heads.every((head) => lines[head].band === lines[heads[0]].band) ? heads : null;
}

function headOf(column: readonly Block[], lines: readonly BandedLine[]): number | null {
  const indexes = column.flatMap((block) => block.lines);
  if (indexes.length < MIN_HEADED_LINES) return null;
  const top = column.reduce((highest, block) => (block.maxBase > highest.maxBase ? block : highest));
  if (lines[top.first].base !== top.maxBase) return null;
  if (indexes.some((index) => index !== top.first && lines[index].band === lines[top.first].band)) return null;
  const widthOf = (index: number) => lines[index].hi - lines[index].lo;
  const widestOther = indexes.reduce((most, index) => (index === top.first ? most : Math.max(most, widthOf(index))), 0);
  return widthOf(top.first) <= MAX_HEAD_WIDTH * widestOther ? top.first : null;
}

function withoutLine(column: readonly Block[], line: number, lines: readonly BandedLine[]): Block[] {
  return column.flatMap((block) => {
    if (block.first !== line) return block;
    return block.lines.length > 1 ? blockOf(block.lines.slice(1), lines) : [];
  });
}
