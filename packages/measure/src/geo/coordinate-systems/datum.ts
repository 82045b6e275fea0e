import { degToRad, radToDeg } from "@quorvel/core/geometry/numbers";
import { OSGB36_TO_WGS84, WGS_84 } from "./constants";
import type { CoordinateSystem, Ellipsoid, HelmertShift, LatLon } from "./coordinateSystem";
import { areFinite } from "./numberChecks";
import { installedShiftGrid } from "./shiftGrid";

const LATITUDE_ROUNDS = 10;

/** Moves a position at height 0 onto the shift's target ellipsoid. */
function helmertTransform(shift: HelmertShift, latitude: number, longitude: number): LatLon | null {
  if (!areFinite(latitude, longitude) || Math.abs(latitude) > 90) return null;
  const phi = degToRad(latitude);
  const lambda = degToRad(longitude);
  const nu = normalRadius(shift.from, phi);
  const x = nu * Math.cos(phi) * Math.cos(lambda);
  const y = nu * Math.cos(phi) * Math.sin(lambda);
  const z = (1 - squaredEccentricity(shift.from)) * nu * Math.sin(phi);

  const scale = 1 + shift.sppm * 1e-6;
  const [rx, ry, rz] = [shift.rx, shift.ry, shift.rz].map((seconds) => degToRad(seconds / 3600));
  return latLonOf(
    shift.to,
    shift.tx + scale * x - rz * y + ry * z,
    shift.ty + rz * x + scale * y - rx * z,
    shift.tz - ry * x + rx * y + scale * z,
  );
}

function latLonOf(ellipsoid: Ellipsoid, x: number, y: number, z: number): LatLon | null {
  const e2 = squaredEccentricity(ellipsoid);
  const fromAxis = Math.hypot(x, y);
  let phi = Math.atan2(z, fromAxis * (1 - e2));
  for (let i = 0; i < LATITUDE_ROUNDS; i++) {
    phi = Math.atan2(z + e2 * normalRadius(ellipsoid, phi) * Math.sin(phi), fromAxis);
  }
  const latitude = radToDeg(phi);
  const longitude = radToDeg(Math.atan2(y, x));
  return areFinite(latitude, longitude) ? [latitude, longitude] : null;
}

function squaredEccentricity({ f }: Ellipsoid): number {
  return f * (2 - f);
}

/** The radius of curvature across the meridian. */
function normalRadius(ellipsoid: Ellipsoid, phi: number): number {
  return ellipsoid.a / Math.sqrt(1 - squaredEccentricity(ellipsoid) * Math.sin(phi) ** 2);
}

function reversed(shift: HelmertShift): HelmertShift {
  return {
    tx: -shift.tx,
    ty: -shift.ty,
    tz: -shift.tz,
    rx: -shift.rx,
    ry: -shift.ry,
    rz: -shift.rz,
    sppm: -shift.sppm,
    from: shift.to,
    to: shift.from,
  };
}

/** The WGS 84 position of a position on the datum that `shift` starts from. */
export function toWgs84LatLon(shift: HelmertShift, latitude: number, longitude: number): LatLon | null {
  const measured = shift === OSGB36_TO_WGS84 ? installedShiftGrid()?.forward(latitude, longitude) : null;
  return measured ?? helmertTransform(shift, latitude, longitude);
}

/** The position on the datum that `shift` starts from of a WGS 84 position. */
export function fromWgs84LatLon(shift: HelmertShift, latitude: number, longitude: number): LatLon | null {
  const measured = shift === OSGB36_TO_WGS84 ? installedShiftGrid()?.inverse(latitude, longitude) : null;
  return measured ?? helmertTransform(reversed(shift), latitude, longitude);
}

/** Whether positions of the system are WGS 84 positions, or can be turned into them. */
export function isWgs84Based(system: CoordinateSystem): boolean {
  if (system.kind === "webmerc") return true;
  if (system.kind === "unsupported") return false;
  if (system.kind !== "geographic" && system.toWgs84) return true;
  // GRS 1980 passes: the two ellipsoids differ by a tenth of a millimetre.
  return system.ellipsoid.a === WGS_84.a && Math.abs(system.ellipsoid.f - WGS_84.f) <= 1e-9;
}
