/*
 * Resolves a page scope to page numbers and parses the text only for typed ranges. One bad piece
 * refuses the whole text with a reason, which pagesForScope reduces to null.
 */
import type { PageNumber } from "@quorvel/core/pageCounting";
import { type Refusal, refuse } from "../../refusal";

export type PageRanges =
  /** Ascending, each page once. */
  { readonly ok: true; readonly pages: readonly PageNumber[] } | Refusal;

export const pageScopeLabels = { page: "This page", all: "All pages", pages: "Pages" } as const;

export type PageScope = keyof typeof pageScopeLabels;

/** "3", "3-5", "3-" to the last page, "-5" from the first. */
const RANGE = /^(?=.*\d)(\d*)(-?)(\d*)$/;

/** Reads "1-3, 5". */
export function parsePageRanges(text: string, pageCount: number): PageRanges {
  // Spaces separate too, so "1 - 3" falls into three pieces and is refused at the lone hyphen.
  const pieces = text.split(/[\s,;]+/).filter(Boolean);
  if (pieces.length === 0) return refuse("Type pages, e.g. 1-3, 5");
  // Ranges may overlap: "1-3, 2-4" gives 1 to 4 once each.
  const pages = new Set<PageNumber>();
  for (const piece of pieces) {
    const [, first, dash, last] = RANGE.exec(piece) ?? [];
    if (dash === undefined) return refuse(`"${piece}" is not a page or range`);
    const from = first === "" ? 1 : Number(first);
    // An open end runs to the last page, while a single number ends where it starts: of 9 pages,
    // "7-" is 7 to 9.
    const to = last === "" ? (dash ? pageCount : from) : Number(last);
    if (Math.min(from, to) < 1 || Math.max(from, to) > pageCount) {
      return refuse(`Pages run 1 to ${pageCount}`);
    }
    for (let page = Math.min(from, to); page <= Math.max(from, to); page++) pages.add(page);
  }
  return { ok: true, pages: [...pages].sort((a, b) => a - b) };
}

/** Null when the typed ranges can't be read. */
export function pagesForScope(
  scope: PageScope,
  currentPage: PageNumber,
  pageCount: number,
  text: string,
): readonly PageNumber[] | null {
  if (scope === "page") return [currentPage];
  if (scope === "all") return Array.from({ length: pageCount }, (_, index) => index + 1);
  const ranges = parsePageRanges(text, pageCount);
  return ranges.ok ? ranges.pages : null;
}
