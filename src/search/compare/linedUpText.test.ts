/*
 * Checks the text comparison on small pages built from words at given places. Most cases compare a
 * grid of twelve room numbers with a changed version of it and look at the reported changes, the
 * match count and the shared area. The last case tests the grouping of words directly.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { buildPageText } from "@quorvel/text/page-text/building/buildPageText";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import { testRun } from "@quorvel/text/page-text/testRuns";
import { expect, test } from "vitest";
import { placeWords } from "./lined-up-text/placedWords";
import { clusterWords } from "./lined-up-text/wordClusters";
import { linedUpTextDiff } from "./linedUpText";

type Placed = readonly [text: string, x: number, y: number];

const pageOf = (...words: readonly Placed[]): PageText =>
  buildPageText(
    0,
    words.map(([text, x, y]) => testRun(text, x, y)),
  );

/** Room numbers in rows, 100 apart. */
const rooms = Array.from({ length: 12 }, (_, index): Placed => [`R${index}`, 100 * (index % 4), 100 * (index >> 2)]);
/**
 * Leaves points where they are, for pages that already lie on each other.
 */
const same = (point: Point) => point;
const textsOf = (changes: readonly { readonly kind: string; readonly before: string; readonly after: string }[]) =>
  changes.map(({ kind, before, after }) => `${kind}: ${before} > ${after}`);

// R0 starts at (0, 0). A move to (8, 3) is about 8.5 units and counts as no change, while (150,
// 150) is about 212 away and gives an insertion and a deletion.
test.each<[string, readonly Placed[], readonly string[]]>([
  ["the same words", rooms, []],
  ["one moved a little", [...rooms.slice(1), ["R0", 8, 3]], []],
  ["one moved far", [...rooms.slice(1), ["R0", 150, 150]], ["inserted:  > R0", "deleted: R0 > "]],
  ["another word in its place", [...rooms.slice(1), ["X7", 2, 0]], ["replaced: R0 > X7"]],
  ["a new note of two lines", [...rooms, ["New", 50, 162], ["door", 50, 150]], ["inserted:  > New door"]],
])("%s", (_, after, changes) => {
  const found = linedUpTextDiff(pageOf(...rooms), pageOf(...after), same);
  expect(textsOf(found.changes)).toEqual(changes);
  expect(found).toMatchObject({ sameDrawing: true, hiddenCount: 0 });
});

test("moves the original onto the revision first", () => {
  const moved = rooms.map(([text, x, y]): Placed => [text, x + 500, y + 40]);
  const found = linedUpTextDiff(pageOf(...rooms), pageOf(...moved), ({ x, y }) => ({ x: x + 500, y: y + 40 }));
  expect(found).toMatchObject({ changes: [], matched: 12, share: 1 });
  // Without the mapping, the same two pages share no match, so the mapping is what the first check
  // depends on.
  expect(linedUpTextDiff(pageOf(...rooms), pageOf(...moved), same)).toMatchObject({ matched: 0, sameDrawing: false });
});

test("holds back what lies outside the area that both show", () => {
  // The rooms end near x = 300, so a word at x = 2000 lies far outside what both pages show.
  const after = pageOf(...rooms, ["Legend", 2000, 0]);
  const found = linedUpTextDiff(pageOf(...rooms), after, same);
  expect([found.changes, textsOf(found.hidden)]).toEqual([[], ["inserted:  > Legend"]]);
  const all = linedUpTextDiff(pageOf(...rooms), after, same, { sharedAreaOnly: false });
  expect([textsOf(all.changes), all.sharedArea]).toEqual([["inserted:  > Legend"], null]);
  // Without an original there is no shared area, so the new word is reported and not held back.
  expect(linedUpTextDiff(null, pageOf(["one", 0, 0]), same)).toMatchObject({
    share: 1,
    sharedArea: null,
    changes: [{}],
  });
});

test("pairs thousands of equal words, each with its own", () => {
  // A field of 50 by 50 words, 20 apart. After the shift by 4 each word's own partner is 4 away
  // and the next equal one 16, so nearest first finds the right one.
  const words = Array.from(
    { length: 2500 },
    (_, index): Placed => ["D", 20 * (index % 50), 20 * Math.floor(index / 50)],
  );
  const shifted = words.map(([text, x, y]): Placed => [text, x + 4, y]);
  const found = linedUpTextDiff(pageOf(...words), pageOf(...shifted), same);
  expect(found).toMatchObject({ matched: 2500, changes: [] });
});

test("groups words by what stands between them", () => {
  // Between a and b lie 12 units, between b and c 88, and d stands 300 to the right of c.
  const words = placeWords(pageOf(["a", 0, 0], ["b", 0, 12], ["c", 0, 100], ["d", 300, 100]), false);
  const groups = clusterWords(words).map((members) =>
    members
      .map(({ key }) => key)
      .sort()
      .join(""),
  );
  // Sorted within and across groups, so the check doesn't depend on the order in which groups
  // come.
  expect(groups.sort()).toEqual(["ab", "c", "d"]);
});
