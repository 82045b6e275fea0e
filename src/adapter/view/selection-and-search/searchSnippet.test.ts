/*
 * Checks that collapsing the double space doesn't count as clipping, while words left out on
 * either side of a five-letter context do.
 */
import { expect, test } from "vitest";
import { searchSnippet } from "./searchSnippet";

test("a snippet tells where it was clipped", () => {
  const text = "The pump  stands in the plant room on the roof";
  expect(searchSnippet(text, 10, 16)).toMatchObject({ before: "The pump ", match: "stands", clippedStart: false });
  expect(searchSnippet(text, 24, 29, 5, 5)).toEqual({
    ...{ before: "the ", match: "plant", after: " room", clippedStart: true, clippedEnd: true },
  });
});
