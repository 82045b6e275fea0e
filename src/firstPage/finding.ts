import { type Colour, rectFromQuad, rectUnionAll } from "@quorvel/core/geometry";
import type { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import { PageSearch, type SearchHit } from "@quorvel/text/search/textSearch";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer";

const HIT: Colour = { r: 255, g: 214, b: 51, a: 0.45 };
const CURRENT: Colour = { r: 255, g: 138, b: 0, a: 0.65 };

/** Finds a text on the pages and goes from hit to hit. */
export class Finding {
  /** From the page on which the search began. */
  hits: readonly SearchHit[] = [];
  current = -1;
  query = "";
  readonly #search: PageSearch;

  constructor(
    private readonly viewer: PdfViewer,
    texts: PageTextCache,
    pageCount: number,
    private readonly changed: () => void,
  ) {
    this.#search = new PageSearch(texts, pageCount);
  }

  /** Searches for another text, or goes on to the next hit, or back to the one before. */
  find(query: string, step: 1 | -1 = 1): void {
    if (query === this.query) this.#show(this.current + step);
    else this.#start(query);
  }

  #start(query: string): void {
    this.#search.cancel();
    this.viewer.highlights.clear("hits");
    this.viewer.highlights.clear("current hit");
    Object.assign(this, { query, hits: [], current: -1 });
    if (query.trim()) this.#search.start(query, {}, (hit) => this.#add(hit), this.viewer.currentPage);
    this.changed();
  }

  #add(hit: SearchHit): void {
    this.hits = [...this.hits, hit];
    const quads = this.hits.filter(({ page }) => page === hit.page).flatMap((found) => found.quads);
    this.viewer.highlights.set(hit.page, "hits", quads, { colour: HIT, mode: "fill", blend: "multiply" });
    if (this.hits.length === 1) this.#show(0);
    this.changed();
  }

  #show(index: number): void {
    const { length } = this.hits;
    if (length === 0) return;
    this.current = (index + length) % length;
    const { page, quads } = this.hits[this.current];
    this.viewer.highlights.clear("current hit");
    this.viewer.highlights.set(page, "current hit", quads, { colour: CURRENT, mode: "fill", blend: "multiply" });
    this.viewer.scrollToRect(page, rectUnionAll(quads.map(rectFromQuad)));
    this.changed();
  }
}
