import { runOnceOpen } from "@app/drawings/opening/openInTurn";
import type { SearchChoices, SearchState, TextHit } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { onFrontChange } from "@app/state/drawing/front";
import { callEngine, engineInFront } from "@app/state/engine-access/adapterAccess";
import { showRightPanel } from "@app/state/sidePanels";
import { messageOf } from "@quorvel/core/messageOf";

const MAX_QUICK_QUERY = 80;
const PLAIN: SearchChoices = { caseSensitive: false, wholeWord: false, wildcard: false, tag: false };

/** How often people are told how far it is, in milliseconds. */
const TELL_EVERY = 200;

/** Ends the search before: only the last one is answered, while its drawing is in front. */
let running = new AbortController();
onFrontChange(() => running.abort());

/** Looks for a text in the drawing and shows the first hit. What was asked before is dropped. */
export async function searchText(typed: string): Promise<void> {
  const query = typed.trim();
  running.abort();
  running = new AbortController();
  const { signal } = running;
  if (query && appStore.get().doc.phase === "preview") runOnceOpen(() => void searchText(appStore.get().search.query));
  const nothingYet = { isAnswered: false, error: null, hits: [], current: -1, pagesSearched: 0 };
  setSearch({ query: typed, busy: query !== "", ...nothingYet });
  if (!query) {
    callEngine("Search", (adapter) => adapter.showHit(null, []));
    return;
  }
  try {
    const hits = await engineInFront().search(query, appStore.get().search, undefined, { signal, onPage: telling() });
    if (signal.aborted) return;
    setSearch({ busy: false, isAnswered: true, hits, current: hits.length > 0 ? 0 : -1 });
    showCurrentHit();
  } catch (failure) {
    const message = messageOf(failure);
    const isWaiting = /not implemented|not ready/i.test(message);
    if (!signal.aborted) {
      const error = isWaiting ? "Text search is waiting on the engine text package." : message;
      setSearch({ busy: false, isAnswered: true, error });
    }
  }
}

/** Gives up a search that still runs. */
export function stopSearch(): void {
  running.abort();
  if (appStore.get().search.busy) setSearch({ busy: false });
}

function telling(): (pages: number) => void {
  let told = performance.now();
  return (pagesSearched) => {
    const now = performance.now();
    if (now - told < TELL_EVERY) return;
    told = now;
    setSearch({ pagesSearched });
  };
}

export function stepSearchHit(steps: number): void {
  const { hits, current } = appStore.get().search;
  if (hits.length === 0) return;
  setSearch({ current: (((current + steps) % hits.length) + hits.length) % hits.length });
  showCurrentHit();
}

/** The first hits of a text, while the search itself stays as it is. Never fails. */
export async function quickSearch(text: string, limit = 5): Promise<readonly TextHit[]> {
  const query = text.trim().slice(0, MAX_QUICK_QUERY);
  if (!query || limit < 1 || appStore.get().doc.phase !== "ready") return [];
  try {
    return await engineInFront().search(query, PLAIN, limit);
  } catch {
    return [];
  }
}

/** Opens the search at one of the hits, as `quickSearch` counts them. */
export async function searchAndShowHit(query: string, index: number): Promise<void> {
  showRightPanel("search");
  setSearch(PLAIN); // by other rules there would be other hits
  await searchText(query);
  const { search } = appStore.get();
  if (search.query === query && index >= 1 && index < search.hits.length) stepSearchHit(index);
}

function showCurrentHit(): void {
  const { hits, current } = appStore.get().search;
  callEngine("Search", (adapter) => adapter.showHit(hits[current] ?? null, hits));
}

function setSearch(change: Partial<SearchState>): void {
  appStore.set(({ search }) => ({ search: { ...search, ...change } }));
}
