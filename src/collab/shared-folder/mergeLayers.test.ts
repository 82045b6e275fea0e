/*
 * Checks how names become slugs and how versions of one markup are merged. `versionOf` turns a
 * shorthand into entries, and the results are folded back into short strings to compare. The last
 * test merges two sets of versions, one of which knows more.
 */
import { expect, test } from "vitest";
import { authorSlug, mergeReviewerLayers, type SideEntry } from "./mergeLayers";

test.each([
  ["Ann Lee", "ann-lee"],
  ["Zoë O'Neil", "zoe-o-neil"],
  ["", "someone"],
  ["***", "someone"],
  ["x".repeat(50), "x".repeat(40)],
])("%j stands as %s in names of files", (name, slug) => {
  expect(authorSlug(name)).toBe(slug);
});

test("names in other scripts differ, too", () => {
  const slugs = ["Иван", "Мария", "山田"].map(authorSlug);
  expect(new Set(slugs).size).toBe(3);
  // None of these names has a Latin letter or digit to keep, so the slug falls back on a hash of
  // the whole name.
  for (const slug of slugs) expect(slug).toMatch(/^someone-[a-z0-9]+$/);
});

/** "ann5:text" is a version by Ann of time 5; without a text it is a deletion. */
function versionOf(text: string): SideEntry {
  const [, author, time, content] = /^([a-z]+)(\d+):(.*)$/.exec(text)!;
  // Title and time differ between authors on purpose: "ann1:a bob2:a" must still count as the same
  // content. For a deletion `&&` leaves the payload empty.
  const payload = content && `<square name="m" title="${author}" qv-modified="${time}" subject="${content}"/>`;
  return { id: "m", author: author!, modified: Number(time), payload: payload!, deleted: !content };
}

// In the third row Ann's deletion wins, so `m` itself is missing, Bob's text stays as `m~bob`, and
// nothing stands before the ">".
test.each([
  ["the later change wins", "ann1:a bob2:b", "m=b m~ann=a", "bob>m~ann"],
  ["the same change gives no copy", "ann1:a bob2:a", "m=a", ""],
  ["a newer deletion leaves what was changed meanwhile", "ann3: bob2:b", "m~bob=b", ">m~bob"],
  ["an older deletion is passed over", "ann1: bob2:b", "m=b", ""],
  ["among equal times the first author wins", "bob1:b ann1:a", "m=a m~bob=b", "ann>m~bob"],
])("%s", (_, versions, merged, told) => {
  const layers = versions.split(" ").map((text) => ({ author: "", markups: [versionOf(text)] }));
  const { markups, conflicts } = mergeReviewerLayers(layers);
  const shown = markups.map(({ id, payload }) => `${id}=${/subject="(.*?)"/.exec(payload)![1]}`);
  expect(shown.join(" ")).toBe(merged);
  expect(conflicts.map(({ kept, copied }) => `${kept}>${copied}`).join(" ")).toBe(told);
});

test("every lost version has a name of its own, whatever else is known", () => {
  const namesOf = (versions: string) => {
    const layers = versions.split(" ").map((text) => ({ author: "", markups: [versionOf(text)] }));
    return new Map(mergeReviewerLayers(layers).markups.map(({ id, modified }) => [modified, id]));
  };
  // Ann's version wins and Bob's of time 4 takes `m~bob`, so his of time 1 needs a number. That is
  // made from its content: knowing of time 2 as well must not change it, as counting would.
  const [few, more] = [namesOf("bob1:x bob4:y ann5:a"), namesOf("bob1:x bob2:z bob4:y ann5:a")];
  expect([few.get(4), few.get(1)]).toEqual(["m~bob", expect.stringMatching(/^m~bob-\d+$/)]);
  expect(more.get(1)).toBe(few.get(1));
  expect(new Set(more.values()).size).toBe(4);
});
