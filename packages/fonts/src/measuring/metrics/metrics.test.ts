/*
 * Spot-checks the generated width tables and kerning data. One test reads fixed places of each
 * listed table, which would show a shifted or swapped table; the other runs all Latin-1 pairs
 * through `kerningPair` and compares count and extremes.
 */
import { expect, test } from "vitest";
import { kerningPair } from "../text-width/kerning";
import * as metrics from "./widths.generated";
import type { WidthTable } from "./widthsAndKerning";

const FACES: readonly (readonly [string, WidthTable, space: number, A: number, a: number, softHyphen: number])[] = [
  ["Helvetica", metrics.HELVETICA, 278, 667, 556, 333],
  ["Times-Roman", metrics.TIMES, 250, 722, 444, 333],
  ["Inter 300", metrics.INTER_WIDTHS[300], 281, 673, 549, 0],
  ["Inter 400", metrics.INTER, 281, 690, 562, 0],
  ["Inter 500", metrics.INTER_WIDTHS[500], 267, 709, 568, 0],
  ["Inter 600", metrics.INTER_WIDTHS[600], 252, 728, 574, 0],
  ["Inter 700", metrics.INTER_BOLD, 237, 747, 581, 0],
  ["Inter 800", metrics.INTER_WIDTHS[800], 219, 770, 588, 0],
  ["Roboto", metrics.FAMILY_WIDTHS.roboto.regular, 248, 652, 544, 0],
  ["Open Sans", metrics.FAMILY_WIDTHS["open-sans"].regular, 260, 632, 556, 0],
  ["Roboto Mono italic", metrics.FAMILY_WIDTHS["roboto-mono"].italic, 587, 587, 587, 0],
  ["Carlito", metrics.FAMILY_WIDTHS.carlito.regular, 226, 579, 479, 0],
  ["Caladea", metrics.FAMILY_WIDTHS.caladea.regular, 220, 599, 470, 0],
];

test.each(FACES)("holds the widths of %s", (_, widths, space, capital, small, softHyphen) => {
  // 191 is the 95 code points from 32 to 126 plus the 96 from 160 to 255.
  expect(widths).toHaveLength(191 + metrics.FURTHER_CHARACTERS.length);
  // From 160 on, an index is the code point less 65: 95 is the no-break space, as wide as the
  // space at 0, and 108 the soft hyphen (173).
  expect([widths[0], widths[95], widths[33], widths[65], widths[108]]).toEqual([
    space,
    space,
    capital,
    small,
    softHyphen,
  ]);
});

const LATIN_1 = Array.from({ length: 224 }, (_, index) => String.fromCharCode(32 + index));

test.each([
  ["helvetica", 1191, -180, 40],
  ["helvetica-bold", 1084, -120, 20],
  ["times", 910, -135, -5],
])("holds the kerning pairs of %s", (face, count, least, most) => {
  // Pairs are ordered, so AV and VA count separately; zeros are dropped before counting.
  const adjustments = LATIN_1.flatMap((a) => LATIN_1.map((b) => kerningPair(face, a, b))).filter(Boolean);
  expect([adjustments.length, Math.min(...adjustments), Math.max(...adjustments)]).toEqual([count, least, most]);
});
