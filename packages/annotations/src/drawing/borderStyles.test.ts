/*
 * Checks that dash patterns scale with the stroke, that a border's lengths lead back to the
 * nearest pattern name, and that clouds keep their style and bounded room.
 */
import { expect, test } from "vitest";
import type { MarkupBorder } from "../model/markupRecord";
import { borderForDash, cloudMargin, cloudyBorder, dashesFor, dashPatternName } from "./borderStyles";

test("scales a pattern with the stroke", () => {
  expect(dashesFor("dash-dot", 1.5)).toEqual([9, 4.5, 1.5, 4.5]);
  // A width of 0 counts as 1, so the pattern keeps its own lengths instead of shrinking to zeros.
  expect(dashesFor("dash-dot", 0)).toEqual([6, 3, 1, 3]);
  expect(dashesFor("solid", 2)).toBeNull();
});

// Odd lists are doubled first: [3] becomes [3, 3], which is 1 away from "dash" and 2 from
// "dash-short". [1, 3, 6, 3] matches once started at its third length. NaN is never nearer, so
// "dash" stays.
test.each<[MarkupBorder, number, string]>([
  [{ style: "solid", dashes: [4, 3] }, 1, "solid"],
  [{ style: "dashed" }, 1, "dash"],
  [{ style: "dashed", dashes: [3] }, 1, "dash"],
  [{ style: "dashed", dashes: [12, 6, 2, 6] }, 2, "dash-dot"],
  [{ style: "dashed", dashes: [1, 3, 6, 3] }, 1, "dash-dot"],
  [{ style: "dashed", dashes: [8, 4, 2] }, 1, "dash-long"],
  [{ style: "dashed", dashes: [Number.NaN, 1] }, 1, "dash"],
  [{ style: "cloudy", dashes: [2, 2] }, 1, "dash-short"],
  [{ style: "cloudy", dashes: [] }, 1, "solid"],
])("names %j at width %d %s", (border, width, name) => expect(dashPatternName(border, width)).toBe(name));

test("keeps a cloud when its line style changes, unless told otherwise", () => {
  const cloud: MarkupBorder = { style: "cloudy", cloudIntensity: 1, dashes: [4, 3] };
  expect(borderForDash("solid", 1, cloud)).toEqual({ style: "cloudy", cloudIntensity: 1 });
  expect(borderForDash("dash", 2, cloud)).toEqual({ style: "cloudy", cloudIntensity: 1, dashes: [8, 6] });
  expect(borderForDash("dash", 2, cloud, false)).toEqual({ style: "dashed", dashes: [8, 6] });
  expect(cloudyBorder({ style: "cloudy", cloudIntensity: 0 }).cloudIntensity).toBe(2);
  expect(cloudyBorder(cloud)).toEqual({ style: "cloudy", cloudIntensity: 1 });
});

test("limits the room of a cloud", () => {
  // Half the bulge plus half the stroke: 6.5 + 0.5.
  expect(cloudMargin(1, { style: "cloudy", cloudIntensity: 2 })).toBe(7);
  expect(cloudMargin(10, { style: "cloudy", cloudIntensity: 30 })).toBe(72);
  expect(cloudMargin(10, { style: "dashed" })).toBe(0);
});
