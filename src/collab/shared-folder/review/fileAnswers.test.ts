/*
 * Compares markups read back from a file that was edited elsewhere with those the people here
 * have. The first test hands unknownAnswers known, deleted, renumbered and new markups at once;
 * the second gives changedThere three versions of one list. Both work on plain objects, without a
 * drawing or a PDF.
 */
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { makeReply } from "@quorvel/annotations/model/operations/createAndUpdate";
import { expect, test } from "vitest";
import { changedThere, unknownAnswers } from "./fileAnswers";
import { square } from "./testReviewers";

test("answers that another program wrote into a shared drawing's file are found, and nothing else", () => {
  const old = { ...square("pdf-0-7", "Which bolt?", "Karl"), modifiedAt: 5000 };
  const [own, gone] = [square("a", "Weld"), square("b", "Deleted here")];
  const accepted = { status: "accepted", author: "Karl", date: "2027-01-02T03:00:00.000Z" } as const;
  const data = { [MARKUP_DATA_KEYS.status]: "accepted", [MARKUP_DATA_KEYS.history]: [accepted] };
  // The other program has numbered its objects anew, and given the old number to a new one.
  const renumbered: Annotation = { ...old, id: "pdf-0-9" };
  const news = square("pdf-0-7", "Late", "Karl");
  // The reply points at pdf-0-9, the file's number for the old question, so the result has to lead
  // back to pdf-0-7.
  const reply = makeReply(renumbered, { contents: "M20", author: "Karl" }, { idGenerator: () => "pdf-0-12" });
  const { added, decided } = unknownAnswers([{ ...own, data }, gone, renumbered, news, reply], {
    present: [own, old],
    read: [own, gone, old],
    // Knows pdf-0-7 although "Late" bears that id in the file: if numbered ids were looked up here
    // instead of by sight, "Late" would be skipped.
    knows: (id) => ["a", "b", "pdf-0-7"].includes(id),
  });
  expect([...added.values()].map(({ contents, inReplyTo }) => [contents, inReplyTo])).toEqual([
    ["Late", null],
    ["M20", "pdf-0-7"],
  ]);
  expect(new Set([...added.values(), old].map(({ id }) => id)).size).toBe(3);
  expect(decided).toMatchObject([{ id: "a", contents: "Weld", data: { [MARKUP_DATA_KEYS.status]: "accepted" } }]);
});

test("of markups that were changed in the file the newer version holds, and no words are lost", () => {
  const version = (id: string, contents: string, second: number) => ({
    ...square(id, contents),
    modifiedAt: second * 1000,
  });
  const ids = ["untouched", "theirs", "ours", "theirs later", "ours later", "no date"];
  const before = ids.map((id) => version(id, "Weld", 1));
  const versions = (changes: Readonly<Record<string, readonly [string, number]>>) =>
    before.map((markup) => (changes[markup.id] ? version(markup.id, ...changes[markup.id]!) : markup));
  const here = versions({
    ours: ["Here", 2],
    "theirs later": ["Here", 2],
    "ours later": ["Here", 4],
    "no date": ["Here", 2],
  });
  // "no date" has new words but still stands at second 1, so the version here, at second 2, counts
  // as newer.
  const there = versions({
    theirs: ["There", 3],
    "theirs later": ["There", 3],
    "ours later": ["There", 3],
    "no date": ["There", 1],
  });
  const changed = changedThere({ there, here, before, taken: [] });
  // Replies get ids of their own, so they are listed under the markup they answer. "ours later"
  // yields only a reply: 4 against 3 leaves the markup here as it is.
  expect(changed.map(({ id, contents, inReplyTo }) => [inReplyTo ?? id, contents, inReplyTo !== null])).toEqual([
    ["theirs", "There", false],
    ["theirs later", "There", false],
    ["theirs later", "Here", true],
    ["ours later", "There", true],
    ["no date", "There", true],
  ]);
  // Without this the next save would add the same replies again.
  expect(changedThere({ there, here, before, taken: there })).toEqual([]);
});
