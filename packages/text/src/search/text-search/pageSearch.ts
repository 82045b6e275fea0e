import { pauseEvery, yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import { unlessAborted } from "@quorvel/viewer/document/unlessAborted";
import type { PageText } from "../../page-text/building/pageText";
import type { SearchHit } from "../searchHit";
import { type CompiledSearch, compileSearch } from "./compileSearch";
import { findMatches, type TextMatch } from "./findMatches";
import type { PatternRequest } from "./patternWorker";
import type { SearchOptions } from "./searchOptions";
import { hitAt } from "./searchPage";

/** How long a pattern may take on one page, in milliseconds. */
const PATIENCE = 10_000;

/** Matches in a worker: on some texts a careless pattern goes on for ever, and the page would stand still with it. */
class PatternMatcher {
  readonly #worker = new Worker(new URL("./patternWorker.ts", import.meta.url), { type: "module" });

  constructor(private readonly search: CompiledSearch) {}

  /** One text at a time. Nothing matches once the search is cancelled. */
  async findMatches(text: string, cancelled: AbortSignal): Promise<readonly TextMatch[]> {
    const matches = new Promise<readonly TextMatch[]>((resolve, reject) => {
      const fail = (reason: string) => reject(new Error(reason));
      AbortSignal.timeout(PATIENCE).addEventListener("abort", () => fail("That pattern takes too long to find."));
      this.#worker.onmessage = ({ data }: MessageEvent<TextMatch[]>) => resolve(data);
      this.#worker.onerror = ({ message }) => fail(`The search stopped: ${message}`);
      this.#worker.postMessage({ text, search: this.search } satisfies PatternRequest);
    });
    return (await unlessAborted(matches, cancelled)) ?? [];
  }

  end(): void {
    this.#worker.terminate();
  }
}

export interface PageTextSource {
  get(page: number): Promise<PageText>;
  /** The same text without its places, where that is read sooner. */
  words?(page: number): Promise<string>;
}

export interface SearchSummary {
  readonly hits: number;
  readonly pagesSearched: number;
  readonly cancelled: boolean;
}

export interface RunningSearch {
  /** Tells this search's hits from those of one that it replaced. */
  readonly generation: number;
  readonly done: Promise<SearchSummary>;
  cancel(): void;
}

type HitListener = (hit: SearchHit) => void;
/** Is told after each page how many have been gone through. */
type PageListener = (pages: number) => void;

const DEFAULT_BATCH_SIZE = 50;

/** How long hits are told in one go, in milliseconds. */
const SLICE = 15;

/** Searches all pages of a drawing, one search at a time. */
export class PageSearch {
  readonly #source: PageTextSource;
  readonly #pageCount: number;
  readonly #batchSize: number;
  #generation = 0;
  #running = new AbortController();

  constructor(source: PageTextSource, pageCount: number, { batchSize = DEFAULT_BATCH_SIZE } = {}) {
    this.#source = source;
    this.#pageCount = Math.max(0, Math.floor(pageCount));
    this.#batchSize = Math.max(1, Math.ceil(batchSize));
  }

  /** The number of searches started. */
  get generation(): number {
    return this.#generation;
  }

  /** Replaces the running search. A bad pattern throws a SyntaxError and leaves that one running. */
  start(query: string, options: SearchOptions, onHit: HitListener, fromPage = 0, onPage?: PageListener): RunningSearch {
    const compiled = compileSearch(query, options);
    this.#running.abort();
    const running = new AbortController();
    this.#running = running;
    return {
      generation: ++this.#generation,
      done: this.#run(compiled, { onHit, onPage }, this.#pagesFrom(fromPage), running.signal),
      cancel: () => running.abort(),
    };
  }

  cancel(): void {
    this.#running.abort();
  }

  /** All pages, beginning with the given one and going round. */
  #pagesFrom(fromPage: number): number[] {
    const count = this.#pageCount;
    const first = ((Math.floor(fromPage) % count) + count) % count;
    return Array.from({ length: count }, (_, index) => (first + index) % count);
  }

  async #run(
    search: CompiledSearch,
    { onHit, onPage }: { readonly onHit: HitListener; readonly onPage?: PageListener },
    pages: readonly number[],
    cancelled: AbortSignal,
  ): Promise<SearchSummary> {
    let hits = 0;
    let pagesSearched = 0;
    const summary = (): SearchSummary => ({ hits, pagesSearched, cancelled: cancelled.aborted });
    const matcher = needsMatcher(search) ? new PatternMatcher(search) : null;
    const matchesIn = (text: string) => matcher?.findMatches(text, cancelled) ?? findMatches(text, search);
    try {
      for (const [index, page] of pages.entries()) {
        if (index > 0 && index % this.#batchSize === 0) await yieldToLoop();
        if (cancelled.aborted) return summary();
        if (index > 0) onPage?.(index);
        const words = await this.#wordsOf(page);
        if (cancelled.aborted) return summary();
        if (index + 1 < pages.length) void this.#wordsOf(pages[index + 1]);
        if (words === null) continue;
        pagesSearched++;
        const inWords = await matchesIn(words);
        if (inWords.length === 0) continue;
        const pageText = await this.#textOf(page);
        if (cancelled.aborted) return summary();
        if (!pageText) continue;
        // Somebody may have changed the page since.
        const matches = pageText.text === words ? inWords : await matchesIn(pageText.text);
        await inSlices(matches, cancelled, (match) => {
          hits++;
          onHit(hitAt(pageText, match, search.options));
        });
      }
      return summary();
    } finally {
      matcher?.end();
    }
  }

  /** Null as `#textOf`. Most pages have no hit, whose place would be wanted. */
  async #wordsOf(page: number): Promise<string | null> {
    if (!this.#source.words) return (await this.#textOf(page))?.text ?? null;
    try {
      return await this.#source.words(page);
    } catch {
      return null;
    }
  }

  /** Null for a page whose text can't be read: the search goes on without it. */
  async #textOf(page: number): Promise<PageText | null> {
    try {
      return await this.#source.get(page);
    } catch {
      return null;
    }
  }
}

/** Only patterns and wildcards can take long; where there are no workers they are matched in place. */
function needsMatcher({ regex, options }: CompiledSearch): boolean {
  return regex !== null && Boolean(options.regex || options.wildcard) && typeof Worker !== "undefined";
}

/** Lets the page breathe now and then: a single letter has thousands of hits on a busy sheet. */
async function inSlices<Item>(items: readonly Item[], cancelled: AbortSignal, act: (item: Item) => void) {
  const pause = pauseEvery(SLICE);
  for (const item of items) {
    await pause();
    if (cancelled.aborted) return;
    act(item);
  }
}
