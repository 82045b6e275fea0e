/*
 * Runs a text query over the drawing in front, or over a preview that can search, and marks the
 * results on the pages. The raw hits stay in `searchHits` of the drawing or preview, while the
 * interface gets plain records whose `index` points into that array. `showHit` goes back through
 * this index to find the quads, so both lists must come from the same search. On a drawing, a
 * search with a limit of its own runs in a separate `PageSearch` and leaves the kept hits alone.
 */
import type { SearchChoices, TextHit } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { EngineNotReadyError } from "@app/state/app-store/engineNotReady";
import {
  MOST_HITS,
  type SearchWatch,
  type SelectionAndSearchOperations,
} from "@app/state/engine-access/operations/selectionAndSearch";
import type { Colour, Quad } from "@quorvel/core/geometry/geometry";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import type { SearchHit } from "@quorvel/text/search/searchHit";
import { PageSearch } from "@quorvel/text/search/text-search/pageSearch";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";
import type { OpenPreview } from "../../engine/openPreview";
import { answerHits, type FoundHit } from "./answerHits";
import { searchSnippet } from "./searchSnippet";

const OTHER_HIT: Colour = { r: 255, g: 255, b: 0, a: 0.5 };
export const PICKED: Colour = { r: 248, g: 153, b: 57, a: 0.5 };
const RING: Colour = { r: 120, g: 53, b: 0, a: 1 };
/** In points of paper. */
const RING_WIDTH = 1.5;
/**
 * All three are cleared before anything is drawn, so no ring of an earlier hit stays behind.
 */
const LAYERS = ["search", "active-result", "active-result-ring"] as const;

type SearchOperations = Pick<SelectionAndSearchOperations, "search" | "showHit">;

/** The text search of the drawing in front, and its marks on the pages. */
export function searchOperations(adapter: Adapter): SearchOperations {
  const { state } = adapter;
  return {
    async search(query, choices, most, watch) {
      adapter.requireEngine("text");
      const { doc, preview } = state;
      // A drawing goes before a preview; `most` and `watch` have no effect on a preview's search.
      if (!doc && preview?.search) return previewHits(preview, await preview.search(query, choices));
      return drawingHits(adapter, adapter.needDoc(), query, choices, { most, watch });
    },

    showHit(current, hits) {
      const { viewer, doc, preview } = state;
      const kept = (doc ?? preview)?.searchHits;
      if (!viewer || !kept) return;
      const { highlights } = viewer;
      for (const layer of LAYERS) highlights.clear(layer);
      // With no current hit, an empty list or an index that isn't kept, the work ends after the
      // clearing: this is how the marks are taken away.
      const shown = current && hits.length > 0 ? kept[current.index] : undefined;
      if (!shown) return;
      // The current hit is told apart by identity and left out, since it has layers of its own.
      const others = hits.flatMap(({ index }) => (kept[index] && kept[index] !== shown ? [kept[index]] : []));
      for (const [page, onPage] of groupBy(others, (hit) => hit.page)) {
        const quads = onPage.flatMap((hit): readonly Quad[] => hit.quads);
        highlights.set(page, "search", quads, { colour: OTHER_HIT, mode: "fill" });
      }
      const { page, quads } = shown;
      highlights.set(page, "active-result", quads, { colour: PICKED, mode: "fill", blend: "multiply" });
      // The width is set in the page's units: at a user unit of 2, 1.5 points become 0.75.
      // `readerSpace` counts pages from 1, hits from 0.
      const width = RING_WIDTH / (adapter.readerSpace(page + 1)?.userUnit ?? 1);
      highlights.set(page, "active-result-ring", quads, { colour: RING, mode: "outline", width });
      viewer.goToPage(page);
      if (quads.length > 0) viewer.scrollToRect(page, rectFromPoints(quads.flat()));
    },
  };
}

/** For the first hits of a text, beside the search whose hits are listed: of each search only one runs at a time. */
const quickSearches = new WeakMap<PageSearch, PageSearch>();

/** Begins again when the pages change their places meanwhile. */
async function drawingHits(
  adapter: Adapter,
  open: OpenDrawing,
  query: string,
  choices: SearchChoices,
  { most, watch }: { readonly most?: number; readonly watch?: SearchWatch },
): Promise<readonly TextHit[]> {
  const { state } = adapter;
  const { caseSensitive, wholeWord, wildcard, tag } = choices;
  const { search, text, backend } = open;
  if (!search || !text) throw new EngineNotReadyError("@quorvel-engine/text");
  const isListed = most === undefined;
  const limit = most ?? MOST_HITS;
  const found: FoundHit[] = [];
  // Keyed by the listed search, so a drawing whose `search` is replaced gets a new quick one as
  // well.
  const pages = isListed ? search : (quickSearches.get(search) ?? new PageSearch(text, backend.pageCount));
  if (!isListed) quickSearches.set(search, pages);
  const options = { caseSensitive, wholeWord, wildcard, tag };
  const onHit = (hit: SearchHit) => {
    // The page has just been read, and may be forgotten by the end.
    const page = text.peek(hit.page);
    const { start, end } = hit.range;
    found.push({ hit, ...(page && { context: searchSnippet(page.text, start, end) }) });
    // `running` is declared below, so no hit may be reported before `start` has returned.
    if (found.length === limit) running.cancel();
  };
  const running = pages.start(query, options, onHit, 0, watch?.onPage);
  watch?.signal.addEventListener("abort", running.cancel, { once: true });
  const { cancelled } = await running.done;
  // Another `search` on the same drawing means that its pages were rearranged during the run, and
  // the page numbers found are out of date. Only a listed search that wasn't aborted starts over.
  const areMoved = isListed && state.doc === open && open.search !== search;
  if (areMoved && !watch?.signal.aborted) return drawingHits(adapter, open, query, choices, { watch });
  found.sort((a, b) => a.hit.page - b.hit.page || a.hit.range.start - b.hit.range.start);
  // Answers in forms only fill what is left: with a limit of 10 and 8 hits found, at most 2 are
  // added.
  if (!cancelled && open.forms) {
    found.push(...answerHits(open.forms, query, options).slice(0, limit - found.length));
  }
  found.sort((a, b) => a.hit.page - b.hit.page); // what is filled in comes behind the page's own text
  // Cancelled below the limit means stopped from outside, and such a partial result must not
  // replace the kept hits. A run that reached the limit cancelled itself and is kept.
  const isReplaced = cancelled && found.length < limit;
  // Stored after the last sort, because `textHit` takes each index from this same order.
  if (isListed && state.doc === open && !isReplaced) open.searchHits = found.map(({ hit }) => hit);
  return found.map(textHit);
}

function previewHits(preview: OpenPreview, hits: readonly SearchHit[]): readonly TextHit[] {
  preview.searchHits = hits;
  return hits.map(shownHit).map(textHit);
}

/**
 * Any text beside the match counts as clipped on that side; an empty `before` or `after` doesn't.
 */
function shownHit(hit: SearchHit): FoundHit {
  const { before, after } = hit.context;
  return { hit, context: { ...hit.context, clippedStart: before !== "", clippedEnd: after !== "" } };
}

function textHit({ hit, context }: FoundHit, index: number): TextHit {
  return { page: hit.page + 1, index, text: hit.text, ...(context && { context }) };
}

/** The list in the interface no longer fits the pages. */
export function forgetHits(open: OpenDrawing): void {
  open.searchHits = [];
  const { search } = appStore.get();
  // A search that isn't answered yet keeps its state in the store.
  if (search.isAnswered) appStore.set({ search: { ...search, hits: [], current: -1, isAnswered: false } });
}
