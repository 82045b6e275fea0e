import type { ContentUnit } from "./contentUnits";

/** What kind of block some content makes, before it has ids. */
export interface UnitBlock {
  readonly type: "P" | "H1" | "H2" | "H3" | "L" | "Table" | "Figure";
  readonly units: readonly ContentUnit[];
  /** Of a table. */
  readonly rows?: readonly (readonly ContentUnit[])[];
}

/** How far apart the baselines of one line may lie, and the edges of one column. */
const LINE_TOLERANCE = 2;
const COLUMN_TOLERANCE = 4;
const SIZE_TOLERANCE = 0.25;
const MAX_HEADING = 200;
/** A heading against the text below it. */
const HEADING_SCALE = 1.15;
const USUAL_SIZE = 10;

/** A bullet or a number with its dot or bracket. Other readers of lists have patterns of their own, each for its purpose. */
const LIST_MARKER = /^\s*(?:[\u2022\u2023\u25CF\u25E6\u2043\u25AA\u2013*-]|\(?(?:\d{1,3}|[A-Za-z])[.)])\s+\S/;

const rounded = (size: number) => Math.round(size * 2) / 2;
const textsOf = (units: readonly ContentUnit[]) => units.filter(({ kind }) => kind === "text");

/** The size of most of the text. */
export function bodyTextSize(units: readonly ContentUnit[]): number {
  const lengths = new Map<number, number>();
  for (const { size, text } of textsOf(units)) {
    lengths.set(rounded(size), (lengths.get(rounded(size)) ?? 0) + text.length);
  }
  let body = USUAL_SIZE;
  let most = 0;
  for (const [size, length] of lengths) if (length > most) [body, most] = [size, length];
  return body;
}

/** The sizes of a document's headings, the largest first. */
export function headingSizes(units: readonly ContentUnit[], body: number): number[] {
  const sizes = textsOf(units).filter(({ size, text }) => size >= HEADING_SCALE * body && text.length <= MAX_HEADING);
  return [...new Set(sizes.map(({ size }) => rounded(size)))].sort((a, b) => b - a);
}

/** The blocks of a page in reading order. */
export function classifyBlocks(
  units: readonly ContentUnit[],
  sizes: readonly number[],
  body: number,
): readonly UnitBlock[] {
  const lines = linesOf(textsOf(units));
  const blocks: UnitBlock[] = [];
  for (let index = 0; index < lines.length; ) {
    const rows = tableAt(lines, index);
    if (rows.length > 1) {
      blocks.push({ type: "Table", units: rows.flat(), rows });
      index += rows.length;
      continue;
    }
    for (const unit of lines[index]) {
      const type = typeOf(unit, sizes, body);
      const last = blocks.at(-1);
      if (type === "L" && last?.type === "L") blocks[blocks.length - 1] = { type, units: [...last.units, unit] };
      else blocks.push({ type, units: [unit] });
    }
    index++;
  }
  for (const figure of units) if (figure.kind === "figure") insertFigure(blocks, figure);
  return blocks;
}

/** From the top of the page down, each from left to right. */
function linesOf(units: readonly ContentUnit[]): ContentUnit[][] {
  const lines: ContentUnit[][] = [];
  for (const unit of [...units].sort((a, b) => b.box.y1 - a.box.y1)) {
    const line = lines.at(-1);
    if (line && Math.abs(line[0].box.y1 - unit.box.y1) <= LINE_TOLERANCE) line.push(unit);
    else lines.push([unit]);
  }
  for (const line of lines) line.sort((a, b) => a.box.x1 - b.box.x1);
  return lines;
}

/** The lines from one on whose columns are the same. */
function tableAt(lines: readonly ContentUnit[][], index: number): ContentUnit[][] {
  const first = lines[index];
  const rows = [first];
  if (first.length < 2) return rows;
  const isNear = (a: number, b: number) => Math.abs(a - b) <= COLUMN_TOLERANCE;
  const matches = (line: readonly ContentUnit[] | undefined) =>
    line?.length === first.length &&
    line.every(({ box }, column) => isNear(box.x1, first[column].box.x1) || isNear(box.x2, first[column].box.x2));
  for (let next = index + 1; matches(lines[next]); next++) rows.push(lines[next]);
  return rows;
}

function typeOf({ size, text }: ContentUnit, sizes: readonly number[], body: number): UnitBlock["type"] {
  if (text.length <= MAX_HEADING && size >= HEADING_SCALE * body) {
    const level = sizes.findIndex((heading) => Math.abs(heading - size) <= SIZE_TOLERANCE);
    if (level >= 0) return (["H1", "H2", "H3"] as const)[Math.min(level, 2)];
  }
  return LIST_MARKER.test(text) ? "L" : "P";
}

/** Before the first block that lies below its upper edge. */
function insertFigure(blocks: UnitBlock[], figure: ContentUnit): void {
  const below = blocks.findIndex(({ units }) => units[0].box.y2 < figure.box.y2);
  blocks.splice(below < 0 ? blocks.length : below, 0, { type: "Figure", units: [figure] });
}
