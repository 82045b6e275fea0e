/*
 * Guards the generated Arabic tables: samples pin known values, so that tables generated from
 * another font version show up, and a sweep over `ARABIC_MARKS` checks that the anchor tables
 * cover the same marks.
 */
import { expect, test } from "vitest";
import {
  BASE_ANCHORS,
  BASE_ANCHORS_PACKED,
  MARK_ANCHORS,
  MARK_TO_MARK_ATTACH,
  MARK_TO_MARK_BASE,
} from "./anchors.generated";
import { ARABIC_FORMS, ARABIC_WIDTHS_PACKED, JOINED, JOINED_WIDTHS } from "./letters.generated";
import { ARABIC_MARKS } from "./marks";

test("holds the anchors, forms and advances of the right font version", () => {
  expect(BASE_ANCHORS[0xfee0]).toEqual([
    [0, 144, 714],
    [4, 155, 0],
    [7, 148, 444],
  ]);
  expect(BASE_ANCHORS[0x20]).toEqual([[9, 130, 400]]);
  expect(BASE_ANCHORS_PACKED).toMatch(/^620:216,150,356,-430;63b:668,830,410,-21;63c:668,618,410,-326;/);
  expect(MARK_ANCHORS[0x654]).toEqual([0, 129, 518]);
  expect(MARK_TO_MARK_BASE[0x650]).toEqual([
    [4, 145, -160],
    [5, 60, -92],
  ]);
  expect(ARABIC_FORMS[0x649]).toEqual([0xfeef, 0xfef0, 0xfbe8, 0xfbe9]);
  expect(JOINED[0x63b]).toEqual(["D", 0xe803, 0xe804, 0xe805]);
  // With no joined forms, `shapeArabic` draws this letter as itself in every place.
  expect(JOINED[0x8b1]).toEqual(["R", 0, 0, 0]);
  // Each pair is the regular advance, then the bold one.
  expect([0xe800, 0xe801, 0xe98f].map((code) => JOINED_WIDTHS[code])).toEqual([
    [736, 800],
    [269, 317],
    [508, 508],
  ]);
  expect(ARABIC_WIDTHS_PACKED.bold).toMatch(/^600:1142,1484,1132,1363,2178,1241,/);
});

test("every mark has an anchor", () => {
  // The ranges include both ends, hence the `+ 1`.
  const marks = ARABIC_MARKS.flatMap(([first, last]) =>
    Array.from({ length: last - first + 1 }, (_, at) => first + at),
  );
  // Integer keys are listed in ascending order, so the ranges must be ascending too, without
  // overlap.
  expect(Object.keys(MARK_ANCHORS).map(Number)).toEqual(marks);
  const withoutPartners = marks.filter((mark) => MARK_ANCHORS[mark]?.[0] === 9);
  expect(withoutPartners).toHaveLength(22);
  // Marks of class 9 attach to letters only, so they must be absent here.
  expect(Object.keys(MARK_TO_MARK_ATTACH).map(Number)).toEqual(marks.filter((mark) => !withoutPartners.includes(mark)));
});
