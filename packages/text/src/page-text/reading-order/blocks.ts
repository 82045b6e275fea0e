import type { WorkLimit } from "@quorvel/core/workLimit";
import { type LineExtent, overlapOf } from "./lineExtent";

/** Lines that were cut from one band stand next to each other, from left to right. */
export interface BandedLine extends LineExtent {
  /** Bands count from the top of the page. */
  readonly band: number;
}

/** Lines that stand below each other with nothing beside them that could as well come next. */
export interface Block {
  /** Indexes of its lines, top first. */
  readonly lines: readonly number[];
  readonly first: number;
  readonly minBase: number;
  readonly maxBase: number;
  readonly lo: number;
  readonly hi: number;
}

/** Lines further apart than this many line heights don't belong together. */
export const VERTICAL_REACH = 4;

/** Lines of one text stand at most this many heights below each other. */
export const MAX_LINE_STEP = 2;

/** How much of the narrower of two lines must lie below the other for the lines to follow each other. */
const MIN_OVERLAP_SHARE = 0.3;

export function blockOf(indexes: readonly number[], lines: readonly BandedLine[]): Block {
  const own = indexes.map((index) => lines[index]);
  return {
    lines: indexes,
    first: indexes[0],
    minBase: own.reduce((least, { base }) => Math.min(least, base), Number.POSITIVE_INFINITY),
    maxBase: own.reduce((most, { base }) => Math.max(most, base), Number.NEGATIVE_INFINITY),
    lo: own.reduce((least, { lo }) => Math.min(least, lo), Number.POSITIVE_INFINITY),
    hi: own.reduce((most, { hi }) => Math.max(most, hi), Number.NEGATIVE_INFINITY),
  };
}

/** Joins each line to the one block that it continues; a line with no such block, or with a rival, starts its own. */
export function buildBlocks(lines: readonly BandedLine[], work: WorkLimit): Block[] {
  const stacks: number[][] = [];
  let open: number[][] = [];
  const lastLine = (stack: readonly number[]) => lines[stack[stack.length - 1]];

  for (const band of bandsOf(lines)) {
    if (!work.spend(open.length + band.length)) return [];
    const top = lines[band[0]];
    const tallest = band.reduce((most, index) => Math.max(most, lines[index].height), 0);
    open = open.filter((stack) => {
      const last = lastLine(stack);
      return last.base - top.base <= VERTICAL_REACH * Math.max(last.height, tallest);
    });
    if (!work.spend(open.length * band.length)) return [];

    const goesOn = (stack: readonly number[], line: BandedLine) =>
      follows(line, lastLine(stack)) && !(band.length > 1 && isTitle(stack, line));
    const continued = band.map((index) => soleNearest(open.filter((stack) => goesOn(stack, lines[index]))));
    const claims = new Map<number[] | null, number>();
    for (const stack of continued) claims.set(stack, (claims.get(stack) ?? 0) + 1);
    const founded: number[][] = [];
    for (const [place, index] of band.entries()) {
      const stack = continued[place];
      if (stack && claims.get(stack) === 1) stack.push(index);
      else founded.push([index]);
    }
    open.push(...founded);
    stacks.push(...founded);
  }
  return stacks.map((stack) => blockOf(stack, lines));

  /** Whether a text with nothing beside it stands well above the start of a column, and mostly over those before it. */
  function isTitle(stack: readonly number[], below: BandedLine): boolean {
    const [first, last] = [stack[0], stack[stack.length - 1]];
    const isAlone =
      last - first === stack.length - 1 &&
      lines[first - 1]?.band !== lines[first].band &&
      lines[last + 1]?.band !== lines[last].band;
    const isApart = lines[last].base - below.base > MAX_LINE_STEP * Math.max(below.height, lines[last].height);
    return isAlone && isApart && stack.some((index) => middleOf(lines[index]) < below.lo);
  }

  /** The only one whose last line is in the lowest band among them. */
  function soleNearest(candidates: readonly number[][]): number[] | null {
    const band = candidates.reduce((lowest, stack) => Math.max(lowest, lastLine(stack).band), -1);
    const nearest = candidates.filter((stack) => lastLine(stack).band === band);
    return nearest.length === 1 ? nearest[0] : null;
  }
}

function bandsOf(lines: readonly BandedLine[]): number[][] {
  const bands: number[][] = [];
  for (const [index, { band }] of lines.entries()) {
    if (index > 0 && lines[index - 1].band === band) bands[bands.length - 1].push(index);
    else bands.push([index]);
  }
  return bands;
}

export function follows(line: BandedLine, above: BandedLine): boolean {
  const overlap = overlapOf(line, above);
  const narrower = Math.min(line.hi - line.lo, above.hi - above.lo);
  const reach = VERTICAL_REACH * Math.max(line.height, above.height);
  return overlap > 0 && overlap >= MIN_OVERLAP_SHARE * narrower && above.base - line.base <= reach;
}

function middleOf({ lo, hi }: BandedLine): number {
  return (lo + hi) / 2;
}
