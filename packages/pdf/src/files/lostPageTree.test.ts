/*
 * Checks that a file whose catalogue or page tree is damaged, or isn't made of objects of its own,
 * gets a tree in which every page can be changed by an update. Each case replaces some objects of
 * one sound file, mends it with withoutLostPages and has pagesOf check the tree and name its
 * pages.
 */
import { expect, test } from "vitest";
import { PdfObjects } from "../objects/reader/pdfObjects";
import { isRefValue, type PdfValue } from "../objects/syntax/pdfValue";
import { TestFile } from "../objects/testFiles";
import { withoutLostPages } from "./lostEnd";

/**
 * Only the tree has /Rotate 90, so a page that is moved to a new trunk must bring the rotation
 * along. Object 5 is a stream, which never counts as a page.
 */
const SOUND = {
  1: "<< /Type /Catalog /Pages 2 0 R /Lang (en) >>",
  2: "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 /Rotate 90 >>",
  3: "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] >>",
  4: "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] >>",
  5: "<< /Length 0 >>\nstream\n\nendstream",
};

/**
 * The second mention of branch 5 counts 0, so one kid and a count of 1 are left of the promised 4.
 */
const TWICE = "<< /Type /Pages /Kids [5 0 R 5 0 R] /Count 4 /Rotate 90 >>";

/** The pages' own objects; those that got one have a number above all others. */
function pagesOf(bytes: Uint8Array): unknown {
  const objects = PdfObjects.open(bytes);
  const entry = (value: PdfValue | undefined, key: string) => objects.dict(value)?.entries.get(key);
  const root = objects.trailer?.entries.get("Root");
  const tree = entry(root, "Pages");
  const kids = objects.array(entry(tree, "Kids")) ?? [];
  // An update replaces objects by number, so a root, tree or page written inside another object
  // couldn't be changed on its own.
  expect([root, tree, ...kids].every(isRefValue)).toBe(true);
  expect(entry(tree, "Count")).toBe(kids.length);
  // The rotation may stand in the page or in its parent; either way none may be lost.
  expect(kids.map((kid) => objects.number(entry(kid, "Rotate") ?? entry(entry(kid, "Parent"), "Rotate")))).toEqual(
    kids.map(() => 90),
  );
  // The files use the numbers 1 to 5, so 6 and above were given out by the mending.
  return kids.map((kid) => (isRefValue(kid) && kid.num < 6 ? kid.num : "new"));
}

// Where no page is reached, the largest tree in the file is taken, here object 2 with its two
// pages. If there is none, a new trunk gets all objects of type Page that have no Pages entry, or
// else those without a type that have both MediaBox and Contents.
test.each<[string, Readonly<Record<number, string>>, string, unknown]>([
  ["whose catalogue leads back to itself", { 1: "<< /Type /Catalog /Pages 1 0 R >>" }, "1 0 R", [3, 4]],
  [
    "whose catalogue calls itself a page",
    { 1: "<< /Type /Page /Pages 9 0 R >>", 2: "7", 3: SOUND[3].replace(">>", "/Rotate 90 >>"), 4: "7" },
    "1 0 R",
    [3],
  ],
  ["whose trailer leads to something else", {}, "5 0 R", [3, 4]],
  ["whose only branch leads to other things", { 2: SOUND[2].replace("3 0 R 4 0 R", "1 0 R 5 0 R") }, "1 0 R", [3, 4]],
  [
    "without a tree, whose only page has lost its kind",
    {
      1: "<< /Type /Catalog /Pages 9 0 R >>",
      2: "7",
      4: "7",
      3: "<< /MediaBox [0 0 9 9] /Contents 5 0 R /Rotate 90 >>",
    },
    "1 0 R",
    [3],
  ],
  [
    "with a branch that stands in it twice",
    { 2: TWICE, 5: "<< /Type /Pages /Parent 2 0 R /Kids [3 0 R] /Count 1 >>" },
    "1 0 R",
    [5],
  ],
  [
    "with a page that has got another number",
    { 2: SOUND[2].replace("3 0 R", "77 0 R"), 3: "7", 5: SOUND[3] },
    "1 0 R",
    [5, 4],
  ],
  ["with a page within the list of pages", { 2: SOUND[2].replace("4 0 R", SOUND[4]) }, "1 0 R", [3, "new"]],
  ["with a tree within its catalogue", { 1: `<< /Pages ${SOUND[2]} >>` }, "1 0 R", [3, 4]],
  ["with a catalogue within its trailer", {}, "<< /Pages 2 0 R >>", [3, 4]],
])("a file %s gets a page tree that markups can be saved in", (_, objects, root, pages) => {
  const file = new TestFile();
  // The objects of a case override the sound ones with the same number; a body of 7 leaves a mere
  // number where a page or tree was.
  for (const [num, body] of Object.entries({ ...SOUND, ...objects })) file.object(Number(num), body);
  const bytes = file.table([1, 2, 3, 4, 5], `/Size 6 /Root ${root}`).bytes();
  expect(pagesOf(withoutLostPages(bytes, PdfObjects.open(bytes)))).toEqual(pages);
});
