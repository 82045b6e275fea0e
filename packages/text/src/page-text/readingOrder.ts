import { WorkLimit } from "@quorvel/core/workLimit";
import { type Arranging, arrangeBlocks, cutAcross } from "./reading-order/arranging";
import { type BandedLine, type Block, buildBlocks, VERTICAL_REACH } from "./reading-order/blocks";

/** Enough for thousands of lines; a busier page keeps its plain order. */
const MAX_WORK = 2_000_000;

export interface OrderedLines<Line> {
  readonly lines: Line[];
  /** For each line the number of the stretch of text that it belongs to, counted from 0. */
  readonly flows: number[];
}

/**
 * Puts lines into the order in which they are read: column after column, a row of column heads first. The lines come
 * band by band from the top, and from left to right within a band.
 */
export function orderLines<Line extends BandedLine>(lines: readonly Line[], rightToLeft: boolean): OrderedLines<Line> {
  if (!lines.some((line, index) => line.band === lines[index + 1]?.band)) return plainOrder(lines);
  const work = new WorkLimit(MAX_WORK);
  const blocks = buildBlocks(lines, work);
  const flows = blocks.length < 2 ? [] : arrangeFlows(blocks, { lines, rightToLeft, work });
  if (flows.length === 0 || work.isSpent) return plainOrder(lines);
  const order = flows.flatMap((flow, number) => flow.map((index) => ({ line: lines[index], number })));
  return { lines: order.map(({ line }) => line), flows: order.map(({ number }) => number) };
}

/** The line indexes of each flow, in reading order. */
function arrangeFlows(blocks: readonly Block[], arranging: Arranging): number[][] {
  return cutAcross(blocks, arranging).map((flow) => arrangeBlocks(flow, arranging).flatMap((block) => block.lines));
}

/** From top to bottom and from left to right; a wide gap starts a new flow. */
function plainOrder<Line extends BandedLine>(lines: readonly Line[]): OrderedLines<Line> {
  let flow = 0;
  const flows = lines.map((line, index) => {
    const previous = lines[index - 1];
    if (previous && isFarFrom(line, previous)) flow++;
    return flow;
  });
  return { lines: [...lines], flows };
}

function isFarFrom(line: BandedLine, previous: BandedLine): boolean {
  return Math.abs(previous.base - line.base) > VERTICAL_REACH * Math.max(line.height, previous.height);
}
