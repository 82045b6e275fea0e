/** The texts of page labels, for whoever has their ranges: reading those takes the object library. */

import { romanNumber } from "@quorvel/core/romanNumber";

export type LabelStyle = "decimal" | "roman-upper" | "roman-lower" | "letters-upper" | "letters-lower" | "none";

/** How the pages of a range are numbered. */
export interface LabelNumbering {
  readonly style: LabelStyle;
  /** Stands before the number. */
  readonly prefix: string;
  /** The number of the first page, 1 or more. */
  readonly first: number;
}

export interface LabelRange extends LabelNumbering {
  /** The first page of the range. */
  readonly start: number;
}

/** A page's own label: `number` is the one that it shows. Null stands for a page before any range. */
export type PageLabel = { readonly style: LabelStyle; readonly prefix: string; readonly number: number } | null;

/** Roman and letter labels grow with their number; above this one they are written in digits. */
const MAX_STYLED_LABEL_NUMBER = 100_000;

export function formatLabelNumber(style: LabelStyle, number: number): string {
  if (style === "none") return "";
  if (style === "decimal" || !(number <= MAX_STYLED_LABEL_NUMBER)) return `${number}`;
  const text = style.startsWith("roman") ? romanNumber(number) : letterNumber(number);
  return style.endsWith("lower") ? text.toLowerCase() : text;
}

/** A to Z, then AA to ZZ, which are the same letter twice, and so on. */
function letterNumber(number: number): string {
  const letter = String.fromCharCode("A".charCodeAt(0) + ((number - 1) % 26));
  return letter.repeat(Math.floor((number - 1) / 26) + 1);
}

/** The label of every page. */
export function pageLabels(pageCount: number, ranges: readonly LabelRange[]): string[] {
  return labelsByPage(pageCount, ranges).map((label, page) => (label ? labelText(label) : `${page + 1}`));
}

export function labelText({ style, prefix, number }: NonNullable<PageLabel>): string {
  return prefix + formatLabelNumber(style, number);
}

/** Whether any label says more than the page's number. */
export function hasCustomLabels(labels: readonly string[]): boolean {
  return labels.some((label, page) => label !== `${page + 1}`);
}

/** Of several ranges with one start the last one counts. */
export function normalised(ranges: readonly LabelRange[]): LabelRange[] {
  return [...new Map(ranges.map((range) => [range.start, range])).values()].sort((a, b) => a.start - b.start);
}

export function labelsByPage(pageCount: number, ranges: readonly LabelRange[]): PageLabel[] {
  const labels = Array.from({ length: pageCount }, (): PageLabel => null);
  const sorted = normalised(ranges);
  for (const [index, { start, style, prefix, first }] of sorted.entries()) {
    const end = Math.min(sorted[index + 1]?.start ?? pageCount, pageCount);
    for (let page = Math.max(start, 0); page < end; page++)
      labels[page] = { style, prefix, number: first + page - start };
  }
  return labels;
}
