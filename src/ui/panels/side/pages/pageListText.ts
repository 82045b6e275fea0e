/*
 * Turns a typed page list into sorted, distinct page numbers or a single reason for refusing it,
 * and writes page numbers back as text. The parser splits the text at commas and looks up each
 * item as a whole first; only what fails there is tried as a range. The first bad item ends the
 * parse, so a partial list never comes out.
 */
import type { PageNumber } from "@quorvel/core/pageCounting";
import { withPlainHyphens } from "@quorvel/core/plainHyphens";

export type PageListResult =
  { readonly ok: true; readonly pages: readonly PageNumber[] } | { readonly ok: false; readonly reason: string };

type PageWord = { readonly page: PageNumber } | { readonly reason: string; readonly isOutOfRange?: boolean };

/** Reads pages as people type them: numbers, labels and ranges of both, as in "1, 3, A-101, 5-10, 12-". */
export function parsePageList(text: string, pageCount: number, labels: readonly string[]): PageListResult {
  if (!text.trim()) return { ok: true, pages: [] };
  const words = new PageWords(pageCount, labels);
  const pages = new Set<PageNumber>();
  for (const [index, part] of withPlainHyphens(text).split(",").entries()) {
    const item = part.trim();
    if (!item) return { ok: false, reason: `Item ${index + 1} is empty.` };
    const word = words.read(item);
    // The whole item comes first because a label such as "A-1" would otherwise be taken for a
    // range from "A" to "1".
    const range = "page" in word ? { first: word.page, last: word.page } : rangeOf(item, word, words);
    if ("reason" in range) return { ok: false, reason: range.reason };
    for (let page = range.first; page <= range.last; page++) pages.add(page);
  }
  return { ok: true, pages: [...pages].sort((a, b) => a - b) };
}

interface Range {
  readonly first: PageNumber;
  readonly last: PageNumber;
}

/** Labels may hold hyphens, so every one of them may be the range's own. */
function rangeOf(item: string, word: { readonly reason: string }, words: PageWords): Range | { reason: string } {
  if (!item.includes("-") || /^\d+$/.test(item)) return { reason: word.reason };
  const refusals: { readonly reason: string; readonly isOutOfRange?: boolean }[] = [];
  // Tries each hyphen as the divider: "A-1-A-3" fails at the first, as "A" is no page, and
  // succeeds at the second with "A-1" to "A-3".
  for (let at = item.indexOf("-"); at >= 0; at = item.indexOf("-", at + 1)) {
    const [from, to] = [item.slice(0, at).trim(), item.slice(at + 1).trim()];
    const first = from ? words.read(from) : { reason: `"${item}" needs a first page.` };
    const last = to ? words.read(to) : { page: words.pageCount };
    if ("reason" in first) refusals.push(first);
    else if ("reason" in last) refusals.push(last);
    else if (last.page < first.page) return { reason: `${item} runs backwards. Try ${to}-${from}.` };
    else return { first: first.page, last: last.page };
  }
  // An out-of-range page tells more than a bad split: "A-1-9" is refused for page 9, not for "A".
  // There is at least one refusal here, since each hyphen that doesn't return adds one.
  return refusals.find(({ isOutOfRange }) => isOutOfRange) ?? refusals[0]!;
}

/** What stands for a page: its number, or its label in any case. The first page with a label has it. */
class PageWords {
  readonly #byLabel = new Map<string, PageNumber>();

  constructor(
    readonly pageCount: number,
    labels: readonly string[],
  ) {
    for (const [index, label] of labels.entries()) {
      const key = withPlainHyphens(label.trim()).toLowerCase();
      if (!this.#byLabel.has(key)) this.#byLabel.set(key, index + 1);
    }
  }

  read(text: string): PageWord {
    // Digits alone are a page number before any label is looked at: "5" means page 5 even if page
    // 3 is labelled "5".
    if (!/^\d+$/.test(text)) {
      const page = this.#byLabel.get(text.toLowerCase());
      return page === undefined ? { reason: `"${text}" is not a page number.` } : { page };
    }
    const page = Number(text);
    if (page >= 1 && page <= this.pageCount) return { page };
    const there = this.pageCount === 1 ? "there is only page 1" : `pages are 1 to ${this.pageCount}`;
    return { reason: `Page ${text} is out of range: ${there}.`, isOutOfRange: true };
  }
}

/** As in "1-3, 5". */
export function formatPageList(pages: readonly PageNumber[]): string {
  const runs: [PageNumber, PageNumber][] = [];
  // Sorted and without duplicates, so a page either extends the last run by one or starts a new
  // run: 3, 1, 2, 6 gives "1-3, 6".
  for (const page of [...new Set(pages)].sort((a, b) => a - b)) {
    const run = runs.at(-1);
    if (run?.[1] === page - 1) run[1] = page;
    else runs.push([page, page]);
  }
  return runs.map(([first, last]) => (first === last ? `${first}` : `${first}-${last}`)).join(", ");
}
