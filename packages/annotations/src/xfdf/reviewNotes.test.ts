/*
 * Checks that review decisions made as notes end up on the markup they are about, and can be
 * written as notes again. Small builders put XFDF texts together, and `told` cuts the annotations
 * read from them down to id, answered id, status and history for comparing.
 */
import { expect, test } from "vitest";
import { readReviewStatus, readStatusHistory } from "../model/reviewData";
import { readXfdf, writeXfdf } from "./documents";
import { reviewNotes, withNotedDecisions } from "./reviewNotes";

const xfdf = (...elements: string[]) =>
  `<xfdf xmlns="http://ns.adobe.com/xfdf/"><annots>${elements.join("")}</annots></xfdf>`;
const square = '<square page="0" rect="10,10,60,40" name="q" title="Otto" date="D:20240101000000Z"/>';
/**
 * The day is pasted into the date text as it is, so it needs two digits.
 */
const note = (name: string, answered: string, day: number, more: string) =>
  `<text page="0" rect="10,10,20,20" name="${name}" inreplyto="${answered}" date="D:202402${day}000000Z" ${more}/>`;
const decision = (name: string, answered: string, day: number, by: string, state: string) =>
  note(name, answered, day, `title="${by}" statemodel="Review" state="${state}"`);

const told = (text: string) =>
  readXfdf(text).annotations.map(({ id, inReplyTo, data }) => [
    ...[id, inReplyTo, readReviewStatus(data["review.status"])],
    readStatusHistory(data["review.history"]).map(({ status, author }) => `${author}: ${status}`),
  ]);

test("everybody's decisions come from the notes of other programs, and go to them as notes", () => {
  // The later decision stands first and answers the earlier one, so the history must be sorted by
  // date and the chain followed back to "q". The plain reply "r" moves to "q" as well, while "far"
  // stays a note, since its subject is nowhere to be found.
  const text = xfdf(
    square,
    decision("s2", "s1", 12, "Carl", "Rejected"),
    decision("s1", "q", 11, "Bea", "Accepted"),
    note("r", "s2", 13, 'title="Bea"'),
    decision("far", "elsewhere", 11, "Bea", "Completed"),
  );
  const read = [
    ["q", null, "rejected", ["Bea: accepted", "Carl: rejected"]],
    ["r", "q", "open", []],
    ["far", "elsewhere", "open", []],
  ];
  expect(told(text).sort()).toEqual(read.sort());
  const { annotations } = readXfdf(text);
  const written = writeXfdf([...annotations, ...annotations.flatMap(reviewNotes)]);
  expect(told(written).sort()).toEqual(read.sort());
  // With the private data cut out, only the notes can still tell the decisions. The reading before
  // had both and must not count them twice.
  const others = written.replace(/<quorvel-data>.*?<\/quorvel-data>/gs, "");
  expect(told(others).sort()).toEqual(read.sort());
  expect(others).toMatch(/<text [^>]*flags="hidden,[^>]*inreplyto="q"[^>]*state="Rejected" statemodel="Review"/);
});

test("a decision about a markup of the drawing, and one that was taken back", () => {
  const [markup] = readXfdf(xfdf(square, decision("s", "q", 11, "Bea", "Accepted"))).annotations;
  const { annotations } = readXfdf(xfdf(decision("t", "q", 12, "Bea", "None")));
  // The second text lacks the square, so "q" comes from the lookup. It is returned changed, and
  // the note that took the decision back is used up.
  const [changed, ...more] = withNotedDecisions(annotations, (id) => (id === "q" ? markup : undefined));
  expect([changed.id, changed.data["review.status"], more]).toEqual(["q", "open", []]);
  expect(reviewNotes(changed)).toEqual([]);
});
