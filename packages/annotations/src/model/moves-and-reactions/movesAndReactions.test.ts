/*
 * Covers how reactions are made, recognised and grouped, and the order in which viewports are
 * listed. One line markup and one heart reply to it are built at load and shared by the tests,
 * which spread the reply into changed copies instead of altering it.
 */
import { makeScale } from "@quorvel/measure/scales/scale";
import { expect, test } from "vitest";
import type { NoteMarkup } from "../markupRecord";
import { createAnnotation } from "../operations/createAndUpdate";
import { addReaction, groupReactions, isReaction, REACTION_EMOJI } from "./reactions";
import { viewportVpEntries } from "./viewportEntries";

const [THUMB, HEART] = REACTION_EMOJI;
const line = createAnnotation("line", {
  page: 0,
  start: { x: 0, y: 0 },
  end: { x: 9, y: 9 },
  startEnding: "None",
  endEnding: "None",
  leader: null,
  caption: null,
});
const reaction = addReaction(line, HEART, "Ann");

test("a reaction is a marked reply with one of the emoji", () => {
  expect(reaction).toMatchObject({ inReplyTo: line.id, contents: HEART, author: "Ann" });
  // This heart lacks the variation selector U+FE0F that ends HEART; emoji are compared exactly, so
  // it is refused.
  expect(() => addReaction(line, "\u2764", "Ann")).toThrow("not a reaction emoji");
});

// Each row changes one field of a valid reaction, so a false result comes from that field alone.
test.each<[changes: Partial<NoteMarkup>, result: boolean]>([
  [{ contents: `${HEART} ` }, true],
  [{ contents: "\u2764" }, false],
  [{ replyType: "group" }, false],
  [{ inReplyTo: null }, false],
  [{ state: "Unmarked" }, false],
])("a reply with %j is a reaction: %s", (changes, result) => {
  expect(isReaction({ ...reaction, ...changes })).toBe(result);
});

test("groups reactions in their fixed order and lists the first authors only", () => {
  // One author more than the list holds: the count stays 21 while the names stop at "19".
  const hearts = Array.from({ length: 21 }, (_, index) => ({ emoji: HEART, author: `${index}` }));
  const others = [
    { emoji: "x", author: "a" },
    { emoji: THUMB, author: "a" },
    { emoji: THUMB, author: "a" },
  ];
  // The unknown "x" forms no group, and an author's second thumb is counted but not listed again.
  expect(groupReactions([...hearts, ...others])).toEqual([
    { emoji: THUMB, count: 2, authors: ["a"] },
    { emoji: HEART, count: 21, authors: hearts.slice(0, 20).map(({ author }) => author) },
  ]);
});

test("lists the largest viewport first", () => {
  const viewport = (id: string, size: number) => ({
    id,
    page: 0,
    name: id,
    box: { x1: 0, y1: 0, x2: size, y2: size },
    scale: makeScale(1, "in", 10, "ft"),
  });
  // The smaller box goes in first, so only sorting by area, 8100 before 100, gives the expected
  // order.
  const entries = viewportVpEntries([viewport("detail", 10), viewport("plan", 90)], { display: "decimal", places: 2 });
  expect(entries.map(({ name, bbox }) => [name, bbox])).toEqual([
    ["plan", [0, 0, 90, 90]],
    ["detail", [0, 0, 10, 10]],
  ]);
  expect(entries[0].measure.distance[0]).toMatchObject({ unit: "ft", precision: 100 });
});
