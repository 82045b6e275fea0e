/*
 * Sends a position or a grid value to the formulas for its kind of system, and holds those for web
 * Mercator itself. Both directions work on the system's own datum, so a shift to or from WGS 84 is
 * a separate step. Input that is not finite or exceeds 1e9 is refused before any formula runs.
 */
import { degToRad, radToDeg } from "@quorvel/core/geometry/numbers";
import type { CoordinateSystem, EastNorth, LatLon } from "./coordinateSystem";
import { lambertConicToGrid, lambertConicToLatLon } from "./lambertConic";
import { areBounded } from "./numberChecks";
import { transverseMercatorToGrid, transverseMercatorToLatLon } from "./transverseMercator";

const WEB_MERCATOR_RADIUS = 6378137;
/** The world map of web Mercator is a square that ends here. */
const WEB_MERCATOR_LATITUDE = 85.06;

/** Grid metres of a position on the system's own datum; null outside its reach and for systems without a grid. */
export function projectLatLon(system: CoordinateSystem, latitude: number, longitude: number): EastNorth | null {
  if (!areBounded(latitude, longitude) || Math.abs(latitude) > 90) return null;
  switch (system.kind) {
    case "tm":
      return transverseMercatorToGrid(system, latitude, longitude);
    case "lcc":
      return lambertConicToGrid(system, latitude, longitude);
    case "webmerc":
      return webMercatorToGrid(latitude, longitude);
    default:
      return null;
  }
}

export function gridToLatLon(system: CoordinateSystem, east: number, north: number): LatLon | null {
  if (!areBounded(east, north)) return null;
  switch (system.kind) {
    case "tm":
      return transverseMercatorToLatLon(system, east, north);
    case "lcc":
      return lambertConicToLatLon(system, east, north);
    case "webmerc":
      return webMercatorToLatLon(east, north);
    default:
      return null;
  }
}

/**
 * The longitude is not folded, so 190 degrees lands east of the map's edge instead of near its
 * western side.
 */
function webMercatorToGrid(latitude: number, longitude: number): EastNorth | null {
  if (Math.abs(latitude) > WEB_MERCATOR_LATITUDE) return null;
  const north = Math.log(Math.tan(Math.PI / 4 + degToRad(latitude) / 2));
  return [WEB_MERCATOR_RADIUS * degToRad(longitude), WEB_MERCATOR_RADIUS * north];
}

/**
 * Any northing gives a latitude within 90 degrees, so there is no null here. The longitude is
 * unbounded: an easting of 1e9 gives about 8983 degrees.
 */
function webMercatorToLatLon(east: number, north: number): LatLon {
  const latitude = 2 * Math.atan(Math.exp(north / WEB_MERCATOR_RADIUS)) - Math.PI / 2;
  return [radToDeg(latitude), radToDeg(east / WEB_MERCATOR_RADIUS)];
}
