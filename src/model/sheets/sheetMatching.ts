import { groupBy } from "@quorvel/core/groupBy";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { firstIndexInSorted } from "@quorvel/core/sortedList";
import { type IssuedSheet, type SheetPair, unmatchedSheet } from "./sheetPairs";
import { titleBlockNumberKey, titleWordsOf } from "./title-blocks/titleBlock";

/**
 * Pairs the sheets of an old issue with those of a new one, so that each is compared with the sheet it replaces: first
 * by number, then by title, then by page label. Scans say nothing of themselves: they are found by what stands around them,
 * or by their size.
 */

export interface SheetMatchingOptions {
  /** How titles are compared: by default that depends on how many there are. */
  readonly titles?: "indexed" | "plain";
}

/** Sheets of one number, old times new ones, that are still compared one with another. */
const MAX_GROUP_PRODUCT = 2500;
/** Above this many comparisons titles are looked up by their words. */
const MAX_TITLE_PRODUCT = 40_000;
const POSTINGS_OF_WORD = 20;
const MAX_CANDIDATES = 64;
/** How sure a match is that only the order of the sheets tells. */
const BY_PLACE = 0.3;

interface SheetKey {
  readonly number: string | null;
  /** The distinct words of the title. */
  readonly words: ReadonlySet<string>;
  /** Equal for titles of the same words in any order; empty without a title. */
  readonly title: string;
  readonly label: string | null;
  readonly size: string | null;
}

function keyOf({ number, title, label, size }: IssuedSheet): SheetKey {
  const words = new Set(titleWordsOf(title ?? ""));
  return {
    number: number ? titleBlockNumberKey(number) : null,
    words,
    title: [...words].sort().join(" "),
    label: titleWordsOf(label ?? "").join(" ") || null,
    size: size ? `${Math.round(size.width)} x ${Math.round(size.height)}` : null,
  };
}

/** Two pages that could be a pair. */
interface Candidate {
  readonly old: PageIndex;
  readonly new: PageIndex;
  readonly similarity: number;
}

/** The two issues while they are matched. */
class Matching {
  readonly #newOfOld = new Map<number, SheetPair>();
  readonly #oldOfNew = new Map<number, SheetPair>();

  constructor(
    readonly oldSheets: readonly SheetKey[],
    readonly newSheets: readonly SheetKey[],
  ) {}

  get isEmpty(): boolean {
    return this.#newOfOld.size === 0;
  }

  freeOld(): number[] {
    return [...this.oldSheets.keys()].filter((page) => !this.#newOfOld.has(page));
  }

  freeNew(): number[] {
    return [...this.newSheets.keys()].filter((page) => !this.#oldOfNew.has(page));
  }

  newOf(oldPage: PageIndex): PageIndex | null {
    return this.#newOfOld.get(oldPage)?.new ?? null;
  }

  pair(oldPage: PageIndex, newPage: PageIndex, confidence: number, by: SheetPair["by"]): void {
    const pair = { old: oldPage, new: newPage, confidence, by };
    this.#newOfOld.set(oldPage, pair);
    this.#oldOfNew.set(newPage, pair);
  }

  /** The most alike first, each page once. */
  pairBest(candidates: Candidate[], confidenceOf: (similarity: number) => number, by: SheetPair["by"]): void {
    candidates.sort((a, b) => b.similarity - a.similarity || a.old - b.old || a.new - b.new);
    for (const candidate of candidates) {
      if (this.#newOfOld.has(candidate.old) || this.#oldOfNew.has(candidate.new)) continue;
      this.pair(candidate.old, candidate.new, confidenceOf(candidate.similarity), by);
    }
  }

  result(): SheetPair[] {
    const pairs = Array.from(this.newSheets.keys(), (page) => this.#oldOfNew.get(page) ?? unmatchedSheet(null, page));
    return [...pairs, ...this.freeOld().map((page) => unmatchedSheet(page, null))];
  }
}

export function matchSheets(
  oldSheets: readonly IssuedSheet[],
  newSheets: readonly IssuedSheet[],
  options: SheetMatchingOptions = {},
): SheetPair[] {
  const matching = new Matching(oldSheets.map(keyOf), newSheets.map(keyOf));
  matchByNumber(matching);
  matchByTitle(matching, options);
  matchByLabel(matching);
  if (matching.isEmpty && oldSheets.length === newSheets.length) {
    for (const page of oldSheets.keys()) matching.pair(page, page, BY_PLACE, "index");
  }
  matchNameless(matching);
  matchBySize(matching);
  return matching.result();
}

/** The Dice coefficient of two titles' words. */
function similarityOf(a: SheetKey, b: SheetKey): number {
  if (a.words.size === 0 || b.words.size === 0) return 0;
  let common = 0;
  for (const word of a.words) if (b.words.has(word)) common++;
  return (2 * common) / (a.words.size + b.words.size);
}

/** Sheets of one number are taken for alike until their titles say otherwise. */
function similarityWithinNumber(a: SheetKey, b: SheetKey): number {
  return a.words.size === 0 || b.words.size === 0 ? 1 : similarityOf(a, b);
}

function matchByNumber(matching: Matching): void {
  const newGroups = groupBy(matching.freeNew(), (page) => matching.newSheets[page].number);
  for (const [number, oldPages] of groupBy(matching.freeOld(), (page) => matching.oldSheets[page].number)) {
    const newPages = newGroups.get(number) ?? [];
    const similarity = (old: number, page: number) =>
      similarityWithinNumber(matching.oldSheets[old], matching.newSheets[page]);
    if (oldPages.length === 1 && newPages.length === 1) {
      const [[old], [page]] = [oldPages, newPages];
      matching.pair(old, page, 0.8 + 0.2 * similarity(old, page), "number");
    } else if (oldPages.length * newPages.length > MAX_GROUP_PRODUCT) {
      const count = Math.min(oldPages.length, newPages.length);
      for (let i = 0; i < count; i++) matching.pair(oldPages[i], newPages[i], 0.5, "number");
    } else {
      const candidates = oldPages.flatMap((old) =>
        newPages.map((page) => ({ old, new: page, similarity: similarity(old, page) })),
      );
      matching.pairBest(candidates, (alike) => 0.5 + 0.3 * alike, "number");
    }
  }
}

function matchByTitle(matching: Matching, { titles }: SheetMatchingOptions): void {
  const titledOld = () => matching.freeOld().filter((page) => matching.oldSheets[page].words.size > 0);
  const titledNew = () => matching.freeNew().filter((page) => matching.newSheets[page].words.size > 0);
  const isLarge = titledOld().length * titledNew().length > MAX_TITLE_PRODUCT;
  const isIndexed = titles ? titles === "indexed" : isLarge;
  if (isIndexed) matchEqualTitles(matching, titledOld(), titledNew());
  const newPages = titledNew();
  const nearPages = isIndexed ? titleLookup(matching, newPages) : () => newPages;
  const candidates = titledOld().flatMap((old) => alikeTitles(matching, old, nearPages(old)));
  matching.pairBest(candidates, (similarity) => Math.max(0.4, 0.9 * similarity), "title");
}

function matchEqualTitles(matching: Matching, oldPages: readonly number[], newPages: readonly number[]): void {
  const newByTitle = groupBy(newPages.toReversed(), (page) => matching.newSheets[page].title);
  for (const old of oldPages) {
    const page = newByTitle.get(matching.oldSheets[old].title)?.pop();
    if (page !== undefined) matching.pair(old, page, 0.9, "title");
  }
}

function alikeTitles(matching: Matching, old: number, newPages: Iterable<number>): Candidate[] {
  const oldKey = matching.oldSheets[old];
  const candidates: Candidate[] = [];
  for (const page of newPages) {
    const newKey = matching.newSheets[page];
    const similarity = similarityOf(oldKey, newKey);
    // Two numbers that differ speak against a pair.
    const threshold = oldKey.number !== null && newKey.number !== null ? 0.7 : 0.5;
    if (similarity >= threshold) candidates.push({ old, new: page, similarity });
  }
  return candidates;
}

/** Finds the new pages worth comparing with an old one: those that share a rare word and have as many words. */
function titleLookup(matching: Matching, newPages: readonly number[]): (old: number) => Set<number> {
  const sizeOf = (page: number) => matching.newSheets[page].words.size;
  const pagesOfWord = new Map<string, number[]>();
  for (const page of newPages.toSorted((a, b) => sizeOf(a) - sizeOf(b) || a - b)) {
    for (const word of matching.newSheets[page].words) {
      const pages = pagesOfWord.get(word);
      if (pages) pages.push(page);
      else pagesOfWord.set(word, [page]);
    }
  }
  return (old) => {
    const { words } = matching.oldSheets[old];
    const lists = [...words]
      .sort()
      .flatMap((word) => {
        const pages = pagesOfWord.get(word);
        return pages ? [pages] : [];
      })
      .sort((a, b) => a.length - b.length);
    const found = new Set<number>();
    for (const pages of lists) {
      for (const page of nearestBySize(pages, sizeOf, words.size)) {
        if (found.size === MAX_CANDIDATES) return found;
        found.add(page);
      }
    }
    return found;
  };
}

/** From a list in the order of size, the entries that come nearest to a size. */
function nearestBySize(pages: readonly number[], sizeOf: (page: number) => number, size: number): number[] {
  let above = firstIndexInSorted(pages, (page) => sizeOf(page) >= size);
  let below = above - 1;
  const nearest: number[] = [];
  while (nearest.length < POSTINGS_OF_WORD && (below >= 0 || above < pages.length)) {
    const distanceBelow = below >= 0 ? size - sizeOf(pages[below]) : Number.POSITIVE_INFINITY;
    const distanceAbove = above < pages.length ? sizeOf(pages[above]) - size : Number.POSITIVE_INFINITY;
    nearest.push(pages[distanceBelow <= distanceAbove ? below-- : above++]);
  }
  return nearest;
}

/** Only labels that a single free sheet of each issue has. */
function matchByLabel(matching: Matching): void {
  const newByLabel = groupBy(matching.freeNew(), (page) => matching.newSheets[page].label);
  for (const [label, oldPages] of groupBy(matching.freeOld(), (page) => matching.oldSheets[page].label)) {
    const newPages = newByLabel.get(label) ?? [];
    if (oldPages.length === 1 && newPages.length === 1) matching.pair(oldPages[0], newPages[0], 0.6, "label");
  }
}

const isNameless = ({ number, words }: SheetKey) => number === null && words.size === 0;

/** Whether two nameless sheets could be one. A label that only one issue has says nothing: somebody has labelled the pages. */
const mayBeSame = (old: SheetKey, revised: SheetKey) =>
  isNameless(old) && isNameless(revised) && (old.label === null || revised.label === null);

/** As many nameless sheets in a row, between the same neighbours, are taken for the same ones. */
function matchNameless(matching: Matching): void {
  const { oldSheets, newSheets } = matching;
  const freeNew = new Set(matching.freeNew());
  const isSame = (old: PageIndex, page: PageIndex) => freeNew.has(page) && mayBeSame(oldSheets[old], newSheets[page]);
  for (let start = 0; start < oldSheets.length; start++) {
    if (!isNameless(oldSheets[start]) || matching.newOf(start) !== null) continue;
    let end = start + 1;
    while (end < oldSheets.length && isNameless(oldSheets[end]) && matching.newOf(end) === null) end++;
    const before = start === 0 ? -1 : matching.newOf(start - 1);
    const after = end === oldSheets.length ? newSheets.length : matching.newOf(end);
    if (before !== null && after !== null && after - before - 1 === end - start) {
      const pages = Array.from({ length: end - start }, (_, place) => [start + place, before + 1 + place] as const);
      if (pages.every(([old, page]) => isSame(old, page))) {
        for (const [old, page] of pages) matching.pair(old, page, BY_PLACE, "index");
      }
    }
    start = end;
  }
}

/** Somebody has put a letter before or after the drawing: only sizes that a single free sheet of each issue has. */
function matchBySize(matching: Matching): void {
  const { oldSheets, newSheets } = matching;
  const newBySize = groupBy(matching.freeNew(), (page) => newSheets[page].size);
  for (const [size, oldPages] of groupBy(matching.freeOld(), (page) => oldSheets[page].size)) {
    const newPages = newBySize.get(size) ?? [];
    const [[old], [page]] = [oldPages, newPages];
    const isOnly = oldPages.length === 1 && newPages.length === 1;
    if (isOnly && mayBeSame(oldSheets[old], newSheets[page])) matching.pair(old, page, BY_PLACE, "index");
  }
}
