import { withoutFieldNames } from "@app/model/sheets/title-blocks/titleFields";
import type { PageNumber } from "@quorvel/core/pageCounting";
import {
  type LabelNumbering,
  type LabelRange,
  type LabelStyle,
  labelsByPage,
} from "@quorvel/editing/pages/sequence/labelTexts";
import { setLabelRange } from "@quorvel/editing/pages/sequence/pageLabels";

const MAX_TEXT = 60;

export const LABEL_STYLE_CHOICES: readonly { readonly value: LabelStyle; readonly label: string }[] = [
  { value: "decimal", label: "1, 2, 3" },
  { value: "roman-lower", label: "i, ii, iii" },
  { value: "roman-upper", label: "I, II, III" },
  { value: "letters-lower", label: "a, b, c" },
  { value: "letters-upper", label: "A, B, C" },
  { value: "none", label: "Prefix only" },
];

/** What the labels of a drawing are worked out from. */
export interface KnownLabels {
  readonly ranges: readonly LabelRange[];
  readonly count: number;
}

/** The numbering that runs through all these pages; null without one, and where they only have the numbers of their places. */
export function presentNumbering({ ranges, count }: KnownLabels, pages: readonly PageNumber[]): LabelNumbering | null {
  const labels = labelsByPage(count, ranges);
  const [first, ...others] = pages.map((page) => labels[page - 1]);
  if (!first) return null;
  const { style, prefix, number } = first;
  const goesOn = others.every(
    (label, index) =>
      label?.style === style && label.prefix === prefix && (style === "none" || label.number === number + index + 1),
  );
  return goesOn ? { style, prefix, first: number } : null;
}

/** Numbers the pages one after the other, also where others stand between them. */
export function numberedPages(
  { ranges, count }: KnownLabels,
  pages: readonly PageNumber[],
  { style, prefix, first }: LabelNumbering,
): LabelRange[] {
  let numbered = [...ranges];
  for (let at = 0; at < pages.length; ) {
    let end = at;
    while (pages[end + 1] === pages[end]! + 1) end++;
    const numbering = { style, prefix, first: first + at };
    numbered = setLabelRange(numbered, count, pages[at]! - 1, pages[end]! - 1, numbering);
    at = end + 1;
  }
  return numbered;
}

/** What a page is called by the text in a box on it; empty where nothing there says so. */
export function labelInText(text: string): string {
  const label = withoutFieldNames(text.replace(/\s+/g, " ").trim());
  return [...label].slice(0, MAX_TEXT).join("");
}

/** Gives each page the label that was read on it. One without keeps what it has. */
export function labelledByTexts(
  { ranges, count }: KnownLabels,
  pages: readonly PageNumber[],
  texts: readonly string[],
): LabelRange[] {
  return pages.reduce<LabelRange[]>(
    (labelled, page, index) => {
      const prefix = labelInText(texts[index] ?? "");
      if (!prefix) return labelled;
      return setLabelRange(labelled, count, page - 1, page - 1, { style: "none", prefix, first: 1 });
    },
    [...ranges],
  );
}

/** The number that a typed text stands for, 1 where it stands for none. */
export function firstNumber(typed: string): number {
  const number = Math.round(Number(typed));
  return Number.isFinite(number) ? Math.max(1, number) : 1;
}
