/**
 * Reads typed page ranges into page numbers, or gives a reason that can be shown when a piece
 * doesn't fit, and resolves a chosen scope to its pages.
 */
export type PageRanges =
  /** Ascending, each page once. */
  { readonly ok: true; readonly pages: readonly number[] } | { readonly ok: false; readonly reason: string };

export const pageScopeLabels = { page: "This page", all: "All pages", pages: "Pages" } as const;

export type PageScope = keyof typeof pageScopeLabels;

/** "3", "3-5", "3-" to the last page, "-5" from the first. */
const RANGE = /^(?=.*\d)(\d*)(-?)(\d*)$/;

/** Reads "1-3, 5"; pages count from 1. */
export function parsePageRanges(text: string, pageCount: number): PageRanges {
  const pieces = text.split(/[\s,;]+/).filter(Boolean);
  if (pieces.length === 0) return { ok: false, reason: "Type pages, e.g. 1-3, 5" };
  const pages = new Set<number>();
  for (const piece of pieces) {
    const [, first, dash, last] = RANGE.exec(piece) ?? [];
    // A match without a hyphen leaves an empty string here, so undefined means that the pattern
    // failed.
    if (dash === undefined) return { ok: false, reason: `"${piece}" is not a page or range` };
    const from = first === "" ? 1 : Number(first);
    const to = last === "" ? (dash ? pageCount : from) : Number(last);
    // Checking before the loop keeps it within the page count. "11-" of 10 pages has the bounds 11
    // and 10, so it is refused.
    if (Math.min(from, to) < 1 || Math.max(from, to) > pageCount) {
      return { ok: false, reason: `Pages run 1 to ${pageCount}` };
    }
    for (let page = Math.min(from, to); page <= Math.max(from, to); page++) pages.add(page);
  }
  // Without the comparer numbers would sort as text, with 10 before 2.
  return { ok: true, pages: [...pages].sort((a, b) => a - b) };
}

/** Null when the typed ranges can't be read. */
export function pagesForScope(
  scope: PageScope,
  currentPage: number,
  pageCount: number,
  text: string,
): readonly number[] | null {
  if (scope === "page") return [currentPage];
  if (scope === "all") return Array.from({ length: pageCount }, (_, index) => index + 1);
  const ranges = parsePageRanges(text, pageCount);
  return ranges.ok ? ranges.pages : null;
}
