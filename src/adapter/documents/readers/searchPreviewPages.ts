/*
 * Searches the given pages one at a time and returns their hits in the order of the list, up to
 * 400 pages.
 */
import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import type { SearchHit } from "@quorvel/text/search/searchHit";
import { PageSearch, type SearchOptions } from "@quorvel/text/search/textSearch";

const MAX_PAGES = 400;

/** Searches the pages that were seen so far, while `alive` says that somebody waits for it. */
export async function searchPreviewPages(
  texts: Pick<PageTextCache, "get">,
  pages: readonly PageIndex[],
  query: string,
  options: SearchOptions,
  alive: () => boolean,
  batchSize = 20,
): Promise<SearchHit[]> {
  const hits: SearchHit[] = [];
  for (const [index, page] of pages.slice(0, MAX_PAGES).entries()) {
    // Pauses before index 20, 40 and so on by default; asking `alive` afterwards lets a stopped
    // search end with the hits so far.
    if (index > 0 && index % batchSize === 0) await yieldToLoop();
    if (!alive()) break;
    // The search sees a single page, so the real page is written into each hit.
    const onePage = new PageSearch({ get: () => texts.get(page) }, 1, { batchSize: 1 });
    await onePage.start(query, options, (hit) => hits.push({ ...hit, page })).done;
  }
  return hits;
}
