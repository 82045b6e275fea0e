import { searchSnippet } from "@app/adapter/view/selection-and-search/searchSnippet";
import type { HitWords, SearchChoices } from "@app/state/app-store/appState";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { compileSearch } from "@quorvel/text/search/text-search/compileSearch";
import { findMatches } from "@quorvel/text/search/text-search/findMatches";

export interface ScannedHit {
  readonly page: PageNumber;
  readonly context: HitWords;
}

const MOST_HITS = 5000;

/** What was read on the scanned pages of a drawing, by the ids of the pages: they may be moved meanwhile. */
export class ScannedTextStore {
  readonly #texts = new Map<string, string>();

  set(pageId: string, text: string): void {
    this.#texts.set(pageId, text);
  }

  forget(pageIds: readonly string[]): void {
    for (const id of pageIds) this.#texts.delete(id);
  }

  clear(): void {
    this.#texts.clear();
  }

  /** Page by page; `pageIds` are those of the drawing as it is now. */
  search(query: string, options: SearchChoices, pageIds: readonly string[]): ScannedHit[] {
    const search = compileSearch(query, options);
    const hits: ScannedHit[] = [];
    for (const [index, id] of pageIds.entries()) {
      const text = this.#texts.get(id);
      if (!text) continue;
      for (const { start, end } of findMatches(text, search)) {
        hits.push({ page: index + 1, context: searchSnippet(text, start, end) });
        if (hits.length >= MOST_HITS) return hits;
      }
    }
    return hits;
  }
}
