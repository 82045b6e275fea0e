/*
 * Checks how coordinate systems are chosen from EPSG codes, WKT text and PDF dictionaries, and how
 * positions move onto a grid, off it and between datums. Published worked examples pin the
 * absolute values, while the round trips show only that both directions agree. The WKT fixtures
 * build on one another, and several cases alter them by text replacement. A replacement that finds
 * nothing returns the text unchanged, so any edit to a fixture's digits, commas or brackets must
 * be matched in the cases that search for them.
 */
import { expect, test } from "vitest";
import { AIRY_1830, OSGB36_TO_WGS84, US_SURVEY_FOOT } from "./constants";
import type { CoordinateSystem } from "./coordinateSystem";
import { fromWgs84LatLon, isWgs84Based, toWgs84LatLon } from "./datum";
import { crsFromEpsg } from "./epsg";
import { crsFromGeoSpec } from "./geoSpec";
import { gridToLatLon, projectLatLon } from "./projection";
import { crsFromWkt } from "./wktSystem";

/**
 * Minutes and seconds are added to the degrees, so a western or southern angle needs its minus in
 * front of the call: -angle(100, 20) is -100.333, while angle(-100, 20) would give -99.667.
 */
const angle = (degrees: number, minutes: number, seconds = 0) => degrees + minutes / 60 + seconds / 3600;

/**
 * Shared by both conic fixtures and also read on its own as a geographic system. Its inverse
 * flattening, its degree factor and the brackets before UNIT are search targets of later cases.
 */
const CLARKE =
  'GEOGCS["NAD27",DATUM["NAD27",SPHEROID["Clarke 1866",6378206.4,294.9786982]],UNIT["degree",0.0174532925]]';
/**
 * The false easting is in US survey feet, like the unit at the end. The projection returns metres,
 * which is why the expected grid values are multiplied by the foot's length.
 */
const TEXAS = `PROJCS["Texas South Central",${CLARKE},PROJECTION["Lambert_Conformal_Conic_2SP"],
  PARAMETER["latitude_of_origin",27.8333333333333],PARAMETER["central_meridian",-99],
  PARAMETER["standard_parallel_1",28.3833333333333],PARAMETER["standard_parallel_2",30.2833333333333],
  PARAMETER["false_easting",2000000],PARAMETER["false_northing",0],UNIT["US survey foot",0.304800609601219]]`;
/**
 * Its scale factor of 1 is what the scaled-cone test replaces, and the closing bracket at the very
 * end is where the EPSG cases insert an AUTHORITY.
 */
const JAMAICA = `PROJCS["Jamaica",${CLARKE},PROJECTION["Lambert_Conformal_Conic_1SP"],PARAMETER["latitude_of_origin",18],
  PARAMETER["central_meridian",-77],PARAMETER["scale_factor",1],PARAMETER["false_easting",250000],
  PARAMETER["false_northing",150000],UNIT["metre",1]]`;

// The grid values are published worked examples: the Ordnance Survey's guide to its grid, and the IOGP's note 7-2.
test.each<[string, CoordinateSystem, number, number, number, number]>([
  ["National Grid", crsFromEpsg(27700), angle(52, 39, 27.2531), angle(1, 43, 4.5177), 651409.903, 313177.27],
  ["web Mercator", crsFromEpsg(3857), angle(24, 22, 54.433), -angle(100, 20), -11169055.576, 2800000.003],
  [
    "two parallels",
    crsFromWkt(TEXAS),
    28.5,
    -96,
    2963503.91 * US_SURVEY_FOOT.toMetre,
    254759.8 * US_SURVEY_FOOT.toMetre,
  ],
  ["one parallel", crsFromWkt(JAMAICA), angle(17, 55, 55.8), -angle(76, 56, 37.26), 255966.58, 142493.51],
])("projects onto the grid and back: %s", (_name, system, latitude, longitude, east, north) => {
  // Two digits allow an error of 5 mm on the grid. Nine digits on the way back allow 5e-10
  // degrees, well under a millimetre on the ground.
  const grid = projectLatLon(system, latitude, longitude);
  expect(grid?.[0]).toBeCloseTo(east, 2);
  expect(grid?.[1]).toBeCloseTo(north, 2);
  const back = gridToLatLon(system, ...grid!);
  expect(back?.[0]).toBeCloseTo(latitude, 9);
  expect(back?.[1]).toBeCloseTo(longitude, 9);
});

// These systems have no published values here, so an error that both directions share would go
// unnoticed. The positions lie near the edges of what is in use, such as 84 degrees north and 80
// south.
test.each([
  [2154, 43.3, -1.4],
  [2263, 40.7, -73.9],
  [32631, 84, 5.9],
  [32760, -80, 178],
  [32701, -12.5, 179.9], // the zone runs across the date line
])("EPSG %i returns a position after a round trip", (code, latitude, longitude) => {
  const system = crsFromEpsg(code);
  const [back, sideways] = gridToLatLon(system, ...projectLatLon(system, latitude, longitude)!)!;
  expect(back).toBeCloseTo(latitude, 9);
  expect(sideways).toBeCloseTo(longitude, 9);
});

// One text names the 1SP method and gives only a latitude of origin; the other drops that suffix
// and states the same 18 degrees as a standard parallel. Both must keep the factor 0.9996, and
// toEqual leaves no room for rounding.
test("a scaled cone is the same whichever way its one parallel is told", () => {
  const scaled = JAMAICA.replace('"scale_factor",1', '"scale_factor",0.9996');
  const parallel = 'PARAMETER["standard_parallel_1",18],PARAMETER["central_meridian"';
  const asStandard = scaled.replace("_1SP", "").replace('PARAMETER["central_meridian"', parallel);
  expect(projectLatLon(crsFromWkt(asStandard), 20, -75)).toEqual(projectLatLon(crsFromWkt(scaled), 20, -75));
});

test("knows the zones of its EPSG series and names what it does not know", () => {
  expect(crsFromEpsg(32631)).toMatchObject({ name: "WGS 84 / UTM zone 31N", centralMeridian: 3, falseNorthing: 0 });
  expect(crsFromEpsg(32760)).toMatchObject({ name: "WGS 84 / UTM zone 60S", falseNorthing: 10000000 });
  expect(crsFromEpsg(25828)).toMatchObject({ name: "ETRS89 / UTM zone 28N", centralMeridian: -15 });
  // Zone 61 lies past the WGS 84 series, zone 27 before the ETRS89 one and zone 24 past the NAD83
  // one. The last code falls within a series but is no whole number.
  expect([32661, 25827, 26924, 32631.5].map((code) => crsFromEpsg(code).kind)).toEqual(Array(4).fill("unsupported"));
  expect(crsFromEpsg(32661).name).toBe("EPSG:32661");
});

test("refuses positions beyond a projection's reach", () => {
  // Zone 31 has its central meridian at 3 degrees, so longitude 64 is 61 away, one more than the
  // series allow.
  expect(projectLatLon(crsFromEpsg(32631), 10, 64)).toBeNull();
  expect(projectLatLon(crsFromEpsg(3857), 85.1, 0)).toBeNull();
  expect(projectLatLon(crsFromEpsg(4326), 10, 10)).toBeNull();
  expect(projectLatLon(crsFromEpsg(27700), Number.NaN, 0)).toBeNull();
  // The first easting fails the general bound of 1e9. The second passes it and is stopped later,
  // because divided by the scaled radius it gives an eta of about 141 where 3 is the limit.
  expect(gridToLatLon(crsFromEpsg(27700), 2e9, 0)).toBeNull();
  expect(gridToLatLon(crsFromEpsg(27700), 9e8, 0)).toBeNull();
});

test("shifts between OSGB36 and WGS 84 both ways", () => {
  // Two hundred metres and more lie between the two datums; the way back is right to centimetres.
  const [latitude, longitude] = toWgs84LatLon(OSGB36_TO_WGS84, 52.6575703, 1.7179216)!;
  expect(latitude).toBeCloseTo(52.65798, 4);
  expect(longitude).toBeCloseTo(1.71607, 4);
  // The way back only flips the signs of the seven parameters, which is not an exact inverse. Six
  // digits allow about 5 cm.
  const back = fromWgs84LatLon(OSGB36_TO_WGS84, latitude, longitude)!;
  expect(back[0]).toBeCloseTo(52.6575703, 6);
  expect(back[1]).toBeCloseTo(1.7179216, 6);
});

/**
 * The false easting is given as 400 kilometres beside a northing in metres, so each parameter's
 * own unit has to be applied to reach 400000. The axes are left open so that a case can swap their
 * order.
 */
const BRITISH_SOURCE = (axes: string) => `PROJCRS["British",BASEGEOGCRS["OSGB36",DATUM["OSGB36",
  ELLIPSOID["Airy 1830",6377563.396,299.3249646,LENGTHUNIT["metre",1]]]],
  CONVERSION["grid",METHOD["Transverse Mercator",ID["EPSG",9807]],
    PARAMETER["Latitude of natural origin",49,ANGLEUNIT["degree",0.0174532925199433]],
    PARAMETER["Longitude of natural origin",-2,ANGLEUNIT["degree",0.0174532925199433]],
    PARAMETER["Scale factor at natural origin",0.9996012717,SCALEUNIT["unity",1]],
    PARAMETER["False easting",400,LENGTHUNIT["kilometre",1000]],
    PARAMETER["False northing",-100000,LENGTHUNIT["metre",1]]],
  CS[Cartesian,2],${axes},LENGTHUNIT["metre",1]]`;
const EAST_NORTH = 'AXIS["(E)",east,ORDER[1]],AXIS["(N)",north,ORDER[2]]';
/**
 * The method name decides which of the seven parameters count and with what sign. The scale is
 * written as a factor here, not in parts per million.
 */
const BOUND = (method: string) => `BOUNDCRS[SOURCECRS[${BRITISH_SOURCE(EAST_NORTH)}],
  TARGETCRS[GEOGCRS["WGS 84",DATUM["WGS 84",ELLIPSOID["WGS 84",6378137,298.257223563]]]],
  ABRIDGEDTRANSFORMATION["to WGS 84",METHOD["${method}"],
    PARAMETER["X-axis translation",446.448],PARAMETER["Y-axis translation",-125.157],PARAMETER["Z-axis translation",542.06],
    PARAMETER["X-axis rotation",0.15],PARAMETER["Y-axis rotation",0.247],PARAMETER["Z-axis rotation",0.842],
    PARAMETER["Scale difference",1.0000204894]]]`;

test("reads the newer notation, with the shift stated around it", () => {
  const british = crsFromWkt(BRITISH_SOURCE(EAST_NORTH));
  const grid = crsFromEpsg(27700) as Extract<CoordinateSystem, { kind: "tm" }>;
  // toEqual treats an undefined property like an absent one, so this demands that the plain source
  // carries no shift, unlike the EPSG entry.
  expect(british).toEqual({ ...grid, name: "British", ellipsoid: { ...AIRY_1830 }, toWgs84: undefined });
  expect(isWgs84Based(british)).toBe(false);

  const framed = crsFromWkt(BOUND("Coordinate Frame rotation (geog2D domain)"));
  // The coordinate frame convention turns the axes instead of the position, so its rotations
  // change sign to fit the position vector convention of HelmertShift.
  expect(framed).toMatchObject({ kind: "tm", toWgs84: { tx: 446.448, rx: -0.15, ry: -0.247, rz: -0.842 } });
  // The factor 1.0000204894 less 1, times a million, is 20.4894 with some rounding error, hence
  // the tolerance.
  expect(framed.kind === "tm" && framed.toWgs84?.sppm).toBeCloseTo(20.4894, 6);
  expect(isWgs84Based(framed)).toBe(true);
  expect(crsFromWkt(BOUND("Position Vector transformation"))).toMatchObject({ toWgs84: { rx: 0.15 } });
  // A method of translations alone must ignore the rotations and the scale, although the text
  // states them.
  expect(crsFromWkt(BOUND("Geocentric translations"))).toMatchObject({ toWgs84: { tx: 446.448, rx: 0, sppm: 0 } });
  expect(crsFromWkt(BOUND("Something else"))).not.toHaveProperty("toWgs84");
});

/**
 * Puts the shift inside DATUM, right behind the closed SPHEROID, where the older notation keeps
 * it.
 */
const withShift = (numbers: string) => JAMAICA.replace("]],UNIT", `],TOWGS84[${numbers}]],UNIT`);

// Only the listed properties are compared. An EPSG code that is known overrides the parameters
// around it, an unknown one leaves them in force, and the last cases stand on both sides of the
// reader's limits.
test.each([
  [
    "three translations",
    withShift("70,207,389.5"),
    { kind: "lcc", toWgs84: { tx: 70, rz: 0, to: { name: "WGS 84" } } },
  ],
  ["its own EPSG code", JAMAICA.replace(/]$/, ',AUTHORITY["EPSG","2154"]]'), { name: "RGF93 / Lambert-93" }],
  ["an unknown EPSG code", JAMAICA.replace(/]$/, ',AUTHORITY["EPSG","1"]]'), { kind: "lcc", name: "Jamaica" }],
  ["axes that run north, then east", BRITISH_SOURCE('AXIS["n",north],AXIS["e",east]'), { kind: "unsupported" }],
  ["angles in grads", BRITISH_SOURCE(EAST_NORTH).replace("0.0174532925199433", "0.015707963"), { kind: "unsupported" }],
  ["grads, stated once for all angles", JAMAICA.replace("0.0174532925", "0.015707963"), { kind: "unsupported" }],
  ["longitudes from Paris", JAMAICA.replace(",UNIT", ',PRIMEM["Paris",2.33722917],UNIT'), { kind: "unsupported" }],
  ["a sphere", JAMAICA.replace("294.9786982", "0"), { kind: "unsupported", name: "Jamaica" }],
  ["a plain position system", CLARKE, { kind: "geographic", name: "NAD27" }],
  ["a source that is missing", "BOUNDCRS[TARGETCRS[X]]", { kind: "unsupported", name: "BOUNDCRS without a source" }],
  ["a list without an end", 'GEOGCS["a"', { kind: "unsupported", name: "unreadable WKT" }],
  ["a bracket of the other kind", 'GEOGCS["a")', { kind: "unsupported", name: "unreadable WKT" }],
  ["a number that is none", "GEOGCS[1.2.3]", { kind: "unsupported", name: "unreadable WKT" }],
  ["16 levels", `${"A[".repeat(16)}A${"]".repeat(16)}`, { name: "A" }],
  ["17 levels", `${"A[".repeat(17)}A${"]".repeat(17)}`, { name: "unreadable WKT" }],
  ["2049 nodes", `A[${"B,".repeat(2048)}]`, { name: "unreadable WKT" }],
  ["16384 characters", "A".padEnd(16384), { name: "A" }],
  ["16385 characters", "A".padEnd(16385), { name: "unreadable WKT" }],
])("reads WKT with %s", (_name, text, expected) => expect(crsFromWkt(text)).toMatchObject(expected));

// The property must be absent, not zero: isWgs84Based takes any shift on a projected system as
// proof that it leads to WGS 84.
test("a shift of nothing but zeros is none", () => {
  expect(crsFromWkt(withShift("0,0,0,0,0,0,0"))).not.toHaveProperty("toWgs84");
});

// The second case pairs a code with text for another system, so the name shows which of the two
// won.
test.each([
  [null, { kind: "geographic", name: "WGS 84" }],
  [{ type: "PROJCS", epsg: 27700, wkt: JAMAICA }, { name: "OSGB36 / British National Grid" }],
  [{ type: "PROJCS", epsg: 1, wkt: JAMAICA }, { name: "Jamaica" }],
  [
    { type: "PROJCS", epsg: 1, wkt: null },
    { kind: "unsupported", name: "EPSG:1" },
  ],
  [
    { type: "GEOGCS", epsg: null, wkt: "" },
    { kind: "geographic", name: "WGS 84" },
  ],
  [
    { type: "PROJCS", epsg: null, wkt: null },
    { kind: "unsupported", name: "no EPSG or WKT" },
  ],
])("reads what a PDF names: %o", (spec, expected) => expect(crsFromGeoSpec(spec)).toMatchObject(expected));
