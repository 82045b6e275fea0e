/*
 * Finds typed words, kinds of detail or a regular expression in the open drawing, and turns the
 * picked hits into redaction marks. A search goes through the text of the pages one by one, then
 * through the texts that lie on top, and leaves a list sorted by page, with the keys of the picked
 * hits, in pageEditStore. Marking reads that list back and compares it with the drawing as it is
 * then, because the places hold only while pages and markups stay as they were searched. Marked
 * results leave the list, so that they are not marked twice.
 */
import { showToast } from "@app/state/app-store/toasts";
import { callEngine, engineInFront, storeInFront } from "@app/state/engine-access/adapterAccess";
import { DETAIL_PATTERNS, findPatterns } from "@app/widgets/view-aids/findPatterns";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { pointDistance } from "@quorvel/core/geometry/point";
import { groupBy } from "@quorvel/core/groupBy";
import { isSameList } from "@quorvel/core/isSameList";
import { messageOf } from "@quorvel/core/messageOf";
import { characterQuad } from "@quorvel/text/page-text/building/characterBoxes";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import { rangeQuads } from "@quorvel/text/page-text/text-selection/rangeQuads";
import { askToRedact, isRedactionMark, markTexts, type TextToRedact } from "./redaction-marks/marks";
import { pageEditStore, type RedactionSearchState, type SearchResult } from "./redaction-marks/pageEditStore";
import { textsOnTop } from "./wordsOnTop";

export const DETAIL_KINDS = DETAIL_PATTERNS;

/**
 * What stands between commas. Those of 1,272.00 and 2,50 part no words, or every 1 of the drawing would be found; those of
 * 12,15,18 do.
 */
const WORDS = /(?:(?<!\w-?|\d[.,])(?:\d{1,3}(?:,\d{3})+|\d+(?:\.\d{3})*,\d{1,2})(?!\d|,\d)|[^,])+/g;

export function setRedactionSearch(patch: Partial<RedactionSearchState>): void {
  // Merges into the state of this very moment, so a patch of busy alone leaves results and picks
  // as they are.
  pageEditStore.set(({ search }) => ({ search: { ...search, ...patch } }));
}

/** Looks through all pages, and picks what it finds, except where that is doubtful. */
export async function runRedactionSearch(): Promise<void> {
  const { terms: typed, patterns, regex: isRegex, busy } = pageEditStore.get().search;
  const handles = engineInFront().engineHandles();
  const texts = handles?.text;
  // Nothing is awaited between this look at busy and the line that sets it, so two searches can't
  // overlap.
  if (!handles || !texts || busy) return;
  const words = (typed.match(WORDS) ?? []).map((word) => word.trim());
  // "1,272.00, door" gives the terms 1,272.00 and door; a blank stretch between two commas is
  // trimmed to nothing and dropped. An expression is not split at commas, so it leaves the terms
  // empty.
  const terms = isRegex ? [] : words.filter(Boolean);
  const regex = isRegex ? typed.trim() : "";
  if (terms.length + patterns.length === 0 && !regex) {
    const error = "Type a word or pick a kind of detail to find.";
    setRedactionSearch({ error, results: [], picked: [], ran: false });
    return;
  }
  if (regex && !isExpression(regex)) {
    // Earlier results and picks stay here, while a search for nothing clears them.
    setRedactionSearch({ error: "That pattern is not a valid regular expression." });
    return;
  }
  /** Otherwise the places are another drawing's by now. */
  const isThere = () => engineInFront().engineHandles()?.text === texts;
  setRedactionSearch({ busy: true, error: null });
  try {
    const results: SearchResult[] = [];
    for (let page = 0; page < handles.backend.pageCount; page++) {
      const pageText = await texts.get(page);
      // Another drawing may have come to the front during the wait. The stored results are left
      // alone then, and the finally block still clears busy.
      if (!isThere()) return;
      const isGap = (at: number) => isGapAfterNumber(pageText, at);
      const matches = findPatterns(pageText.text, { patterns, terms, isGap, ...(regex && { regex }) });
      results.push(...matches.map((match) => ({ ...match, page, key: `${page}:${match.start}:${match.end}` })));
    }
    // Taken before the texts on top are awaited, so that a list that changes meanwhile differs
    // from this one when marking compares them.
    const markups = groupBy(shownMarkups(), ({ page }) => page);
    for (const [index, { page, text, places }] of (await textsOnTop()).entries()) {
      const matches = findPatterns(text, { patterns, terms, ...(regex && { regex }) });
      const onTop = { page, markups: markups.get(page) ?? [] };
      const found = matches.map((match) => ({ ...match, ...onTop, quads: places(match.start, match.end) }));
      // The index tells apart several texts on one page, and "on top" keeps these keys from
      // meeting those of the page text, such as 0:14:20.
      results.push(...found.map((match) => ({ ...match, key: `${page}:on top ${index}:${match.start}` })));
    }
    if (!isThere()) return;
    // Sorting is stable: within a page, hits in the page text stay ahead of those on top.
    results.sort((a, b) => a.page - b.page);
    const picked = results.filter(({ isDoubtful }) => !isDoubtful).map(({ key }) => key);
    setRedactionSearch({ results, picked, ran: true });
  } catch (error) {
    const reason = messageOf(error);
    setRedactionSearch({ error: `The drawing could not be searched: ${reason}`, results: [], picked: [], ran: false });
  } finally {
    setRedactionSearch({ busy: false });
  }
}

/** How far a number begins after the last digit before it, in digits. A typed blank makes it 2 at most. */
const GAP = 2.4;

function isGapAfterNumber(text: PageText, blank: number): boolean {
  // Compares first corners of the two characters before the blank and the one after it. If the two
  // begin 5 apart, the limit is 12: a next character 10 away is no gap, one 13 away is.
  const [before, last, next] = [blank - 2, blank - 1, blank + 1].map((at) => characterQuad(text, at)[0]);
  return pointDistance(last, next) > GAP * pointDistance(before, last);
}

function shownMarkups(): readonly Annotation[] {
  // Redaction marks are left out, or marking some results would count as a change of the page's
  // markups and block marking the rest.
  return (storeInFront()?.all() ?? []).filter((markup) => !isRedactionMark(markup));
}

function isExpression(typed: string): boolean {
  // "/ab+c/i" is taken apart into ab+c and i. Text without the slashes doesn't match, so the
  // defaults make it the whole body, without flags.
  const [, body = typed, flags = ""] = /^\/(.+)\/([a-z]*)$/s.exec(typed) ?? [];
  try {
    new RegExp(body, flags);
    return true;
  } catch {
    return false;
  }
}

/** Makes redaction marks of the picked results, and asks whether to apply them where they are to go now. */
export async function markSearchResults(redactsNow: boolean): Promise<void> {
  const ids = await callEngine("Marking results", async (adapter) => {
    const texts = adapter.engineHandles()?.text;
    if (!texts) throw new Error("no drawing is open");
    const { results, picked } = pageEditStore.get().search;
    const chosen = new Set(picked);
    const places: TextToRedact[] = [];
    for (const { key, page, start, end, text, quads } of results) {
      if (!chosen.has(key)) continue;
      // Hits on top bring their quads from the search, as their start and end don't count in the
      // page text. Their check is the comparison of markups below.
      if (quads) {
        places.push({ page, text, quads });
        continue;
      }
      const pageText = await texts.get(page);
      if (pageText.text.slice(start, end) !== text) throw new Error("the pages have changed since the search");
      places.push({ page, text, quads: rangeQuads(pageText, { page, start, end }) });
    }
    // Looked at once more after the last wait. From here to markTexts nothing is awaited, so what
    // is checked still holds when the marks are made.
    if (adapter.engineHandles()?.text !== texts) throw new Error("the pages have changed since the search");
    const now = groupBy(shownMarkups(), ({ page }) => page);
    for (const { key, page, quads, markups = [] } of results) {
      if (!quads || !chosen.has(key) || isSameList(now.get(page) ?? [], markups)) continue;
      throw new Error(`the markups of page ${page + 1} have changed since the search`);
    }
    const marked = markTexts(places, "search");
    // Comes after markTexts, so if that throws, results and picks stay for another try.
    pageEditStore.set(({ search }) => ({ search: dropMarkedResults(search) }));
    return marked;
  })?.catch(() => []); // the person was told
  if (!ids || ids.length === 0) return;
  if (redactsNow) askToRedact(ids);
  else showToast(`${ids.length} ${ids.length === 1 ? "result" : "results"} marked for redaction.`);
}

function dropMarkedResults(search: RedactionSearchState): RedactionSearchState {
  const picked = new Set(search.picked);
  const results = search.results.filter(({ key }) => !picked.has(key));
  // When the last result is marked, ran goes back to false.
  return { ...search, results, picked: [], ran: search.ran && results.length > 0 };
}
