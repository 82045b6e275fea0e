import { expect, test } from "vitest";
import { splitTypedScale, typedScale } from "./typedScale";

test.each([
  ["1:50", "1:50"],
  ["1 : 50 000", "1:50000"],
  ["1:50,000", "1:50000"],
  [`1/4" = 1'`, `1/4" = 1'-0"`],
  [`1"=20'`, `1" = 20'`],
  ["1 in = 8 ft", `1/8" = 1'-0"`],
  ["1cm=1m", "1 cm = 1 m"],
  ["1:0", null],
  // Fifty or fifty thousand, two and a half or twenty-five
  ["1:50.000", null],
  ["1:2,5", null],
  ["1:", null],
])("%j is the scale %j", (text, label) => {
  const [sheet, real] = splitTypedScale(text, "mm")!;
  expect(typedScale(sheet, real)?.label ?? null).toBe(label);
});

test("a single length is no scale yet, and 1/50 is none in millimetres", () => {
  expect(splitTypedScale("50", "mm")).toBeNull();
  const one = { text: "1", unit: "mm" } as const;
  expect(typedScale(one, { text: "1/50", unit: "mm" })).toBeNull();
  expect(typedScale({ text: "1/4", unit: "in" }, { text: "1", unit: "ft" })?.label).toBe(`1/4" = 1'-0"`);
});
