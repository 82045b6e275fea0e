/*
 * Checks the pure helpers behind the document tools: the look and margins of stamps, the file
 * names of split parts, and the wording of sizes. Each test hands in plain values and compares the
 * whole answer, with no drawing or dialog involved. Many inputs are out of range on purpose, so
 * the expected values fix the fallbacks as well as the normal results.
 */
import { batesPartNames } from "@app/commands/document-tools/batch-runner/outputNames";
import { expect, test } from "vitest";
import { byteText, loweredPicturesText, reportUnit, shareText } from "./file-size/sizeTexts";
import { PLAIN_LOOK, stampLook, stampMargins } from "./stamps/stampLook";

// Spaces around a colour and a missing # are accepted, while the three-digit form comes out as
// black. Opacity ends up between 0 and 1, so 150 gives 1 and -5 gives 0.
test.each([
  [{ colour: " E44234 ", opacity: 150 }, [0xe4 / 255, 0x42 / 255, 0x34 / 255], 1],
  [{ colour: "#fff", opacity: -5 }, [0, 0, 0], 0],
])("the look %j", (input, colour, opacity) => {
  expect(stampLook({ ...PLAIN_LOOK, ...input })).toMatchObject({ colour, opacity });
});

test("margins are given in millimetres", () => {
  // A point is 1/72 inch, so 12.7 mm is half an inch or 36 points, and 25.4 mm is 72. The first
  // argument sets top and bottom, the second left and right.
  expect(stampMargins(12.7, 25.4)).toEqual({ top: 36, bottom: 36, left: 72, right: 72 });
});

test("parts are named after the numbers of their first and last pages", () => {
  // Page indexes count from 0 and are added to the start number: pages 0 to 2 with start 1 give 1
  // to 3. A part of one page carries a single number.
  const parts = [{ pages: [0, 1, 2] }, { pages: [3] }];
  expect(batesPartNames({ prefix: "ABC", start: 1, digits: 4 }, parts)).toEqual(["ABC0001-ABC0003.pdf", "ABC0004.pdf"]);
  // A start that is not a number counts as 1, so page index 3 becomes 4. The 99 digits are cut to
  // a far smaller width, and characters unfit for file names turn into underscores.
  expect(batesPartNames({ prefix: "a/b: ", start: Number.NaN, digits: 99 }, parts.slice(1))[0]).toBe(
    "a_b_ 000000000000004.pdf",
  );
  // Equal names must not collide, so the second and later ones get a counter while the first stays
  // bare.
  const same = [{ pages: [0] }, { pages: [0] }, { pages: [0] }];
  expect(batesPartNames({ start: 1, digits: 1 }, same)).toEqual(["1.pdf", "1 (2).pdf", "1 (3).pdf"]);
});

test("sizes, shares and units", () => {
  expect([1023, 1536, 2.5 * 1024 ** 2].map(byteText)).toEqual(["1023 bytes", "2 KB", "2.5 MB"]);
  // A total of zero gives 0% instead of a division by zero. 1/16 is 6.25% and keeps one decimal,
  // while 1/3 is shown whole.
  expect([shareText(1, 0), shareText(1, 16), shareText(1, 3)]).toEqual(["0%", "6.3%", "33%"]);
  expect(["both", "imperial", "ft", "yards"].map(reportUnit)).toEqual(["metric", "in", "ft", "metric"]);
});

test("whoever reduces a file hears that the drawing's pictures were lowered", () => {
  const steps = [
    { name: "free", size: 90 },
    { name: "300 dpi, quality 85", size: 95 },
    { name: "200 dpi, quality 75", size: 70 },
  ];
  // The size after reducing picks the step: 70 belongs to the 200 dpi one, 90 to "free", which
  // lowers no pictures, and 100 to none.
  const told = [70, 90, 100].map((after) => loweredPicturesText({ before: 100, after, steps }));
  expect(told).toEqual([
    "The pictures of the open drawing were lowered to 200 dpi, quality 75. Undo brings them back.",
    ...[null, null],
  ]);
});
