/*
 * Tests how a measured scale is compared with the page's, and how readings across and up and down
 * are paired. Lines are 100 points long by their `points`, so the metres alone set the scale:
 * 3.5278 m is 1:100.
 */
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { calibratedScale, customScale } from "@quorvel/measure/scales/drawingScale";
import { expect, test } from "vitest";
import { checkCalibration, checkReading, conflictText, type Readings } from "./checkReadings";

const at = (x: number, y: number) => ({ x, y });
/** 100 points that are so many metres long. */
const across = (metres: number) => ({ start: at(0, 0), end: at(100, 0), points: 100, metres });
const upright = (metres: number) => ({ start: at(0, 0), end: at(0, -100), points: 100, metres });

test("a length that reads another scale is told of, a shaky hand isn't", () => {
  const page = customScale(1, "mm", 100, "mm");
  // 72 points are 25.4 mm on paper, so a ratio of 50 makes them 1.27 m.
  const measured = (ratio: number) => calibratedScale(72, (ratio * 25.4) / 1000, "metric")!;
  expect(conflictText(undefined, measured(50))).toBeNull();
  // 1.5% off in either direction is still taken as the same scale.
  expect([101.5, 100 / 1.015].map((ratio) => conflictText(page, measured(ratio)))).toEqual([null, null]);
  expect(conflictText(page, measured(50))).toBe(
    "The sheet is set to 1:100 but this length reads 1:50. Apply changes the scale to 1:50; Cancel keeps 1:100.",
  );
  expect(conflictText(measured(20), measured(50))).toMatch(/^This page was calibrated to 1:20 but/);
});

test("a sheet is checked in both directions", () => {
  // Carried from one check to the next, so the order of the expectations below matters.
  let readings: Readings = {};
  const check = (line: Parameters<typeof checkReading>[1]) => {
    const result = checkReading(readings, line);
    ({ readings } = result);
    return result.text;
  };
  // 27 up on 100 across is about 15.1 degrees, just past the 15 that the last case allows.
  expect(check({ ...across(1), end: at(100, 27) })).toMatch(/^Draw the line straight/);
  expect(check(across(3.5278))).toMatch(/^Across noted. Now .* runs up and down.$/);
  // A second line across is not compared with the first; the other direction is still awaited.
  expect(check(across(3.5278))).toMatch(/^Across noted/);
  // 1:101.5 is shown rounded as 1:102, while the difference is given as 1.5%.
  expect(check(upright(3.5278 * 1.015))).toBe("Across and up and down agree (1:100 and 1:102, 1.5% apart).");
  expect(check(upright(3.5278 * 1.1))).toMatch(/^Across reads 1:100, up and down reads 1:110. They differ by 10%:/);
  // A line 15 degrees from the edge still counts.
  expect(check({ ...across(3.5278 * 1.1), end: at(100, 100 * Math.tan(Math.PI / 12)) })).toMatch(/agree/);
});

test("what was read on another sheet or in a viewport doesn't make a sheet stretched", () => {
  setCurrentAdapter(fakeAdapter());
  const sheet = { ...across(1), page: 1, lengthPdf: 100 };
  // Each case below starts from this one result, so they don't affect one another.
  const noted = checkCalibration(null, sheet, 1);
  const upAndDown = (page: number, viewportId?: string) =>
    checkCalibration(noted, { ...upright(1), page, lengthPdf: 100 }, 2, viewportId).text;
  // The same points read 1 m across and 2 m upright. Only on the same page outside a viewport are
  // the two compared; otherwise the upright line is noted as a first reading.
  expect([upAndDown(1), upAndDown(2), upAndDown(1, "detail")]).toEqual([
    expect.stringMatching(/may be stretched/),
    ...Array.from({ length: 2 }, () => expect.stringMatching(/^Up and down noted/)),
  ]);
});
