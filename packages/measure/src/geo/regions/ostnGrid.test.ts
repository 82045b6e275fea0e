/*
 * Checks the packed shift grid in two ways: a hand-made file of six cells shows how bytes become
 * shifts and which files are refused, and the shipped file is held against known positions. The
 * small grids are queried directly, while the shipped one is installed so that the datum
 * conversions use it.
 */
import { readFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { afterEach, describe, expect, test } from "vitest";
import { OSGB36_TO_WGS84 } from "../coordinate-systems/constants";
import { fromWgs84LatLon, toWgs84LatLon } from "../coordinate-systems/datum";
import { crsFromEpsg } from "../coordinate-systems/epsg";
import { gridToLatLon } from "../coordinate-systems/projection";
import { readOstnGrid, setOstnGrid } from "./ostnGrid";

// An installed grid outlives the test that set it, so the default has to be restored.
afterEach(() => setOstnGrid(null));

/** Three columns and two rows from 1° W, 50° N, half a degree apart; the last cell has no data. */
function smallGrid(change: (view: DataView, bytes: Uint8Array) => void = () => {}): Uint8Array {
  const cells = 6;
  const bytes = new Uint8Array(56 + 9 * cells);
  const view = new DataView(bytes.buffer);
  bytes.set(new TextEncoder().encode("OSG1"));
  view.setUint32(4, 3, true);
  view.setUint32(8, 2, true);
  [-1, 50, 0.5, 0.5, 0.01].forEach((value, i) => {
    view.setFloat64(12 + 8 * i, value, true);
  });
  // True latitude shifts 1000, 900, 1300 and 70000, 70000, 70000; longitude shifts -1, -2, -3 and -1, -1, -1.
  const stored = [1000, -100, 400, 70000, 0, 0, -1, -1, -1, -1, 0, 0];
  stored.forEach((value, i) => {
    const list = i < cells ? 0 : 1;
    // Each value is split over four planes, lowest byte first: 70000 is 0x11170, so its bytes are
    // 0x70, 0x11, 0x01 and 0. The shift keeps the sign, so -1 gives 255 in all four.
    for (let plane = 0; plane < 4; plane++) {
      bytes[56 + (4 * list + plane) * cells + (i % cells)] = value >> (8 * plane);
    }
  });
  bytes.set([1, 1, 1, 1, 1, 1], 56 + 8 * cells);
  change(view, bytes);
  return bytes;
}

describe("a packed grid", () => {
  test("gives its shifts at the cells, between them and on its last row and column, not beyond", () => {
    const grid = readOstnGrid(smallGrid())!;
    const shifts = (latitude: number, longitude: number) =>
      grid.offsetAt(latitude, longitude)?.map((seconds) => Math.round(seconds * 1e6) / 1e6);
    // Column 1 of the top row holds 900 units of 0.01 seconds, hence 9; halfway to column 0, the
    // mean of 1000 and 900 gives 9.5.
    expect(shifts(50, -0.5)).toEqual([9, -0.02]);
    expect(shifts(50, -0.75)).toEqual([9.5, -0.015]);
    expect(shifts(49.5, 0)).toEqual([700, -0.01]);
    expect(shifts(49.75, -1)).toEqual([355, -0.01]);
    // NaN fails the range comparisons, so it yields null like a point outside, which the optional
    // chaining turns into undefined.
    expect([shifts(50.001, -1), shifts(49.499, -1), shifts(50, 0.001), shifts(Number.NaN, 0)]).toEqual(
      Array(4).fill(undefined),
    );
  });

  test("has no shift where a corner has no data", () => {
    // The last byte is the mask of the south-east cell, a corner of the eastern square only.
    const grid = readOstnGrid(smallGrid((_view, bytes) => bytes.fill(0, -1)))!;
    expect(grid.offsetAt(49.9, -0.25)).toBeNull();
    expect(grid.offsetAt(49.9, -0.75)).not.toBeNull();
  });

  test.each<[string, Uint8Array]>([
    ["an empty file", new Uint8Array()],
    ["a missing byte", smallGrid().subarray(1)],
    ["a missing last byte", smallGrid().subarray(0, -1)],
    ["another magic", smallGrid((_view, bytes) => bytes.fill(0x32, 3, 4))],
    ["one column", smallGrid((view) => view.setUint32(4, 1, true))],
    ["more cells than any grid has", smallGrid((view) => view.setUint32(4, 0xffffffff, true))],
    ["steps that are no numbers", smallGrid((view) => view.setFloat64(28, Number.NaN, true))],
    ["a scale of 1", smallGrid((view) => view.setFloat64(44, 1, true))],
  ])("is refused with %s", (_name, bytes) => expect(readOstnGrid(bytes)).toBeNull());
});

// National Grid positions and the WGS 84 positions that another program's OSTN15 gives them.
test.each([
  [91492.146, 11318.804, 49.9222639373, -6.2997775202],
  [530000, 180000, 51.50399217, -0.1283288936],
  [325000, 674000, 55.9531451372, -3.2026657637],
  [453000, 1200000, 60.6797338873, -1.031687853],
])("the shipped grid takes %d, %d to its place within centimetres, and back", (east, north, latitude, longitude) => {
  const osgb36 = gridToLatLon(crsFromEpsg(27700), east, north)!;
  // Has to precede the conversion to WGS 84, which reads the installed grid; the path is resolved
  // from the working directory.
  setOstnGrid(readOstnGrid(gunzipSync(readFileSync("public/geo/ostn15-gb.bin"))));
  const reached = toWgs84LatLon(OSGB36_TO_WGS84, ...osgb36)!;
  // 1e-7 degrees of latitude is about a centimetre on the ground.
  expect(Math.abs(reached[0] - latitude)).toBeLessThan(1e-7);
  expect(Math.abs(reached[1] - longitude)).toBeLessThan(1e-7);
  const back = fromWgs84LatLon(OSGB36_TO_WGS84, ...reached)!;
  expect(back[0]).toBeCloseTo(osgb36[0], 12);
  expect(back[1]).toBeCloseTo(osgb36[1], 12);
});
