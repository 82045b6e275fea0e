/*
 * Checks that a new search can take over while an earlier pattern is still being matched.
 */
import { expect, test } from "vitest";
import { buildPageText } from "../page-text/building/buildPageText";
import { testLines } from "../page-text/testRuns";
import { PageSearch } from "./text-search/pageSearch";

const search = (text: string) => new PageSearch({ get: async (page) => buildPageText(page, testLines(text)) }, 1);

test("a pattern that never comes to an end stops neither the page nor the next search", async () => {
  // The 60 letters split among the nested groups in about 2^59 ways, and the mark after them makes
  // the pattern fail.
  const pages = search(`${"a".repeat(60)}! a1`);
  const endless = pages.start("(a+)+$", { regex: true }, () => {});
  // Gives the first pattern time to get going before it is replaced.
  await new Promise((resolve) => setTimeout(resolve, 300));
  const found: string[] = [];
  const next = pages.start("A\\d", { regex: true }, (hit) => found.push(hit.text));
  expect(await endless.done).toMatchObject({ hits: 0, cancelled: true });
  expect(await next.done).toEqual({ hits: 1, pagesSearched: 1, cancelled: false });
  expect(found).toEqual(["a1"]);
});
