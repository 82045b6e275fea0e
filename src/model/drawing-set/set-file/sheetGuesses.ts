import { clamp } from "@quorvel/core/geometry/numbers";
import { groupBy } from "@quorvel/core/groupBy";
import { type PageIndex, type PageNumber, pageNumberOf } from "@quorvel/core/pageCounting";
import { isPaperSize, titleBlockWords, withoutPunctuation } from "../../sheets/sheetNumbers";
import type { SheetInfo } from "./setFile";
import { sheetInfo } from "./setFileFormat";
import { SET_MAX_PAGES } from "./setFileLimits";
import { cleanSetText } from "./setText";

const MAX_TITLE = 400;

/** A-101, M2.01, E101A. Stricter than `isSheetNumber` on purpose: here nobody has said yet that a number is due. */
const NUMBER = "[A-Z]{1,3}-?\\d{1,4}(?:[.-]\\d{1,3})?[A-Z]?";
const SHEET_NUMBER = new RegExp(`^${NUMBER}$`);
const NUMBER_AND_NAME = new RegExp(`^(${NUMBER})(?:\\s*[-:]\\s*|\\s+)(\\S.*)$`);
/** What is left of a file called "A-101 rev B" says nothing about the sheet. */
const ONLY_REVISION = /^rev(?:ision)?[.:_]?\s*[a-z\d]{1,3}$/i;

/** What drawing programs call a sheet that nobody has named. */
const UNNAMED = /^(?:model|layout ?\d*)$/i;

/** What a guess needs of a bookmark. */
export interface SheetBookmark {
  readonly title: string;
  /** Where it leads, and how it shows the page. */
  readonly dest: { readonly page: PageIndex; readonly fit?: string } | null;
  readonly children: readonly SheetBookmark[];
}

/**
 * Numbers from page labels, names (and missing numbers) from the first bookmark of each page. One with the number of the
 * page goes before: the first sheet of a chapter isn't called after that. Nor is a numbered one called after a file of
 * several sheets that was joined.
 */
export function sheetsFromPageLabels(
  pageCount: number,
  labels: readonly (string | null | undefined)[],
  outline: readonly SheetBookmark[],
): SheetInfo[] {
  const bookmarks = bookmarksByPage(outline);
  const files = new Set(outline.filter(isLikeJoinedFile));
  const sheets: SheetInfo[] = [];
  for (let page = 1; page <= clamp(pageCount, 0, SET_MAX_PAGES); page++) {
    const label = cleanSetText(labels[page - 1]);
    const number = label === String(page) ? "" : label;
    const gathersSheets = SHEET_NUMBER.test(number) && page < pageCount && !bookmarks.has(page + 1);
    const own = (bookmarks.get(page) ?? []).filter((bookmark) => {
      return !isOverItself(bookmark) && !(gathersSheets && files.has(bookmark));
    });
    const found = own.map(partsOf).filter(({ number, name }) => number || name);
    const title = found.find((parts) => number !== "" && parts.number === number) ?? found[0];
    const sheet = sheetInfo(page, number || (title?.number ?? ""), title?.name ?? "");
    if (sheet) sheets.push(sheet);
  }
  return sheets;
}

function bookmarksByPage(outline: readonly SheetBookmark[]): Map<PageNumber, SheetBookmark[]> {
  return groupBy(bookmarksInOrder(outline), ({ dest }) => dest && pageNumberOf(dest.page));
}

/** All of them, as they are read. Bookmarks of crafted files nest deeper than calls can. */
export function bookmarksInOrder(outline: readonly SheetBookmark[]): SheetBookmark[] {
  const bookmarks: SheetBookmark[] = [];
  const waiting = outline.toReversed();
  for (let bookmark = waiting.pop(); bookmark; bookmark = waiting.pop()) {
    bookmarks.push(bookmark);
    for (const child of bookmark.children.toReversed()) waiting.push(child);
  }
  return bookmarks;
}

/** Joining files makes a bookmark for each at the top, which shows the whole first page. */
function isLikeJoinedFile(bookmark: SheetBookmark): boolean {
  return bookmark.dest?.fit === "Fit" && partsOf(bookmark).number === "";
}

/** The one that gathers files which were inserted together is named after the first of them. */
function isOverItself(bookmark: SheetBookmark): boolean {
  const { number } = partsOf(bookmark);
  const isSame = (child: SheetBookmark) => child.dest?.page === bookmark.dest?.page && partsOf(child).number === number;
  return number !== "" && bookmark.children.some(isSame);
}

function partsOf({ title }: SheetBookmark) {
  return splitTitle(cleanSetText(title, MAX_TITLE));
}

function splitTitle(title: string): { readonly number: string; readonly name: string } {
  // "A-101-2" is a number as a whole, not A-101 with the name 2.
  const parts = SHEET_NUMBER.test(title) ? null : NUMBER_AND_NAME.exec(title);
  const name = parts?.[2] ?? title;
  const isName = !UNNAMED.test(name) && !(parts && ONLY_REVISION.test(name));
  return { number: parts?.[1] ?? "", name: isName ? name : "" };
}

/** The last sheet number of a title block's text, which is where it usually stands. */
export function sheetNumberInText(text: string): string | null {
  const words = titleBlockWords(text).map(withoutPunctuation);
  return words.findLast((word) => SHEET_NUMBER.test(word) && !isPaperSize(word)) ?? null;
}
