/*
 * Checks how a region ties page points to the ground, then the geodesic lengths and areas and the
 * written forms of a position. The region tests build their input with measure, which describes
 * one box on the British grid and lets each case replace the fields it is about. The expected grid
 * values therefore mostly follow from one scale, 10 metres to a point. The real projections and
 * datum shifts run here; nothing is mocked.
 */
import { expect, test } from "vitest";
import { crsFromEpsg } from "../coordinate-systems/epsg";
import { projectLatLon } from "../coordinate-systems/projection";
import { geodesicArea, geodesicLength } from "./geodesic";
import type { GeoMeasure } from "./geoMeasure";
import { GeoRegion, regionAt } from "./geoRegion";
import { formatLatLon, formatLatLonDms } from "./positionText";

const BRITISH = { type: "PROJCS", epsg: 27700, wkt: null };
const UTM_31 = { type: "PROJCS", epsg: 32631, wkt: null };
/**
 * Pairs across and up: lower left, upper left, upper right, lower right. Ground points must follow
 * the same order.
 */
const CORNERS = [0, 0, 0, 1, 1, 1, 1, 0];

/** A box of 1000 by 500 points; on the ground 10 km by 5 km from 530000, 180000. */
function measure(changes: Partial<GeoMeasure>): GeoMeasure {
  // In a projected system the pairs are east and north, not latitude and longitude.
  const gpts = [530000, 180000, 530000, 185000, 540000, 185000, 540000, 180000];
  const shared = { bounds: null, dcs: null, pcsm: null, name: "Site" };
  return { bbox: [100, 100, 1100, 600], gpts, lpts: CORNERS, gcs: BRITISH, ...shared, ...changes };
}

/** The file's matrix from the page to the grid, 10 metres a point, moved east. */
const matrix = (moved = 0) => [10, 0, 0, 0, 10, 0, 0, 0, 1, 529000 + moved, 179000, 0];

test("control points on the grid are taken as they stand", () => {
  const region = GeoRegion.from(measure({}))!;
  expect(region.needsOstn15).toBe(true);
  const position = region.at(600, 350)!;
  expect(position).toMatchObject({ crs: "OSGB36 / British National Grid", projected: "yes", unit: { name: "m" } });
  // The point is the middle of the box: (600 - 100) / 1000 = 0.5 of 10 km east, and (350 - 100) /
  // 500 = 0.5 of 5 km north.
  expect(position.east).toBeCloseTo(535000, 6);
  expect(position.north).toBeCloseTo(182500, 6);
  // Two digits allow 0.005 degrees, enough to show that the grid was turned into the right place.
  expect(position.lat).toBeCloseTo(51.525, 2);
  expect(position.lon).toBeCloseTo(-0.055, 2);
});

test("a box stored from another corner, with a ring inside it", () => {
  const triangle = [0, 0, 1, 0, 0, 1];
  // The stored box starts at its upper right, so fraction (0, 0) lies at 1100, 600 and the
  // triangle has its right angle there.
  const region = GeoRegion.from(measure({ bbox: [1100, 600, 100, 100], bounds: triangle }))!;
  expect(region.box).toEqual({ x1: 100, y1: 100, x2: 1100, y2: 600 });
  expect(region.at(1100, 600)?.east).toBeCloseTo(530000, 6);
  // The first point has fractions 0.1 and 0.1, inside the triangle. The second has 0.9 and 0.9,
  // beyond its slanting side, though still in the box. The third is outside the box.
  expect([region.contains(1000, 550), region.contains(200, 150), region.contains(1101, 600)]).toEqual([
    true,
    false,
    false,
  ]);
});

test("the file's own matrix serves only where it agrees with the control points", () => {
  // At x = 100 the matrix gives 10 * 100 + 529000 + 10 = 530010. Seeing that value, not 530000,
  // proves that the matrix was used.
  const agreeing = GeoRegion.from(measure({ pcsm: matrix(10) }))!;
  expect(agreeing).toMatchObject({ pcsmUsed: true, pcsmGap: null });
  expect(agreeing.at(100, 100)?.east).toBeCloseTo(530010, 6);

  const straying = GeoRegion.from(measure({ pcsm: matrix(100) }))!;
  expect(straying.pcsmUsed).toBe(false);
  expect(straying.pcsmGap?.metres).toBeCloseTo(100, 6);
  // About 12.18 metres, which the 10 metres above stay under and the 100 metres here exceed.
  expect(straying.pcsmGap?.tolerance).toBeCloseTo(1 + Math.hypot(10, 5), 6);
  expect(straying.at(100, 100)?.east).toBeCloseTo(530000, 6);

  // Without control points there is nothing to compare the matrix with, so it serves alone: 10 *
  // 100 + 179000 = 180000.
  const alone = GeoRegion.from(measure({ gpts: [], pcsm: matrix() }))!;
  expect(alone.pcsmUsed).toBe(true);
  expect(alone.at(100, 100)?.north).toBeCloseTo(180000, 6);
});

/**
 * Latitude comes first in each pair, in the corner order of CORNERS.
 */
const AROUND_PARIS = [48.8, 2.2, 48.9, 2.2, 48.9, 2.4, 48.8, 2.4];

test("a plain latitude and longitude region shows the grid values of its display system", () => {
  const plain = GeoRegion.from(measure({ gpts: AROUND_PARIS, gcs: null }))!;
  expect(plain.at(600, 350)).toMatchObject({ east: null, north: null, crs: "WGS 84", projected: "geographic" });
  expect(plain.needsOstn15).toBe(false);

  const shown = GeoRegion.from(measure({ gpts: AROUND_PARIS, gcs: null, dcs: UTM_31 }))!;
  const position = shown.at(600, 350)!;
  expect(position.lat).toBeCloseTo(48.85, 9);
  // The centre of the box is at 48.85, 2.3, so projecting that position directly must give the
  // same grid values to within half a millimetre.
  const [east, north] = projectLatLon(crsFromEpsg(32631), 48.85, 2.3)!;
  expect(position).toMatchObject({ crs: "WGS 84 / UTM zone 31N", projected: "yes" });
  expect(position.east).toBeCloseTo(east, 3);
  expect(position.north).toBeCloseTo(north, 3);
});

test("control points place the page even in a system that is not known", () => {
  // The position still follows from the control points; the unknown code merely leaves it without
  // grid values.
  const region = GeoRegion.from(measure({ gpts: AROUND_PARIS, gcs: { type: "PROJCS", epsg: 1, wkt: null } }))!;
  expect(region.at(100, 100)).toMatchObject({ lat: 48.8, projected: "unsupported", crs: "EPSG:1" });
});

// Each case spoils one thing and keeps the valid defaults for the rest, so the null can be traced
// to that change.
test.each<[string, Partial<GeoMeasure>]>([
  ["a flat box", { bbox: [0, 0, 10, 0] }],
  ["a box of three numbers", { bbox: [0, 0, 10] }],
  ["ground points without page points", { lpts: [0, 0, 1, 1] }],
  ["page points on one line", { lpts: [0, 0, 0.2, 0.2, 0.5, 0.5, 1, 1] }],
  ["a latitude beyond the pole", { gcs: null, gpts: [91, 0, 0, 1, 1, 1, 1, 0] }],
  ["a number that is none", { gpts: [Number.NaN, 0, 0, 1, 1, 1, 1, 0] }],
])("%s makes no region", (_name, changes) => expect(GeoRegion.from(measure(changes))).toBeNull());

test("where regions overlap the later one answers", () => {
  // The boxes share the square from 100 to 200, where the first point falls.
  const [below, above] = [measure({}), measure({ bbox: [0, 0, 200, 200] })].map((entry) => GeoRegion.from(entry)!);
  expect(regionAt([below, above], 150, 150)).toBe(above);
  expect(regionAt([below, above], 500, 500)).toBe(below);
  expect(regionAt([below, above], 5000, 500)).toBeNull();
});

test("measures lengths on the ellipsoid", () => {
  // Flinders Peak to Buninyong, the example that comes with the published formula (on GRS 1980).
  const flinders = [-(37 + 57 / 60 + 3.7203 / 3600), 144 + 25 / 60 + 29.5244 / 3600] as const;
  // The minus sign stands before the whole sum, so minutes and seconds also count southwards.
  const buninyong = [-(37 + 39 / 60 + 10.1561 / 3600), 143 + 55 / 60 + 35.3839 / 3600] as const;
  expect(geodesicLength([flinders, buninyong])).toBeCloseTo(54972.271, 2);
  // Closing a line of two points adds no way back; the three-point case below, with a repeated
  // end, does get one.
  expect(geodesicLength([flinders, buninyong], true)).toBeCloseTo(54972.271, 2);
  expect(geodesicLength([flinders, buninyong, flinders])).toBeCloseTo(2 * 54972.271, 2);
  expect(geodesicLength([flinders, buninyong, buninyong], true)).toBeCloseTo(2 * 54972.271, 2);
  // One degree of the equator, measured across the date line: 6378137 * π / 180 = 111319.491
  // metres.
  expect(
    geodesicLength([
      [0, 179.5],
      [0, -179.5],
    ]),
  ).toBeCloseTo(111319.491, 3);
  // Almost opposite points, where the formula does not settle: half way round the earth, give or take the flattening.
  expect(
    geodesicLength([
      [0, 0],
      [0.5, 179.7],
    ])! / 19936288,
  ).toBeCloseTo(1, 2);
  // One impossible latitude voids the whole length.
  expect(geodesicLength([flinders, [91, 0]])).toBeNull();
});

test("measures areas on the ellipsoid, also across the date line", () => {
  // An eighth of the earth, whose whole surface is 510065621.7 square kilometres.
  const octant = [
    [0, 0],
    [0, 90],
    [90, 0],
  ] as const;
  expect(geodesicArea(octant)! / 1e6).toBeCloseTo(510065621.724 / 8, 0);
  const across = [
    [0, 179],
    [0, -179],
    [1, -179],
    [1, 179],
  ] as const;
  const elsewhere = [
    [0, 9],
    [0, 11],
    [1, 11],
    [1, 9],
  ] as const;
  // Both boxes are two degrees wide and one high from the equator, so their areas must agree
  // wherever they lie in longitude.
  expect(geodesicArea(across)).toBeCloseTo(geodesicArea(elsewhere)!, 0);
  expect(
    geodesicArea([
      [0, 0],
      [1, 1],
    ]),
  ).toBeNull();
});

// The second row checks the carry: -33.99999999 must become a full 34 degrees, not 33 degrees with
// 60 minutes. Its longitude leaves 0.0015 * 3600 = 5.4 seconds.
test.each([
  [51.5, -0.12, "51.500000N 0.120000W", "51°30'00.0\"N 0°07'12.0\"W"],
  [-33.99999999, 18.0015, "34.000000S 18.001500E", "34°00'00.0\"S 18°00'05.4\"E"],
])("writes the position %d, %d", (latitude, longitude, decimal, sexagesimal) => {
  expect(formatLatLon(latitude, longitude)).toBe(decimal);
  expect(formatLatLonDms(latitude, longitude)).toBe(sexagesimal);
});
