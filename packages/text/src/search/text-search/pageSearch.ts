import { yieldToLoop } from "@quorvel/pdf/files/pageReaders";
import type { PageText } from "../../page-text/building";
import type { SearchHit } from "../searchHit";
import { type CompiledSearch, compileSearch } from "./compileSearch";
import type { SearchOptions } from "./searchOptions";
import { searchPage } from "./searchPage";

export interface PageTextSource {
  get(page: number): Promise<PageText>;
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

const DEFAULT_BATCH_SIZE = 50;

/** Searches all pages of a drawing, one search at a time. */
export class PageSearch {
  readonly #source: PageTextSource;
  readonly #pageCount: number;
  readonly #batchSize: number;
  #generation = 0;
  /** Of the running search; null when none runs. */
  #live: number | null = null;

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
  start(query: string, options: SearchOptions, onHit: HitListener, fromPage = 0): RunningSearch {
    const compiled = compileSearch(query, options);
    const generation = ++this.#generation;
    this.#live = generation;
    return {
      generation,
      done: this.#run(generation, compiled, onHit, this.#pagesFrom(fromPage)),
      cancel: () => this.#end(generation),
    };
  }

  cancel(): void {
    this.#live = null;
  }

  #end(generation: number): void {
    if (this.#live === generation) this.#live = null;
  }

  /** All pages, beginning with the given one and going round. */
  #pagesFrom(fromPage: number): number[] {
    const count = this.#pageCount;
    const first = ((Math.floor(fromPage) % count) + count) % count;
    return Array.from({ length: count }, (_, index) => (first + index) % count);
  }

  async #run(
    generation: number,
    compiled: CompiledSearch,
    onHit: HitListener,
    pages: readonly number[],
  ): Promise<SearchSummary> {
    let hits = 0;
    let pagesSearched = 0;
    const isLive = () => this.#live === generation;
    const summary = (): SearchSummary => ({ hits, pagesSearched, cancelled: !isLive() });
    try {
      for (const [index, page] of pages.entries()) {
        if (index > 0 && index % this.#batchSize === 0) await yieldToLoop();
        if (!isLive()) return summary();
        const pageText = await this.#textOf(page);
        if (!isLive()) return summary();
        if (index + 1 < pages.length) void this.#textOf(pages[index + 1]);
        if (!pageText) continue;
        pagesSearched++;
        for (const hit of searchPage(pageText, compiled)) {
          if (!isLive()) return summary();
          hits++;
          onHit(hit);
        }
      }
      return summary();
    } finally {
      this.#end(generation);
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
