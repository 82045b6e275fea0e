/*
 * Checks that the mark on a link survives being written and read, and that `reviewBatchLinks`
 * reports just the links whose text no longer names their target. Pages are given by their
 * position in the `pages` array, and the indexes are built from that same array, as the review
 * needs.
 */
import { expect, test } from "vitest";
import { type BatchLink, batchMarkText, readBatchMark, reviewBatchLinks } from "./batchMarks";
import { buildTitleIndex } from "./detailTitles";
import { buildSheetIndex } from "./title-blocks/sheetReferences";

// The limit is 88 characters for the whole mark: "title|" and 82 more just fit, 83 don't.
test.each([
  ["number|A-501", { via: "number", text: "A-501" }],
  [`title|${"x".repeat(82)}`, { via: "title", text: "x".repeat(82) }],
  ["title|", null],
  ["x|A-501", null],
  ["A-501", null],
  [`title|${"x".repeat(83)}`, null],
  [null, null],
])("reads %s", (value, mark) => expect(readBatchMark(value)).toEqual(mark));

test("what is written reads back, however long the text is", () => {
  // The text is cut to 80 when written, which makes 87 with "number|". Uncut it would be 207 long
  // and read as null.
  expect(readBatchMark(batchMarkText({ via: "number", text: "9".repeat(200) }))?.text).toHaveLength(80);
});

test("links of earlier runs follow the sheets that their texts name", () => {
  const pages = [
    { number: "A-101", title: "Ground floor plan" },
    { number: "A-102", title: "Roof plan" },
    { number: null, title: "Roof plan" },
  ];
  const link = (mark: string, target: number | null): BatchLink => ({
    ...{ id: mark, page: 0, target },
    mark: readBatchMark(mark)!,
  });
  const links = [
    link("number|A-102", 1),
    link("number|5/A-101", 2),
    link("number|A-9", 1),
    link("title|Ground floor – plan", 1),
    link("title|ROOF PLAN", 2),
    link("title|Roof plan.", 0),
  ];
  const review = (titles: ReturnType<typeof buildTitleIndex> | null) =>
    reviewBatchLinks(links, buildSheetIndex(pages), titles).map((change) => [change.link.id, change.target]);
  // "5/A-101" is looked up as A-101, which is page 0; no sheet is called A-9, so its target
  // becomes null.
  const byNumber = [
    ["number|5/A-101", 0],
    ["number|A-9", null],
  ];
  // Two pages are titled "Roof plan". The link to page 2 stays, since that is one of them; the
  // link to page 0 gets null, as nothing tells which of the two is meant.
  expect(review(buildTitleIndex(pages))).toEqual([
    ...byNumber,
    ["title|Ground floor – plan", 0],
    ["title|Roof plan.", null],
  ]);
  // Without titles the three title links find no page and are all reported, beside the two by
  // number.
  expect(review(null)).toHaveLength(5);
});

test("a link by a title that is too long for its mark is known again", () => {
  // At 82 characters the mark loses the last two and ends in "flo", so the page is found by the
  // beginning of its title.
  const title = "Reflected ceiling plan and lighting layout of the northern extension, second floor";
  const pages = [
    { number: null, title: "Roof plan" },
    { number: null, title },
  ];
  const mark = readBatchMark(batchMarkText({ via: "title", text: title }))!;
  const review = (target: number) =>
    reviewBatchLinks([{ id: "a", page: 0, mark, target }], buildSheetIndex(pages), buildTitleIndex(pages));
  expect(review(1)).toEqual([]);
  expect(review(0)).toMatchObject([{ target: 1 }]);
});

// `byFirst` holds at most 20 titles for one first word; the review goes through `groups`, which
// has all 40.
test("a link by title stays, however many titles begin with the same word", () => {
  const pages = Array.from({ length: 40 }, (_, page) => ({ number: null, title: `Level ${page} plan` }));
  const links = pages.map(({ title }, target) => ({
    ...{ id: title, page: 0, target },
    mark: { via: "title", text: title } as const,
  }));
  expect(reviewBatchLinks(links, buildSheetIndex(pages), buildTitleIndex(pages))).toEqual([]);
});
