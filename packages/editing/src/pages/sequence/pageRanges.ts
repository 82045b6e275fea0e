/**
 * Page ranges as people type them: "1-3, 5, A-101-A-105, odd". A page's label is accepted wherever its number is. Texts
 * count pages from 1, everything else counts them from 0.
 */

import { withPlainHyphens } from "@quorvel/core/plainHyphens";

export interface TypedPages {
  /** Ascending, each page once. */
  readonly pages: readonly number[];
  /** The items that could not be read, as typed. */
  readonly invalid: readonly string[];
}

/** How much of a text is searched for ambiguous items while somebody types it. */
const MAX_CHECKED_CHARACTERS = 20_000;
const MAX_CHECKED_ITEMS = 1000;

const DIGITS = /^\d+$/;
const PARITY_FIRST = /^(odd|even)(?:\s+(.*))?$/is;
const PARITY_LAST = /^(.*\S)\s+(odd|even)$/is;

const wordOf = (text: string) => withPlainHyphens(text.trim()).toLowerCase();

/** What the words of a range text stand for in one document. */
class PageWords {
  readonly #labelled = new Map<string, number>();

  constructor(
    readonly pageCount: number,
    labels: readonly string[],
  ) {
    const words = labels.slice(0, pageCount).map(wordOf);
    const numbers = words.filter((word) => DIGITS.test(word));
    // As in a set that was combined of several drawings: there "3" is the third page, and no label.
    const isRepeated = new Set(numbers).size < numbers.length;
    for (const [index, word] of words.entries()) {
      const isLabel = word !== "" && !(isRepeated && DIGITS.test(word));
      if (isLabel && !this.#labelled.has(word)) this.#labelled.set(word, index);
    }
  }

  /** The pages of two ends: both by their labels, or both by their numbers where one of them is no label. */
  ends(first: string, last: string): readonly [number, number] | null {
    const areNumbers = this.areNumbers([first, last]);
    const [from, to] = [first, last].map((word) => (areNumbers ? this.#numbered(word) : this.page(word)));
    return from === undefined || to === undefined ? null : [from, to];
  }

  areNumbers(ends: readonly string[]): boolean {
    return ends.every((word) => DIGITS.test(word)) && !ends.every((word) => this.#labelled.has(word));
  }

  /** The page of a label or else of a number. */
  page(word: string): number | undefined {
    return this.#labelled.get(wordOf(word)) ?? this.#numbered(word);
  }

  /** Whether a word is one page's number and another page's label. */
  isAmbiguous(word: string): boolean {
    const [numbered, labelled] = [this.#numbered(word), this.#labelled.get(word)];
    return numbered !== undefined && labelled !== undefined && numbered !== labelled;
  }

  #numbered(word: string): number | undefined {
    const number = DIGITS.test(word) ? Number(word) : 0;
    return number >= 1 && number <= this.pageCount ? number - 1 : undefined;
  }
}

/** Reads a range text. The first of several pages with one label is the one that the label names. */
export function parsePageRange(text: string, pageCount: number, labels: readonly string[] = []): TypedPages {
  const words = new PageWords(pageCount, labels);
  const pages = new Set<number>();
  const invalid: string[] = [];
  for (const item of itemsOf(text)) {
    const chosen = pagesOf(item, words);
    if (chosen) for (const page of chosen) pages.add(page);
    else invalid.push(item);
  }
  return { pages: [...pages].sort((a, b) => a - b), invalid };
}

/** The same text with the numbers of those pages that it names by a label, for whoever reads only numbers. */
export function numberedRange(text: string, labels: readonly string[]): string {
  const words = new PageWords(labels.length, labels);
  return text.replace(/[^,;]+/g, (typed) => {
    const item = typed.trim();
    const isNumbered = endsOf(item, words)?.every((end) => end === "" || DIGITS.test(end)) ?? true;
    const span = isNumbered ? null : spanOf(item, words);
    return span ? [...new Set(span)].map((page) => page + 1).join("-") : typed;
  });
}

/** The items that are read as labels, and would name other pages as numbers. */
export function ambiguousRangeItems(text: string, pageCount: number, labels: readonly string[]): string[] {
  const words = new PageWords(pageCount, labels);
  const items = itemsOf(text.slice(0, MAX_CHECKED_CHARACTERS), MAX_CHECKED_ITEMS);
  return items.filter((item) => {
    const ends = endsOf(item, words);
    return ends && !words.areNumbers(ends) && ends.some((end) => words.isAmbiguous(end));
  });
}

/**
 * Writes pages as a short text. A label is used only where it reads back as its page: several pages may share one, and it
 * may hold a comma. Since a page's number can be another page's label, the text alone doesn't always say which pages were
 * meant: keep the pages beside it.
 */
export function formatPageRange(pages: readonly number[], labels: readonly string[] = []): string {
  const sorted = [...new Set(pages)].sort((a, b) => a - b);
  const words = new PageWords(Math.max(labels.length, (sorted.at(-1) ?? 0) + 1), labels);
  return runsOf(sorted)
    .flatMap(([first, last]) => {
      if (last - first >= 2) return spanText(first, last, words, labels);
      return first === last
        ? pageText(first, words, labels)
        : [first, last].map((page) => pageText(page, words, labels));
    })
    .join(", ");
}

function itemsOf(text: string, limit?: number): string[] {
  const items = text.split(/[,;]/, limit).map((item) => item.trim());
  return items.filter((item) => item !== "");
}

function pagesOf(item: string, words: PageWords): number[] | null {
  const [parity, rest] = parityOf(item, words);
  const span = rest === "" ? [0, words.pageCount - 1] : spanOf(rest, words);
  if (!span) return null;
  const pages = Array.from({ length: span[1] - span[0] + 1 }, (_, index) => span[0] + index);
  return parity ? pages.filter((page) => page % 2 === (parity === "odd" ? 0 : 1)) : pages;
}

/** Takes the word "odd" or "even" off an item, unless the whole of it is a page's label. */
function parityOf(item: string, words: PageWords): readonly [parity: string, rest: string] {
  if (words.page(item) !== undefined) return ["", item];
  const first = PARITY_FIRST.exec(item);
  if (first) return [first[1].toLowerCase(), first[2] ?? ""];
  const last = PARITY_LAST.exec(item);
  return last ? [last[2].toLowerCase(), last[1]] : ["", item];
}

/** The first and the last page of a span, in whichever order it was typed. */
function spanOf(item: string, words: PageWords): readonly [number, number] | null {
  const ends = endsOf(item, words);
  if (!ends) return null;
  const [from, to] = ends;
  const pages = from && to ? words.ends(from, to) : [words.page(from) ?? 0, words.page(to) ?? words.pageCount - 1];
  return pages && [Math.min(...pages), Math.max(...pages)];
}

/**
 * The two ends of a span as typed, where an open end is empty; a single page is both. Labels may hold hyphens, so the
 * first hyphen that has a page on either side is the one between the ends.
 */
function endsOf(typed: string, words: PageWords): readonly [string, string] | null {
  const item = withPlainHyphens(typed);
  if (words.page(item) !== undefined) return [item, item];
  for (let hyphen = item.indexOf("-"); hyphen >= 0; hyphen = item.indexOf("-", hyphen + 1)) {
    const first = item.slice(0, hyphen).trim();
    const last = item.slice(hyphen + 1).trim();
    if (!first && !last) return null;
    if ([first, last].every((end) => !end || words.page(end) !== undefined)) return [first, last];
  }
  return null;
}

/** Neighbours among ascending numbers as one run each. */
export function runsOf(sorted: readonly number[]): [first: number, last: number][] {
  const runs: [number, number][] = [];
  for (const page of sorted) {
    const run = runs.at(-1);
    if (run && run[1] === page - 1) run[1] = page;
    else runs.push([page, page]);
  }
  return runs;
}

function pageText(page: number, words: PageWords, labels: readonly string[]): string {
  const label = labels[page] ?? "";
  return !/[,;]/.test(label) && words.page(label.trim()) === page ? label : `${page + 1}`;
}

/** Two labels joined by a hyphen may read as something else, as a third label for instance. */
function spanText(first: number, last: number, words: PageWords, labels: readonly string[]): string {
  const text = `${pageText(first, words, labels)}-${pageText(last, words, labels)}`;
  const pages = pagesOf(text, words);
  const isReadBack = pages?.length === last - first + 1 && pages[0] === first;
  return isReadBack ? text : `${first + 1}-${last + 1}`;
}
