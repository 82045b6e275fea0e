/*
 * Checks how typed text becomes a scale: splitTypedScale cuts it into two lengths, and typedScale
 * names the scale or refuses what could be read in two ways.
 */
import { expect, test } from "vitest";
import { sideIn, splitTypedScale, typedScale } from "./typedScale";

test.each([
  ["1:50", "1:50"],
  ["1 : 50 000", "1:50000"],
  ["1:50,000", "1:50000"],
  ["1:2'500", "1:2500"],
  ["1：50", "1:50"],
  [`1/4" = 1'`, `1/4" = 1'-0"`],
  [`1"=20'`, `1" = 20'`],
  ["1 in = 8 ft", `1/8" = 1'-0"`],
  ["1cm=1m", "1 cm = 1 m"],
  ["1cm:1m", "1 cm = 1 m"],
  [`1"=20`, `1" = 20'`],
  ["1:0", null],
  // Fifty or fifty thousand, two and a half or twenty-five
  ["1:50.000", null],
  ["1:2,5", null],
  ["1:", null],
])("%j is the scale %j", (text, label) => {
  // The split succeeds for every row, even "1:", since a sign with something before it is enough.
  // The expected nulls come from typedScale.
  const [sheet, real] = splitTypedScale(text, "mm")!;
  expect(typedScale(sheet, real)?.label ?? null).toBe(label);
});

test("a single length is no scale yet, and neither is a fraction beside millimetres", () => {
  expect(splitTypedScale("50", "mm")).toBeNull();
  expect(typedScale(sideIn("mm", "1"), sideIn("mm", "1/50"))).toBeNull();
  expect(typedScale(sideIn("in", "1/4"), sideIn("ft", "1"))?.label).toBe(`1/4" = 1'-0"`);
  expect(['1/4"', "1½ in"].map((text) => typedScale(sideIn("mm", "1"), sideIn("mm", text)))).toEqual([null, null]);
  // Fractions count as lengths in inches, so this isn't refused like 1/50 mm.
  expect(typedScale(sideIn("in", "1"), sideIn("in", "1/2"))?.worldValue).toBe(0.5);
});
