/*
 * Moves squares and links through one rearrangement of pages and checks both the page that each
 * lies on and the page that a link leads to.
 */
import { linkToXfdf } from "@quorvel/core/links/linkRecord";
import { expect, test } from "vitest";
import { linkedPageOf, markupOnMovedPages } from "./markupPages";
import type { Annotation } from "./markupRecord";
import { createAnnotation } from "./operations/createAndUpdate";

/** Page 2 of 4 went, and the last one stands first now. */
const way = (page: number) => [1, -1, 2, 0][page] ?? -1;
const square = (page: number) => createAnnotation("square", { page, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 });
const link = (page: number, to: number) => {
  const rect = { x1: 0, y1: 0, x2: 9, y2: 9 };
  const target = { kind: "page", page: to, at: { x: 5, y: 6, zoom: 2 } } as const;
  return createAnnotation("unknown", { page, element: linkToXfdf({ id: "a", page, rect, target, source: "markup" }) });
};

test("markups go along with their pages, and links lead to the same ones", () => {
  const placesOf = (markup: Annotation) => {
    const moved = markupOnMovedPages(markup, way);
    return moved && [moved.page, linkedPageOf(moved)];
  };
  // Pages 0, 2 and 3 go to 1, 2 and 0. The link from 0 to 3 thus lies on 1 and leads to 0; the
  // last two are null because their target or their own page is gone.
  expect([square(0), square(1), link(0, 3), link(3, 2), link(0, 1), link(1, 0)].map(placesOf)).toEqual([
    ...[[1, null], null, [1, 0], [0, 2], null, null],
  ]);
  // Page 2 keeps its place, so the same record must come back.
  const unmoved = link(2, 2);
  expect(markupOnMovedPages(unmoved, way)).toBe(unmoved);
});
