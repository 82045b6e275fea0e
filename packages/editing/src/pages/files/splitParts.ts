/** Which pages go into which part. Pages are counted from 0. */
import { PagesError } from "../frame/pagesError";
import type { OutlineItem } from "../navigation/outlines/outlineItem";
import { parsePageRange } from "../sequence/pageRanges";

/**
 * Several error sentences spell these numbers out as words or figures, so a changed limit needs
 * its sentence changed too.
 */
export const SPLIT_LIMITS = {
  fileBytes: 1_073_741_824,
  parts: 500,
  pages: 5000,
  /** Files that are made to find out how large they are. */
  trials: 4000,
} as const;

/**
 * The name becomes the title of the part, and the order of the pages is the order in the file.
 */
export interface PageGroup {
  readonly name: string;
  readonly pages: readonly number[];
}

/** The pages of a part, and what it is called if it has a name of its own. */
export interface PartPages {
  readonly pages: readonly number[];
  /**
   * Null leads to a numbered name.
   */
  readonly title: string | null;
}

const MAX_RANGES_CHARACTERS = 20_000;
/**
 * Shortens a group's name in an error sentence only; the title keeps its full length.
 */
const MAX_NAME_CHARACTERS = 60;

/**
 * Only makes the error. The callers throw it, so the compiler sees that the code ends there.
 */
const refused = (sentence: string) => new PagesError("range", sentence);

function checkCount(parts: number): void {
  if (parts > SPLIT_LIMITS.parts) throw refused(`That makes ${parts} parts; at most 500.`);
}

/**
 * The end is not included: 2 and 5 give 2, 3, 4.
 */
function run(first: number, end: number): number[] {
  return Array.from({ length: end - first }, (_, index) => first + index);
}

/**
 * Five pages with 2 in each part give 0-1, 2-3 and 4; the last part takes what is left.
 */
export function splitEvery(pageCount: number, every: number): number[][] {
  if (!Number.isInteger(every) || every < 1) {
    throw refused("The number of pages must be a whole number of 1 or more.");
  }
  const count = Math.ceil(pageCount / every);
  // Comes before the lists are made, so a request for too many parts costs nothing.
  checkCount(count);
  return Array.from({ length: count }, (_, part) => run(part * every, Math.min((part + 1) * every, pageCount)));
}

/**
 * Each piece becomes a part of its own, in the order typed. The text is cut at commas and
 * semicolons first, so a label that holds one of them can't be named here.
 */
export function parseSplitRanges(text: string, pageCount: number, labels: readonly string[] = []): number[][] {
  if (text.length > MAX_RANGES_CHARACTERS) throw refused("The page ranges are too long.");
  const pieces = text
    .split(/[,;]/)
    .map((piece) => piece.trim())
    .filter((piece) => piece !== "");
  if (pieces.length === 0) throw refused("Type the page ranges, for example 1-3, 4, 5-9.");
  if (pieces.length > SPLIT_LIMITS.parts) throw refused("At most 500 parts.");
  return pieces.map((piece) => {
    const { pages, invalid } = parsePageRange(piece, pageCount, labels);
    // One bad bit refuses the whole request; pages are never left out silently.
    if (invalid.length === 0 && pages.length > 0) return [...pages];
    throw refused(`"${piece}" is not a page range in this document (it has ${pageCount} pages).`);
  });
}

/** One part from each top-level bookmark to the next. What lies before the first one has no title. */
export function splitByBookmarks(bookmarks: readonly OutlineItem[], pageCount: number): PartPages[] {
  const titles = new Map<number, string>();
  for (const { dest, title } of bookmarks) {
    // The first of several bookmarks to the same page gives the title. Those without a target in
    // the document are passed over, and children aren't looked at.
    if (dest && dest.page < pageCount && !titles.has(dest.page)) titles.set(dest.page, title);
  }
  if (titles.size === 0) {
    throw new PagesError("not-found", "The document has no top-level bookmarks that go to a page.");
  }
  // Bookmarks needn't be in page order, and without the comparison 10 would sort before 2.
  const starts = [...titles.keys()].sort((a, b) => a - b);
  // Gives the pages before the first bookmark a part. Starts 1 and 3 in five pages become 0, 1, 3
  // and so the parts 0, 1-2 and 3-4.
  if (starts[0] > 0) starts.unshift(0);
  checkCount(starts.length);
  return starts.map((start, index) => ({
    pages: run(start, starts[index + 1] ?? pageCount),
    title: titles.get(start) ?? null,
  }));
}

/**
 * Groups may share pages, and pages in no group are left out.
 */
export function splitByGroups(groups: readonly PageGroup[], pageCount: number): PartPages[] {
  if (groups.length === 0) throw new PagesError("no-pages", "There is no group of pages to save.");
  if (groups.length > SPLIT_LIMITS.parts) throw refused("At most 500 parts.");
  return groups.map(({ name, pages }) => {
    if (pages.length === 0) {
      throw new PagesError("no-pages", `The group "${name.slice(0, MAX_NAME_CHARACTERS)}" has no pages.`);
    }
    // Written as a negated check so that fractions and NaN are caught as well.
    const missing = pages.find((page) => !(Number.isInteger(page) && page >= 0 && page < pageCount));
    if (missing !== undefined) throw refused(`Page ${missing + 1} is not in this document (it has ${pageCount}).`);
    // A page counts once, at its first place: 3, 1, 3 becomes 3, 1.
    return { pages: [...new Set(pages)], title: name };
  });
}

/** The bookmarks of a part: those that lead to its pages or out of the document, below the headings that they had. */
export function outlineForPart(bookmarks: readonly OutlineItem[], pages: readonly number[]): OutlineItem[] {
  const places = new Map(pages.map((page, place) => [page, place]));
  // The top level counts as having a parent that stays, so web bookmarks there are kept in each
  // part.
  return itemsForPart(bookmarks, places, true);
}

/**
 * Works from the top down for what leads out and from the bottom up for headings: children are
 * told whether their parent stays, and a parent is kept if a child is left.
 */
function itemsForPart(
  items: readonly OutlineItem[],
  places: ReadonlyMap<number, number>,
  parentStays: boolean,
): OutlineItem[] {
  return items.flatMap((item) => {
    const place = item.dest ? places.get(item.dest.page) : undefined;
    const leadsOut = !item.dest && (item.uri !== null || item.keptAction !== undefined);
    const stays = place !== undefined || (leadsOut && parentStays);
    const children = item.children.length > 0 ? itemsForPart(item.children, places, stays) : [];
    // A heading whose own page is elsewhere stays as long as something below it does.
    if (!stays && children.length === 0) return [];
    const { nameUsed, ...rest } = item;
    const dest = item.dest && place !== undefined ? { ...item.dest, page: place } : null;
    // A heading that is kept just for its children loses its link out, and its page too if that
    // isn't in the part.
    const outside = leadsOut && stays ? {} : { uri: null, otherAction: false, keptAction: undefined };
    return [{ ...rest, ...outside, dest, ...(dest && nameUsed && { nameUsed }), source: null, children }];
  });
}
