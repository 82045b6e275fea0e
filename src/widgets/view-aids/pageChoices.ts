import type { Point, Size } from "@quorvel/core/geometry/geometry";

/** Pages as dialogs let people choose them, and pages stacked into one. */

export type PageChoice = "current" | "odd" | "even" | "pages";

interface PageChoiceInput {
  /** From 1. */
  readonly currentPage: number;
  readonly pageCount: number;
  /** Read for the choice "pages" alone. */
  readonly typed: string;
}

/** The chosen pages, ascending from 1, or the sentence that says what is wrong. */
export function parsePageChoice(
  choice: PageChoice,
  { currentPage, pageCount, typed }: PageChoiceInput,
): { readonly pages: readonly number[] } | { readonly message: string } {
  if (pageCount < 1) return { message: "The drawing has no pages." };
  switch (choice) {
    case "current":
      return { pages: [Math.min(Math.max(currentPage, 1), pageCount)] };
    case "odd":
      return { pages: span(1, pageCount).filter((page) => page % 2 === 1) };
    case "even":
      if (pageCount === 1) return { message: "The drawing has only one page." };
      return { pages: span(1, pageCount).filter((page) => page % 2 === 0) };
    case "pages":
      return typedPages(typed, pageCount);
  }
}

function typedPages(typed: string, pageCount: number): { pages: number[] } | { message: string } {
  const parts = typed
    .split(",")
    .map((part) => part.trim())
    .filter(Boolean);
  if (parts.length === 0) return { message: "Type the pages, for example 1-3, 5." };
  const pages = new Set<number>();
  for (const part of parts) {
    const [, first = "", hyphen, last = ""] = /^(\d*)\s*(-?)\s*(\d*)$/.exec(part) ?? [];
    const isPage = hyphen === "" && /^\d+$/.test(part);
    if (!isPage && (hyphen !== "-" || !(first || last))) return { message: `"${part}" is not a page or a range.` };
    const from = first ? Number(first) : 1;
    const to = isPage ? from : last ? Number(last) : pageCount;
    if (from < 1 || to > pageCount || from > to) return { message: `Pages run from 1 to ${pageCount}.` };
    for (const page of span(from, to)) pages.add(page);
  }
  return { pages: [...pages].sort((a, b) => a - b) };
}

function span(from: number, to: number): number[] {
  return Array.from({ length: to - from + 1 }, (_, index) => from + index);
}

/** The longest side of a PDF page, in its own units. */
const MAX_PAGE_SIDE = 14400;
const MAX_USER_UNIT = 10;
const MAX_STACKED_PAGES = 200;

export interface LongPageStack extends Size {
  /** `width` and `height` are in units of so many points. */
  readonly userUnit: number;
  /** The lower left corner of each page, in points. */
  readonly at: readonly Point[];
  readonly realWidth: number;
  readonly realHeight: number;
}

/** Lays pages under each other on one long page, or says why that can't be. All sizes given are in points. */
export function checkLongPageStack(pages: readonly Size[]): LongPageStack | { readonly message: string } {
  if (pages.length === 0) return { message: "Choose at least one page" };
  if (pages.length > MAX_STACKED_PAGES) return { message: `At most ${MAX_STACKED_PAGES} pages can be stacked` };
  const realWidth = Math.max(...pages.map(({ width }) => width));
  const realHeight = pages.reduce((sum, { height }) => sum + height, 0);
  const userUnit = Math.max(1, Math.ceil(Math.max(realWidth, realHeight) / MAX_PAGE_SIDE));
  if (userUnit > MAX_USER_UNIT) {
    const limit = (MAX_PAGE_SIDE * MAX_USER_UNIT).toLocaleString("en-GB");
    return { message: `The pages are too long to stack: the page would be over ${limit} points` };
  }
  let top = realHeight;
  const at = pages.map(({ width, height }) => {
    const corner = { x: (realWidth - width) / 2, y: top - height };
    top = corner.y;
    return corner;
  });
  return { width: realWidth / userUnit, height: realHeight / userUnit, userUnit, at, realWidth, realHeight };
}
