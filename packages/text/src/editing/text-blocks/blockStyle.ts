/** What the lines of a paragraph tell about its style. */
import { transformPoint } from "@quorvel/core/geometry/matrix";
import type { TextObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { parseFontName } from "../textFaces/documentFonts";
import type { Frame } from "./textFrames";
import { lineText, type TextBlockLine } from "./textLines";
import { splitAt } from "./textParagraphs";

const SAME_EDGE = 0.3;
const SAME_FIGURE_EDGE = 0.05;

export function standardFamilyOf(baseFont: string): string {
  const name = baseFont.toLowerCase();
  if (/times|serif|roman/.test(name) && !name.includes("sans")) return "Times";
  return /courier|mono/.test(name) ? "Courier" : "Helvetica";
}

const STANDARD_FAMILY = /^(Helvetica|Arial|Times|Courier|Symbol|ZapfDingbats)/;

/** As a text style names it. */
export function blockFamilyOf({ baseFont, standardFont }: TextObject, documentFamilies: ReadonlySet<string>): string {
  const named = standardFont ? STANDARD_FAMILY.exec(baseFont)?.[1] : undefined;
  if (named) return `std:${named === "Arial" ? "Helvetica" : named}`;
  const { family } = parseFontName(baseFont);
  return documentFamilies.has(family) ? `doc:${family}` : `std:${standardFamilyOf(baseFont)}`;
}

function spread(values: readonly number[]): number {
  return Math.max(...values) - Math.min(...values);
}

/** By the edges that are most alike. */
export function alignmentOf(lines: readonly TextBlockLine[]): TextStyle["align"] {
  if (lines.length === 1) return "left";
  const left = spread(lines.map((line) => line.left));
  const right = spread(lines.map(({ inkRight }) => inkRight));
  const centre = spread(lines.map((line) => (line.left + line.inkRight) / 2));
  const room = SAME_EDGE * lines[0].size;
  if (left <= room && left <= centre && left <= right) return "left";
  if (centre <= room && centre <= right) return "centre";
  return right <= room ? "right" : "left";
}

/** As shares of the size. */
const BLANK = 0.25;
const WORD_GAP = 0.15;

const inkWidth = ({ left, inkRight }: TextBlockLine) => inkRight - left;

/**
 * Whether centred lines end where their author wanted it, as those of a room's label do: the next word would have had room.
 * At a left edge such lines are parted already.
 */
export function areOwnLines(lines: readonly TextBlockLine[], align: TextStyle["align"], frame: Frame): boolean {
  const isParted = lines.slice(0, -1).some((line) => /-\s*$/.test(lineText(line)));
  if (align !== "centre" || lines[0].invisible || isParted) return false;
  const widest = Math.max(...lines.map(inkWidth));
  return lines.slice(1).some((next, index) => {
    return inkWidth(lines[index]) + BLANK * next.size + firstWordWidth(next, frame) <= widest;
  });
}

function firstWordWidth({ runs, left, size }: TextBlockLine, { toFrame }: Frame): number {
  let end = left;
  for (const { unicode, quad } of runs.flatMap(({ glyphs }) => glyphs)) {
    const [start, next] = [quad[0], quad[1]].map((corner) => transformPoint(toFrame, corner).x);
    if (end > left && (unicode?.trim() === "" || start - end > WORD_GAP * size)) break;
    if (unicode?.trim() !== "") end = next;
  }
  return end - left;
}

const FIGURE = /^(?=.*\d)[\d\s.,%+\-\u2212\p{Sc}]+$/u;
/** From one row of a table to the next, as a share of the size. */
const ROW_STEP = 4;

/** Figures of a column that ends at one edge, as sums do: they keep that edge when they change. */
export function figuresAtRightEdge(lines: readonly TextBlockLine[]): ReadonlySet<TextBlockLine> {
  const figures = lines.filter((line) => FIGURE.test(lineText(line).trim()));
  const atLeft = new Set(columnsAtEdge(figures, "left", "inkRight"));
  const atRight = columnsAtEdge(figures, "inkRight", "left");
  return new Set(atRight.filter((line) => !atLeft.has(line)));
}

type Edge = "left" | "inkRight";

/** Lines below each other that share an edge while their other edges differ. */
function columnsAtEdge(lines: readonly TextBlockLine[], edge: Edge, other: Edge): TextBlockLine[] {
  const isColumn = (column: readonly TextBlockLine[]) =>
    spread(column.map((line) => line[other])) > SAME_EDGE * column[0].size;
  const sorted = lines.toSorted((a, b) => a[edge] - b[edge]);
  return splitAt(sorted, (at) => sorted[at][edge] - sorted[at - 1][edge] >= SAME_FIGURE_EDGE * sorted[at].size)
    .map((column) => column.sort((a, b) => b.baseline - a.baseline))
    .flatMap((column) =>
      splitAt(column, (at) => column[at - 1].baseline - column[at].baseline >= ROW_STEP * column[at].size),
    )
    .filter(isColumn)
    .flat();
}

/** How much wider the blanks of a line are than the font's, as a share of the size; null for a line without any. */
function spaceExcess({ runs, size }: TextBlockLine): number | null {
  let [gaps, excess] = [0, 0];
  for (const [index, { run, right }] of runs.entries()) {
    gaps += run.spaceGaps ?? 0;
    excess += (run.spaceExtra ?? 0) * (run.spaceGaps ?? 0);
    // Some programs set each word in its place, with its blank.
    const next = runs[index + 1];
    if (next && (run.text.endsWith(" ") || next.run.text.startsWith(" "))) excess += (next.left - right) / size;
  }
  return gaps === 0 ? null : excess / gaps;
}

export function isJustified(lines: readonly TextBlockLine[]): boolean {
  if (lines.length < 2) return false;
  const { size } = lines[0];
  const full = lines.slice(0, -1);
  const last = lines[lines.length - 1];
  const right = Math.max(...full.map(({ inkRight }) => inkRight));
  // The first line may be indented.
  const lefts = lines.slice(lines.length > 2 && lines[0].left > lines[1].left ? 1 : 0).map(({ left }) => left);
  if (spread(lefts) > 0.3 * size || last.inkRight > right + 0.1 * size) return false;
  const rightSpread = spread(full.map(({ inkRight }) => inkRight));
  if (lines.length >= 4) return rightSpread <= 0.2 * size;
  if (rightSpread > 0.1 * size) return false;
  const excesses = full.map(spaceExcess).filter((excess) => excess !== null);
  const most = Math.max(...excesses);
  const end = spaceExcess(last);
  const isSpread = excesses.length === full.length && Math.min(...excesses) >= -0.02 && most >= 0.05;
  return isSpread && (end === null || end < 0.05 || end < most / 2);
}
