import type { PageIndex } from "@quorvel/core/pageCounting";
import { type GreyImage, MatchCancelled, type MatchOptions, type SymbolMatch } from "../matching/symbolMatch";
import { matchHere, type SymbolMatcher } from "./symbolMatcher";

/** In pixels of the page's picture. */
export interface PictureWord {
  readonly text: string;
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
}

export interface TaggedMatch {
  readonly match: SymbolMatch;
  /** The text that stands beside it. */
  readonly tag: string | null;
}

export interface FindSimilarRequest {
  /** In the order in which they are searched. */
  readonly pages: readonly PageIndex[];
  readonly template: GreyImage;
  readonly options: MatchOptions;
  readonly render: (page: PageIndex) => Promise<GreyImage>;
  readonly words?: (page: PageIndex) => Promise<readonly PictureWord[]>;
  /** How far from a match its tag may stand, in pixels; as far as the symbol is long, unless given. */
  readonly tagRadius?: number;
  /** Takes how much of all pages is done, from 0 to 1. */
  readonly onProgress?: (fraction: number, page: PageIndex) => void;
  readonly signal?: AbortSignal;
  readonly matcher?: SymbolMatcher;
}

const MAX_FOUND = 5000;

/** Looks for a symbol on one page after the other. */
export async function runFindSimilar({
  pages,
  template,
  options,
  render,
  words,
  tagRadius = Math.max(template.width, template.height),
  onProgress,
  signal,
  matcher = matchHere,
}: FindSimilarRequest): Promise<ReadonlyMap<PageIndex, readonly TaggedMatch[]>> {
  const found = new Map<PageIndex, readonly TaggedMatch[]>();
  let left = MAX_FOUND;
  for (const [index, page] of pages.entries()) {
    if (signal?.aborted) throw new MatchCancelled();
    if (left <= 0) break;
    const picture = await render(page);
    const report = (fraction: number) => onProgress?.((index + fraction) / pages.length, page);
    const maxMatches = Math.min(left, options.maxMatches ?? left);
    const matches = await matcher(picture, template, { ...options, maxMatches }, report, signal);
    const texts = matches.length > 0 && words ? await words(page) : [];
    const tagged = matches.map((match) => ({ match, tag: nearestWord(match, texts, tagRadius) }));
    found.set(page, tagged);
    left -= matches.length;
    report(1);
  }
  return found;
}

function nearestWord(match: SymbolMatch, words: readonly PictureWord[], radius: number): string | null {
  let best: { readonly text: string; readonly gap: number } | null = null;
  for (const word of words) {
    const text = word.text.trim();
    const across = Math.max(0, word.x - match.x - match.w, match.x - word.x - word.w);
    const down = Math.max(0, word.y - match.y - match.h, match.y - word.y - word.h);
    const gap = Math.hypot(across, down);
    if (text !== "" && gap <= radius && gap < (best?.gap ?? Number.POSITIVE_INFINITY)) best = { text, gap };
  }
  return best?.text ?? null;
}
