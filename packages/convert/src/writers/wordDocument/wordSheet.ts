import type { Size } from "@quorvel/core/geometry/geometry";
import type { PageReading, RecordedLine, RuleLine } from "../../reading/pageRecord";
import { type PageBlock, pageBlocks, type RuledTable } from "../../reading/ruledTables/ruledTables";

/** A page as large as Word can have it. */
export interface WordSheet extends Size {
  readonly lines: readonly RecordedLine[];
  readonly rules: readonly RuleLine[] | undefined;
  readonly blocks: readonly PageBlock[];
}

/** In points: Word refuses wider and higher pages, so that those of larger sheets are smaller copies. */
const MAX_SIDE = 1584;

export function wordSheet(page: PageReading): WordSheet {
  const { width, height, lines, rules } = page;
  // What stands on a page is found at its own size, for which the measures of tables are made.
  const blocks = pageBlocks(page);
  const scale = Math.min(1, MAX_SIDE / Math.max(width, height));
  if (scale === 1) return { width, height, lines, rules, blocks };
  return {
    width: width * scale,
    height: height * scale,
    lines: scaledLines(lines, scale),
    rules: rules?.map((rule) => scaledRule(rule, scale)),
    blocks: blocks.map((block) =>
      "lines" in block
        ? { lines: scaledLines(block.lines, scale) }
        : { table: scaledTable(block.table, scale), title: block.title && scaledLines([block.title], scale)[0] },
    ),
  };
}

function scaledLines(lines: readonly RecordedLine[], scale: number): RecordedLine[] {
  return lines.map((line) => ({
    ...line,
    x: line.x * scale,
    top: line.top * scale,
    size: line.size * scale,
    items: line.items.map((piece) => ({ ...piece, x: piece.x * scale, w: piece.w * scale })),
  }));
}

function scaledRule({ x1, y1, x2, y2, w, ...look }: RuleLine, scale: number): RuleLine {
  return { ...look, x1: x1 * scale, y1: y1 * scale, x2: x2 * scale, y2: y2 * scale, w: w * scale };
}

function scaledTable({ lefts, tops, cells }: RuledTable, scale: number): RuledTable {
  return {
    lefts: lefts.map((left) => left * scale),
    tops: tops.map((top) => top * scale),
    cells: cells.map((cell) => ({
      ...cell,
      lines: scaledLines(cell.lines, scale),
      looks: cell.looks.map((look) => look && { ...look, w: look.w * scale }),
    })),
  };
}
