/*
 * Picks the system for a PDF's dictionary: a known EPSG code wins, then the WKT text. With
 * neither, a GEOGCS is taken as WGS 84 and other types are unsupported.
 */
import { WGS_84 } from "./constants";
import type { CoordinateSystem, GeoSpec } from "./coordinateSystem";
import { crsFromEpsg } from "./epsg";
import { crsFromWkt } from "./wktSystem";

const PLAIN_WGS_84: CoordinateSystem = { kind: "geographic", name: "WGS 84", ellipsoid: WGS_84 };

/** The system that a PDF's GCS or DCS dictionary names. */
export function crsFromGeoSpec(spec: GeoSpec | null | undefined): CoordinateSystem {
  if (!spec) return PLAIN_WGS_84;
  if (Number.isInteger(spec.epsg)) {
    const system = crsFromEpsg(Number(spec.epsg));
    // Without text to fall back on, the unsupported result is returned because it names the code.
    if (system.kind !== "unsupported" || !spec.wkt) return system;
  }
  if (spec.wkt) return crsFromWkt(spec.wkt);
  return spec.type === "GEOGCS" ? PLAIN_WGS_84 : { kind: "unsupported", name: "no EPSG or WKT" };
}
