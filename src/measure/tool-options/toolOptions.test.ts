/*
 * Checks how typed gaps are read in points, metres and feet, and that the limit of 20 points is
 * kept in each case tried.
 */
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { expect, test } from "vitest";
import { gapUnitOf, readGap } from "./sizeOptions";

const metric = customScale(1, "mm", 100, "mm");
const imperial = customScale(0.125, "in", 1, "ft");

test("gaps are typed as they are on site, and in points without a scale", () => {
  const onPaper = gapUnitOf(undefined);
  expect([
    readGap("20", onPaper),
    readGap("20.5", onPaper).ok,
    readGap("1e3", onPaper).ok,
    readGap("-1", onPaper).ok,
  ]).toEqual([{ ok: true, value: 20 }, false, false, false]);
  const metres = gapUnitOf(metric);
  expect([metres.name, metres.size]).toEqual(["m", expect.closeTo(28.346, 2)]);
  // An eighth of an inch is 72 / 8 = 9 points, and it stands for one foot.
  expect(gapUnitOf(imperial)).toEqual({ name: "ft", size: expect.closeTo(9) });
  // Empty text means no gap. Ten metres would be some 283 points of paper, far over the limit.
  expect([readGap("", metres), readGap("10", metres).ok]).toEqual([{ ok: true, value: 0 }, false]);
});
