/*
 * Lays a whole draft over a store whose order differs from the draft's, and checks the resulting
 * order from back to front.
 */
import type { Drawing } from "@app/state/drawing/drawing";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { expect, test } from "vitest";
import type { KeptWork } from "../drafts/draftTexts";
import { pageWay } from "../drafts/pageWays";
import { markupsWithWork } from "./layingOver";

const square = (id: string) =>
  createAnnotation("square", { id, page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 });

test("what a draft doesn't know stays over what it was over", () => {
  const store = new AnnotationStore();
  for (const id of ["first", "a", "b", "theirs", "next", "drawn since"]) store.add(square(id));
  const markups = new Map(["b", "a"].map((id) => [id, store.get(id)!]));
  const work = { markups, gone: new Set(), whole: {} } as unknown as KeptWork;
  const laid = markupsWithWork({ store } as Drawing, work, pageWay(["1"], ["1"]), new Set(["drawn since"]));
  // The draft gives b, a. "first" has nothing below it and goes to the front of the list; "theirs"
  // follows b, "next" follows "theirs", which leaves a after them. The touched markup is put last.
  expect(laid?.map(({ id }) => id)).toEqual(["first", "b", "theirs", "next", "a", "drawn since"]);
});
