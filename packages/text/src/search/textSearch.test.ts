/*
 * Tests the search at two levels. The first group compiles a query, runs it on one made-up page
 * and compares the texts, places and contexts of the hits. The second group runs PageSearch over a
 * made-up drawing whose page 5 can't be read, and checks page order, counts, cancelling and
 * errors.
 */
import { describe, expect, test } from "vitest";
import { buildPageText } from "../page-text/building/buildPageText";
import type { PageText } from "../page-text/building/pageText";
import { testLines } from "../page-text/testRuns";
import type { SearchHit } from "./searchHit";
import { compileSearch } from "./text-search/compileSearch";
import { hitContext } from "./text-search/hitContext";
import { PageSearch, type PageTextSource } from "./text-search/pageSearch";
import { tagText } from "./text-search/searchableText";
import type { SearchOptions } from "./text-search/searchOptions";
import { searchPage } from "./text-search/searchPage";

const pageOf = (text: string, page = 0): PageText => buildPageText(page, testLines(text));

/**
 * Gives the hits as they stand on the page, not in the form that was compared: the query "big"
 * file in straight quotes brings back the curly quotes and the ligature.
 */
function found(text: string, query: string, options: SearchOptions = {}): string[] {
  return searchPage(pageOf(text), compileSearch(query, options)).map((hit) => hit.text);
}

describe("searching a page", () => {
  const regex = { regex: true };
  const tag = { tag: true };
  const wildcard = { wildcard: true };
  const wholeWord = { wholeWord: true };

  // The same text can match or not by its options. "re-\nenter" is compared as "reenter" in a
  // plain search, since the hyphen and the break after it drop out, but as "re- enter" for a
  // pattern, so "reenter" finds nothing. A tag search with wildcards keeps its blanks: without
  // them "vav-12\nDoor" would become "vav12door", and the star would run on into the next word.
  test.each<[text: string, query: string, options: SearchOptions, hits: string[]]>([
    ["Door DOOR", "door", {}, ["Door", "DOOR"]],
    ["Door DOOR", "Door", { caseSensitive: true }, ["Door"]],
    ["fire rated\ndoor", "rated  door", {}, ["rated\ndoor"]],
    ["to reenter", "re-enter", {}, ["reenter"]],
    ["to re-\nenter", "reenter", {}, ["re-\nenter"]],
    ["to re-\nenter", "reenter", regex, []],
    ["the “big” ﬁle", '"big" file', {}, ["“big” ﬁle"]],
    ["Caf\u00e9 Cafe\u0301s", "cafe\u0301", {}, ["Caf\u00e9", "Cafe\u0301"]],
    ["ש\u05c1\u05b8ל", "ש\u05b8\u05c1", {}, ["ש\u05c1\u05b8"]],
    ["cafe\u0301s", "caf\u00e9", { wholeWord: true }, []],
    ["a b", "  ", {}, []],
    ["door indoor", " door", {}, []],
    ["indoor door", " door", {}, [" door"]],
    ["1.5 (a+b)", "(a+b)", {}, ["(a+b)"]],

    ["ahu 1, AHU_1, A.H.U/1, AHU 2", "AHU-1", tag, ["ahu 1", "AHU_1", "A.H.U/1"]],
    ["AHU-1", "ahu1", tag, ["AHU-1"]],
    ["AHU-1 by AHU 2, vav-12\nDoor", "AHU-?", { ...tag, ...wildcard }, ["AHU-1", "AHU 2"]],
    ["AHU-1 by AHU 2, vav-12\nDoor", "V.A.V 1*", { ...tag, ...wildcard }, ["vav-12"]],
    ["AHU-\n1", "AHU-1", {}, ["AHU-\n1"]],

    ["ab a1b axyzb a b a-b", "a*b", wildcard, ["ab", "a1b", "axyzb", "a-b"]],
    ["a1b ab a*b", "a?b", wildcard, ["a1b"]],
    ["ab a*b", "a**b", wildcard, ["a*b"]],
    ["a*b ab", "a*b", {}, ["a*b"]],
    ["😀 ok", "*", wildcard, ["ok"]],

    ["doors door. (door) outdoor", "door", wholeWord, ["door", "door"]],
    ["😀😀 ab", "😀", wholeWord, ["😀", "😀"]],
    ["😀a😀b", "😀?", { ...wildcard, wholeWord: true }, ["😀a", "😀b"]],

    ["M12 and m7", "m\\d+", regex, ["M12", "m7"]],
    ["M12 and m7", "m\\d+", { ...regex, caseSensitive: true }, ["m7"]],
    ["M12 and m7", "x*", regex, []],
    ["M12", "", regex, []],
  ])("%j has %j with %o: %j", (text, query, options, hits) => expect(found(text, query, options)).toEqual(hits));

  // The hit is compared as "firerated" but its range counts the page's own characters: "fire"
  // starts at 8, the hyphen and the line break are 12 and 13, and "rated" ends before 19. It gets
  // one quad for each of its two lines.
  test("tells where a hit is", () => {
    const [hit] = searchPage(pageOf("Fit the fire-\nrated door", 4), compileSearch("firerated"));
    expect(hit).toMatchObject({ page: 4, range: { page: 4, start: 8, end: 19 } });
    expect(hit.quads).toHaveLength(2);
    expect(hit.context).toEqual({ before: "Fit the ", match: "fire- rated", after: " door" });
  });

  // Seven characters before the match give "wofold ", a cut word, so nothing is left. Nine after
  // it give "  four fi": the cut "fi" goes and the two blanks become one.
  test("leaves cut words out of a hit's context", () => {
    expect(hitContext("one twofold three  four fivefold six", 12, 17, 7, 9)).toEqual({
      before: "",
      match: "three",
      after: " four",
    });
  });

  test("gives the tag form of a text", () => expect(tagText("VAV‑12.3 / b")).toBe("vav123b"));
});

describe("searching a drawing", () => {
  // Each page that can be read holds "door" twice. A small batch size makes the ten pages take
  // several batches.
  function search({ pageCount = 10, words }: { pageCount?: number; words?: PageTextSource["words"] } = {}) {
    const visited: number[] = [];
    const source = {
      words,
      async get(page: number): Promise<PageText> {
        // Notes a page when it is first asked for, even if reading it then fails, and only once if
        // it is asked for again.
        if (!visited.includes(page)) visited.push(page);
        if (page === 5) throw new Error("unreadable");
        return pageOf(`door ${page} door`, page);
      },
    };
    return { visited, search: new PageSearch(source, pageCount, { batchSize: 3 }) };
  }

  test("goes round all pages from the given one and skips those that can't be read", async () => {
    const { visited, search: pages } = search();
    const hits: SearchHit[] = [];
    const { done, generation } = pages.start("door", {}, (hit) => hits.push(hit), 7);
    // Nine of the ten pages can be read, with two hits each. Page 5 is visited but not counted as
    // searched.
    expect(await done).toEqual({ hits: 18, pagesSearched: 9, cancelled: false });
    expect(visited).toEqual([7, 8, 9, 0, 1, 2, 3, 4, 5, 6]);
    expect(hits.slice(0, 3).map(({ page }) => page)).toEqual([7, 7, 8]);
    expect([generation, pages.generation]).toEqual([1, 1]);
  });

  test("reads the places of those pages alone that have a hit", async () => {
    // Pages 1, 5 and 9 have the word. Page 5 fails when its places are read, which leaves two hits
    // each on the other two, yet it counts as searched because its words were read.
    const { visited, search: pages } = search({ words: async (page) => (page % 4 === 1 ? "a door" : "a wall") });
    const told: number[] = [];
    const { done } = pages.start(
      "door",
      {},
      () => {},
      0,
      (count) => told.push(count),
    );
    expect(await done).toEqual({ hits: 4, pagesSearched: 10, cancelled: false });
    expect(visited).toEqual([1, 5, 9]);
    expect(told).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9]);
  });

  test("stops at once when it is cancelled or replaced", async () => {
    const { search: pages } = search();
    // The listener uses the search that it belongs to, so no hit may be told before start returns.
    // Two hits on page 0 and the first on page 1 make three.
    const first = pages.start("door", {}, ({ page }) => page === 1 && first.cancel());
    expect(await first.done).toEqual({ hits: 3, pagesSearched: 2, cancelled: true });

    const second = pages.start("door", {}, () => {});
    // A query that doesn't compile throws from start itself and takes no generation: the next
    // search is the third, not the fourth.
    expect(() => pages.start("(", { regex: true }, () => {})).toThrow(SyntaxError);
    const third = pages.start("nothing", {}, () => {});
    // Cancelling a search that was replaced long ago must not touch the one now running.
    first.cancel();
    expect(await second.done).toMatchObject({ cancelled: true });
    expect(await third.done).toEqual({ hits: 0, pagesSearched: 9, cancelled: false });
    expect(third.generation).toBe(3);
  });

  test("ends with the error of its listener", async () => {
    const { done } = search().search.start("door", {}, () => {
      throw new Error("listener");
    });
    await expect(done).rejects.toThrow("listener");
  });

  test("has nothing to do in an empty drawing", async () => {
    // The start page lies beyond the empty drawing, and the search must still come to an end.
    expect(await search({ pageCount: 0 }).search.start("door", {}, () => {}, 3).done).toMatchObject({
      pagesSearched: 0,
    });
  });
});
