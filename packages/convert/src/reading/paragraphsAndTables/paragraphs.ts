import { clamp } from "@quorvel/core/geometry/numbers";
import { groupBy } from "@quorvel/core/groupBy";
import { groupParagraphs } from "@quorvel/text/page-text/reading-order/paragraphs";
import type { PageReading, RecordedLine } from "../pageRecord";
import { isTableLine, recordedLineText } from "./cells";

/** Lines that belong together: a paragraph, the rows of a table, or a title. */
export type LineGroup = readonly RecordedLine[];

/** Shares of the text's size. */
const TABLE_GAP_SHARE = 2.5;
const MAX_SIZE_CHANGE = 0.3;
const DESCENT_SHARE = 0.2;
const PLAIN_PITCH_SHARE = 1.2;
const MAX_PITCH_SHARE = 4;

/** A title within a table is so much larger than the lines beside it, or has so much more room above it. */
const MID_TITLE_SHARE = 1.15;
const SPACED_TITLE_SHARE = 1.6;

/** In points. */
const MAX_TOP = 100_000;
const MAX_GAP = 5000;
const SIZE_LIMITS = [1, 1000] as const;
const SIZE_UNTOLD = 10;

/** The lines of a page, from the top. */
export function paragraphs({ height, lines }: Pick<PageReading, "height" | "lines">): RecordedLine[][] {
  const sorted = lines.filter((line) => recordedLineText(line) !== "").sort((a, b) => a.top - b.top || a.x - b.x);
  const numbers = groupParagraphs(
    sorted.map(({ top, x, size, items }) => ({
      base: height - top,
      lo: x,
      hi: items.reduce((right, item) => Math.max(right, item.x + item.w), 0),
      height: size,
      group: 0,
    })),
  );
  const byNumber = groupBy(sorted.keys(), (index) => numbers[index]);
  return [...byNumber].sort(([a], [b]) => a - b).map(([, members]) => members.map((index) => sorted[index]));
}

/** Paragraphs, with the parts of a table joined. */
export function tableParagraphs(page: Pick<PageReading, "height" | "lines">): RecordedLine[][] {
  const groups: RecordedLine[][] = [];
  for (const paragraph of paragraphs(page)) {
    const previous = groups.at(-1);
    if (previous && isSameTable(previous, paragraph)) previous.push(...paragraph);
    else groups.push([...paragraph]);
  }
  return groups;
}

function isSameTable(above: LineGroup, below: LineGroup): boolean {
  const [last, first] = [above.at(-1)!, below[0]];
  const gap = first.top - last.top;
  return (
    gap > 0 &&
    gap <= TABLE_GAP_SHARE * last.size &&
    Math.abs(first.size - last.size) <= MAX_SIZE_CHANGE * last.size &&
    above.some(isTableLine) &&
    below.some(isTableLine)
  );
}

/** Titles above and within tables become groups of their own. */
export function splitTitles(groups: readonly LineGroup[]): LineGroup[] {
  return groups.flatMap((group) => {
    const first = group.findIndex(isTableLine);
    const table = group.slice(first);
    const isTitled =
      first > 0 &&
      table.filter(isTableLine).length >= 2 &&
      group.slice(0, first).every(({ top }) => top < group[first].top);
    return isTitled ? [group.slice(0, first), ...splitMiddle(table)] : splitMiddle(group);
  });
}

/** Cuts a table at the titles within it. */
function splitMiddle(lines: LineGroup): LineGroup[] {
  const inTable = lines.map(isTableLine);
  const countRows = (from: number, to?: number) => inTable.slice(from, to).filter(Boolean).length;
  const pieces: LineGroup[] = [];
  let start = 0;
  let rowsBefore = Number(inTable[0]);
  let rowsAfter = countRows(1);
  for (let k = 1; k < lines.length - 1; k++) {
    if (inTable[k]) {
      rowsBefore++;
      rowsAfter--;
    } else if (rowsBefore >= 2 && rowsAfter >= 2 && isMiddleTitle(lines, inTable, k)) {
      pieces.push(lines.slice(start, k), [lines[k]]);
      start = k + 1;
      rowsBefore = 0;
    }
  }
  return [...pieces, lines.slice(start)];
}

function isMiddleTitle(lines: LineGroup, inTable: readonly boolean[], k: number): boolean {
  const [above, title, below] = lines.slice(k - 1, k + 2);
  if (![title.size, title.top].every(Number.isFinite) || !(above.top < title.top && title.top < below.top))
    return false;
  if (title.size >= MID_TITLE_SHARE * above.size && title.size >= MID_TITLE_SHARE * below.size) return true;
  if (k < 2 || k > lines.length - 3 || ![k - 2, k - 1, k + 1, k + 2].every((index) => inTable[index])) return false;
  const pitch = Math.min(above.top - lines[k - 2].top, lines[k + 2].top - below.top);
  return pitch > 0 && title.top - above.top >= SPACED_TITLE_SHARE * pitch;
}

export interface GroupSpacing {
  /** Room above the group. */
  readonly before: number;
  /** From line to line. */
  readonly line: number;
  /** What there is more above each line after the first. */
  readonly rowBefore: readonly number[];
}

/** In points. */
export interface Spacing {
  readonly top: number;
  readonly items: readonly GroupSpacing[];
}

/** How the groups have to stand under each other to keep their heights on the page. */
export function paragraphSpacing(groups: readonly LineGroup[]): Spacing {
  const items: GroupSpacing[] = [];
  let top = 0;
  for (const [index, group] of groups.entries()) {
    const first = group[0];
    const size = sizeOf(first);
    const line = pitchOf(group, size);
    const last = groups[index - 1]?.at(-1);
    const before = last ? first.top - last.top - line + DESCENT_SHARE * (size - sizeOf(groups[index - 1][0])) : 0;
    if (!last) top = clamp(finiteOr(first.top, 0) - line + DESCENT_SHARE * size, 0, MAX_TOP);
    const rowBefore = group
      .slice(1)
      .map((row, above) => clamp(finiteOr(row.top - group[above].top, line) - line, 0, MAX_GAP));
    items.push({ before: clamp(finiteOr(before, 0), 0, MAX_GAP), line, rowBefore });
  }
  return { top, items };
}

function sizeOf({ size }: RecordedLine): number {
  return clamp(finiteOr(size, SIZE_UNTOLD), ...SIZE_LIMITS);
}

function pitchOf(group: LineGroup, size: number): number {
  const gaps = group.slice(1).map(({ top }, above) => top - group[above].top);
  return Math.min(MAX_PITCH_SHARE * size, Math.max(size, medianGap(gaps) ?? PLAIN_PITCH_SHARE * size));
}

/** The middle one of those above zero; null without any. */
export function medianGap(gaps: readonly number[]): number | null {
  const sorted = gaps.filter((gap) => gap > 0).sort((a, b) => a - b);
  return sorted[Math.floor(sorted.length / 2)] ?? null;
}

function finiteOr(value: number, otherwise: number): number {
  return Number.isFinite(value) ? value : otherwise;
}
