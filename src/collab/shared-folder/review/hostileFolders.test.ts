/*
 * Puts huge and broken input through the merging and reading of side files. The first two tests
 * hold `mergeVersions` and `readSideFile` to a ceiling in wall-clock milliseconds; the last
 * litters a folder that two reviewers share and checks that their changes still reach each other.
 */
import { expect, test } from "vitest";
import { readSideFile, type SideFile } from "./sideFileText";
import { PLAN, TestFolder, TestReviewer } from "./testReviewers";
import { mergeVersions, type SharedVersion } from "./versions";

const markup = (id: string, contents = "") => `<square name="${id}" page="0" rect="0,0,9,9" contents="${contents}"/>`;
/**
 * Two versions of one id differ in payload as soon as one is given an author, whose name becomes
 * the contents.
 */
const version = (id: string, more: Partial<SharedVersion> = {}): SharedVersion => ({
  ...{ id, author: "Eve", modified: 5, payload: markup(id, more.author), deleted: false, replaced: [] },
  ...more,
});

test.each<[string, (index: number) => SharedVersion[]]>([
  ["copies of one markup", (index) => [version(`a~${index}`, { replaced: [`x${index}`] })]],
  ["markups that two people changed", (index) => [version(`${index}`), version(`${index}`, { author: "Bob" })]],
])("tens of thousands of %s are merged in time", (_, versionsOf) => {
  const versions = Array.from({ length: 30_000 }, (_, index) => versionsOf(index)).flat();
  const begun = performance.now();
  // Nothing may be folded away: the second row makes 60,000 versions, two for each id, and as
  // neither lists the other in `replaced` both must come out.
  expect(mergeVersions(versions).markups).toHaveLength(versions.length);
  expect(performance.now() - begun).toBeLessThan(10_000);
});

test("a side file of nothing but arrows is read in time", () => {
  const line = (id: number) =>
    `<freetext name="${id}" page="0"><contents>${">".repeat(65_000)}&#10;</contents></freetext>`;
  const lines = Array.from({ length: 30 }, (_, id) => line(id));
  const begun = performance.now();
  const read = readSideFile(["<xfdf>", "<annots>", ...lines, "</annots>", "</xfdf>"].join("\n"), "eve") as SideFile;
  expect(performance.now() - begun).toBeLessThan(3000);
  expect(read.layer.markups).toHaveLength(30);
  expect(read.layer.markups[0]!.payload).toContain(">\n</contents>");
});

test.each(["", "<xfdf"])("a hundred files of %j keep nobody from sharing", async (text) => {
  const folder = new TestFolder();
  const [ann, bob] = [new TestReviewer("Ann", "a", folder), new TestReviewer("Bob", "b", folder)];
  const leave = (name: string) => folder.files.set(`${PLAN.replace(".pdf", "")}.${name}.markups.xfdf`, text);
  ann.draw("1", "one");
  for (const one of [ann, bob]) await one.pass();
  // 89 files here and 58 below make 147, nearly three times `MAX_SIDE_FILES`.
  for (let index = 10; index < 99; index++) leave(`a-${index}`);
  for (let index = 2; index < 60; index++) leave(`ann-${index}`);
  ann.draw("1", "changed");
  bob.draw("2", "two");
  // Bob goes twice, since his first pass comes before Ann's and can't bring him her change.
  for (const one of [bob, ann, bob]) await one.pass();
  expect([ann.sheet, bob.sheet]).toEqual(["changed two", "changed two"]);
});
