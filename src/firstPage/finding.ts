import { type Colour, type Quad, rectFromQuad } from "@quorvel/core/geometry";
import type { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import { PageSearch, type SearchHit, type SearchOptions } from "@quorvel/text/search/textSearch";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer";
import type { Talk } from "./talk";

const HIT: Colour = { r: 255, g: 214, b: 51, a: 0.45 };
const CURRENT: Colour = { r: 255, g: 138, b: 0, a: 0.65 };
/** Hits are shown in batches: a single letter has thousands of them. */
const BATCH_MS = 50;
/** Nobody goes through more, and a book's worth of single letters would fill the memory. */
const MAX_HITS = 100_000;

/** Finds a text on the pages and goes from hit to hit. */
export class Finding {
  query = "";
  current = -1;
  isBusy = false;
  /** Where the person writes what to find. */
  field: HTMLInputElement | null = null;
  #options: SearchOptions = {};
  /** From the page on which the search began. */
  #hits: Pick<SearchHit, "page" | "quads">[] = [];
  /** Every hit's place, by page. */
  #quads = new Map<number, Quad[]>();
  /** Pages with hits that aren't shown yet. */
  readonly #behind = new Set<number>();
  readonly #search: PageSearch;

  constructor(
    private readonly viewer: PdfViewer,
    texts: PageTextCache,
    private readonly pageCount: number,
    private readonly talk: Pick<Talk, "tell" | "mention" | "changed">,
  ) {
    this.#search = new PageSearch(texts, pageCount);
  }

  get count(): number {
    return this.#hits.length;
  }

  /** Searches for another text or in another way, or goes on to the next hit, or back to the one before. */
  find(query: string, options: SearchOptions, step: 1 | -1 = 1): void {
    if (query === this.query && options === this.#options) this.#show(this.current + step);
    else void this.#start(query, options);
  }

  /** Ends the search that runs. */
  cancel(): void {
    this.#search.cancel();
  }

  async #start(query: string, options: SearchOptions): Promise<void> {
    this.cancel();
    this.viewer.highlights.clear("hits");
    this.viewer.highlights.clear("current hit");
    this.#hits = [];
    this.#quads = new Map();
    this.#behind.clear();
    this.query = query;
    this.#options = options;
    this.current = -1;
    this.isBusy = query.trim() !== "";
    this.talk.changed();
    if (!this.isBusy) return;
    try {
      const { done } = this.#search.start(query, options, (hit) => this.#add(hit), this.viewer.currentPage);
      const { cancelled, pagesSearched } = await done;
      const isFull = this.count === MAX_HITS;
      if (cancelled && !isFull) return;
      const unread = this.pageCount - pagesSearched;
      if (isFull) this.talk.mention(`The search ended after ${MAX_HITS.toLocaleString("en")} places.`);
      else if (unread > 0) {
        this.talk.tell(`The text of ${unread} ${unread === 1 ? "page" : "pages"} can't be read, and was not searched.`);
      }
    } catch (error) {
      const isBadPattern = error instanceof SyntaxError;
      this.talk.mention(isBadPattern ? "That pattern is not a valid regular expression." : (error as Error).message);
      if (this.count === 0) this.query = ""; // it can be tried again
    }
    this.isBusy = false;
    this.talk.changed();
  }

  #add({ page, quads }: SearchHit): void {
    this.#hits.push({ page, quads });
    const onPage = this.#quads.get(page) ?? [];
    this.#quads.set(page, onPage);
    for (const quad of quads) onPage.push(quad);
    if (this.#behind.size === 0) setTimeout(() => this.#catchUp(), BATCH_MS);
    this.#behind.add(page);
    if (this.count === 1) this.#show(0);
    if (this.count === MAX_HITS) this.cancel();
  }

  #catchUp(): void {
    for (const page of this.#behind) {
      const quads = this.#quads.get(page) ?? [];
      this.viewer.highlights.set(page, "hits", quads, { colour: HIT, mode: "fill", blend: "multiply" });
    }
    this.#behind.clear();
    this.talk.changed();
  }

  #show(index: number): void {
    if (this.count === 0) return;
    this.current = (index + this.count) % this.count;
    const { page, quads } = this.#hits[this.current];
    this.viewer.highlights.clear("current hit");
    this.viewer.highlights.set(page, "current hit", quads, { colour: CURRENT, mode: "fill", blend: "multiply" });
    // Its end may stand on another line, too far off to be shown as well.
    if (quads.length > 0) this.viewer.scrollToRect(page, rectFromQuad(quads[0]));
    this.talk.changed();
  }
}
