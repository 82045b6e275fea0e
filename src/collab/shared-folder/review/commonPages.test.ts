/*
 * Pins down that a drawing's pages keep their shared places when its file is reordered, cut or
 * extended, and how one order wins among those people tell. The ids are the names in capitals, so
 * each result shows which page took which place.
 */
import { expect, test } from "vitest";
import { CommonPages, orderTold, type PageOrder, readPageOrder } from "./commonPages";

/** The pages of a file, each with its name in capitals as its id. */
const pages = (names: string) => new Map(names.split(" ").map((name) => [name.toUpperCase(), name]));

// In "a x b c" the file still has b, so x is new and goes last; in "a x c" b is gone, and x takes
// its place.
test.each<[string, string, string]>([
  ["as it was", "a b c", "A B C"],
  ["in another order", "c a b", "A B C"],
  ["without a page", "a c", "A missing-1 C"],
  ["with a new page", "a x b c", "A B C X"],
  ["with a changed page", "a x c", "A X C"],
  ["of other content throughout", "x y z", "X Y Z"],
])("the folder goes on counting the pages of a file that comes back %s", (_, file, ids) => {
  expect(CommonPages.of(pages(file), ["a", "b", "c"]).ids.join(" ")).toBe(ids);
});

test("pages that a save adds come last, in the place that somebody else has told for them", () => {
  const opened = CommonPages.of(pages("a b"), ["a", "b"]);
  expect(opened.with(pages("y b a"), [["a", "b", "x", "y"]]).ids).toEqual(["A", "B", "missing-2", "Y"]);
  // Place 0 is already held by A, so the second page named a is added under the free name a-2.
  const copied = new Map([["copy", "a"], ...pages("a b")]);
  expect(opened.with(copied, []).names).toEqual(["a", "b", "a-2"]);
});

test("one person can't have the others count the pages in another order", () => {
  const [order, turned]: PageOrder[] = [
    ["a", "b"],
    ["b", "a"],
  ];
  expect(orderTold(order, [], [turned])).toEqual(turned); // somebody has reordered the file
  expect(orderTold(order, [], [turned, order])).toEqual(order);
  // Two votes for a b beat the 1.5 of the filed b a, and a b c is then taken because it goes on
  // from the winner.
  expect(orderTold(turned, [], [turned, order, [...order, "c"], order])).toEqual([...order, "c"]);
  expect(orderTold(order, order, [turned, turned])).toEqual(order);
  expect([readPageOrder("a b"), readPageOrder("a a"), readPageOrder("a <b")]).toEqual([order, [], []]);
});
