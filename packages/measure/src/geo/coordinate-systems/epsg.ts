/*
 * Turns an EPSG code into a coordinate system. A fixed table is asked first, then the UTM series,
 * whose zones are computed from the code. Any other number gives an unsupported system that
 * carries the code in its name, so callers get neither null nor an exception.
 */
import { AIRY_1830, GRS_1980, OSGB36_TO_WGS84, US_SURVEY_FOOT, WGS_84 } from "./constants";
import type { CoordinateSystem, Ellipsoid } from "./coordinateSystem";

/** The parameters stand in the EPSG register under these codes. */
const SYSTEMS: ReadonlyMap<number, CoordinateSystem> = new Map<number, CoordinateSystem>([
  [
    27700,
    {
      kind: "tm",
      name: "OSGB36 / British National Grid",
      ellipsoid: AIRY_1830,
      centralMeridian: -2,
      latitudeOfOrigin: 49,
      scale: 0.9996012717,
      falseEasting: 400000,
      falseNorthing: -100000,
      toWgs84: OSGB36_TO_WGS84,
    },
  ],
  [
    2154,
    {
      kind: "lcc",
      name: "RGF93 / Lambert-93",
      ellipsoid: GRS_1980,
      centralMeridian: 3,
      latitudeOfOrigin: 46.5,
      parallels: [49, 44],
      scale: 1,
      falseEasting: 700000,
      falseNorthing: 6600000,
    },
  ],
  [
    2263,
    {
      kind: "lcc",
      name: "NAD83 / New York Long Island (ftUS)",
      ellipsoid: GRS_1980,
      centralMeridian: -74,
      latitudeOfOrigin: 40 + 10 / 60,
      parallels: [41 + 2 / 60, 40 + 40 / 60],
      scale: 1,
      falseEasting: 984250 * US_SURVEY_FOOT.toMetre,
      falseNorthing: 0,
      unit: US_SURVEY_FOOT,
    },
  ],
  [4326, { kind: "geographic", name: "WGS 84", ellipsoid: WGS_84 }],
  [4269, { kind: "geographic", name: "NAD83", ellipsoid: GRS_1980 }],
  [4258, { kind: "geographic", name: "ETRS89", ellipsoid: GRS_1980 }],
  // The last two are older codes for the same world map.
  ...[3857, 900913, 3785].map((code) => [code, { kind: "webmerc", name: "WGS 84 / Pseudo-Mercator" }] as const),
]);

/**
 * A run of consecutive codes, one for each UTM zone, so that code less base is the zone number.
 */
interface UtmSeries {
  readonly datum: string;
  readonly ellipsoid: Ellipsoid;
  /** The code of zone 0, were there one. */
  readonly base: number;
  readonly firstZone: number;
  readonly lastZone: number;
  readonly south?: boolean;
}

/**
 * The ranges do not overlap, so their order has no effect on the search. A new series has to keep
 * that true.
 */
const UTM_SERIES: readonly UtmSeries[] = [
  { datum: "WGS 84", ellipsoid: WGS_84, base: 32600, firstZone: 1, lastZone: 60 },
  { datum: "WGS 84", ellipsoid: WGS_84, base: 32700, firstZone: 1, lastZone: 60, south: true },
  { datum: "NAD83", ellipsoid: GRS_1980, base: 26900, firstZone: 1, lastZone: 23 },
  { datum: "ETRS89", ellipsoid: GRS_1980, base: 25800, firstZone: 28, lastZone: 38 },
];

function utmZone({ datum, ellipsoid, south = false }: UtmSeries, zone: number): CoordinateSystem {
  // Zones are 6 degrees wide: zone 31 gets 6 * 31 - 183 = 3, and zone 1 gets -177. The southern
  // false northing keeps values positive below the equator.
  return {
    kind: "tm",
    name: `${datum} / UTM zone ${zone}${south ? "S" : "N"}`,
    ellipsoid,
    centralMeridian: 6 * zone - 183,
    latitudeOfOrigin: 0,
    scale: 0.9996,
    falseEasting: 500000,
    falseNorthing: south ? 10000000 : 0,
  };
}

export function crsFromEpsg(code: number): CoordinateSystem {
  const known = SYSTEMS.get(code);
  if (known) return known;
  const series = UTM_SERIES.find(
    ({ base, firstZone, lastZone }) => code >= base + firstZone && code <= base + lastZone,
  );
  // A fraction such as 32631.5 passes the range test and would otherwise become zone 31.5.
  if (series && Number.isInteger(code)) return utmZone(series, code - series.base);
  return { kind: "unsupported", name: `EPSG:${code}` };
}
