/*
 * Writes two states of a drawing as XFDF and checks that comparing the texts leaves the markups
 * that differ and those alone. What is read from the shortened texts must equal what the full ones
 * give.
 */
import { expect, test } from "vitest";
import type { Annotation } from "../model/markupRecord";
import { createAnnotation } from "../model/operations/createAndUpdate";
import { withDecisions } from "../model/reviewData";
import { differingMarkups } from "./differingMarkups";
import { readXfdf, writeXfdf } from "./documents";
import { reviewNotes } from "./reviewNotes";

const square = (id: string, contents = ""): Annotation => {
  const box = { x1: 10, y1: 10, x2: 30, y2: 30 };
  return { ...createAnnotation("square", { id, page: 0, box, rotation: 0 }), contents };
};
const decided = (markup: Annotation, status: "accepted" | "rejected"): Annotation => ({
  ...markup,
  data: withDecisions(markup.data, [{ status, author: "Ann", date: null }]),
});
/**
 * The review notes come after all the markups, so a decision is an element apart from the markup
 * that it answers.
 */
const textOf = (...markups: Annotation[]) => writeXfdf([...markups, ...markups.flatMap(reviewNotes)]);

test("only markups that differ are left, with all that is read into them", () => {
  // Serves as contents and as an id, so tags, quotes and the end of the list must not be found
  // inside a value.
  const awkward = 'a<b> & "c" </annots>';
  const same = [square("same", `${awkward}\n/>`), decided(square("decided"), "accepted")];
  const before = textOf(...same, square(awkward, "old"), decided(square("judged"), "accepted"), square("gone"));
  const after = textOf(square("new"), ...same, square(awkward, "new"), decided(square("judged"), "rejected"));
  const { texts, ids } = differingMarkups(before, after);
  const read = (text: string) => new Map(readXfdf(text).annotations.map((markup) => [markup.id, markup]));
  const [then, now] = texts.map(read);
  // The markup "judged" is the same in both texts; only the note that answers it differs, and that
  // brings it in.
  expect([...then!.keys()]).toEqual([awkward, "judged", "gone"]);
  expect([...now!.keys()]).toEqual(["new", awkward, "judged"]);
  expect(now).toEqual(new Map([...read(after)].filter(([id]) => now!.has(id))));
  // The ids of the review notes follow these five.
  expect(ids[0].slice(0, 5)).toEqual(["same", "decided", awkward, "judged", "gone"]);
  expect(differingMarkups(textOf(), textOf(square("a"))).ids).toEqual([[], ["a"]]);
});
