import { clamp, degToRad } from "@quorvel/core/geometry/numbers";
import { WGS_84 } from "../coordinate-systems/constants";
import type { Ellipsoid, LatLon } from "../coordinate-systems/coordinateSystem";
import { areBounded, foldLongitude } from "../coordinate-systems/numberChecks";

const MAX_ITERATIONS = 200;

/** The length of a path on the ellipsoid, in metres; null when a point is no position on the earth. */
export function geodesicLength(path: readonly LatLon[], closed = false, ellipsoid = WGS_84): number | null {
  const points = closed && path.length > 2 ? [...path, path[0]] : path;
  let length = 0;
  for (let i = 1; i < points.length; i++) {
    const part = geodesicDistance(points[i - 1], points[i], ellipsoid);
    if (part === null) return null;
    length += part;
  }
  return length;
}

/** The area of a ring in square metres, measured on the sphere that has the ellipsoid's own area. */
export function geodesicArea(ring: readonly LatLon[], ellipsoid = WGS_84): number | null {
  if (ring.length < 3 || !ring.every(isPosition)) return null;
  const e = Math.sqrt(ellipsoid.f * (2 - ellipsoid.f));
  const zone = (x: number) => (1 - e * e) * (x / (1 - e * e * x * x) - Math.log((1 - e * x) / (1 + e * x)) / (2 * e));
  const halfAngle = (latitude: number) =>
    Math.tan(Math.asin(clamp(zone(Math.sin(degToRad(latitude))) / zone(1), -1, 1)) / 2);

  let sum = 0;
  let previous = ring[ring.length - 1];
  for (const point of ring) {
    const across = Math.tan(degToRad(foldLongitude(point[1] - previous[1])) / 2);
    const [from, to] = [halfAngle(previous[0]), halfAngle(point[0])];
    sum += 2 * Math.atan2(across * (from + to), 1 + from * to);
    previous = point;
  }
  return (Math.abs(sum) * ellipsoid.a ** 2 * zone(1)) / 2;
}

function isPosition([latitude, longitude]: LatLon): boolean {
  return areBounded(latitude, longitude) && Math.abs(latitude) <= 90;
}

function geodesicDistance(from: LatLon, to: LatLon, ellipsoid: Ellipsoid): number | null {
  if (!isPosition(from) || !isPosition(to)) return null;
  const { a, f } = ellipsoid;
  const b = a * (1 - f);
  const arc = geodesicArc(from, to, f);
  // The formula does not settle for points almost opposite each other: a sphere serves there.
  return arc ? arcLength(arc, a, b) : sphericalDistance(from, to, (2 * a + b) / 3);
}

/** The geodesic as an arc of the auxiliary sphere. */
interface Arc {
  readonly sigma: number;
  readonly sinSigma: number;
  readonly cosSigma: number;
  /** Squared cosine of the azimuth at which the geodesic crosses the equator. */
  readonly cosSqAlpha: number;
  /** Cosine of twice the angle from the equator to the arc's midpoint. */
  readonly cosMidpoint: number;
}

/** Vincenty's inverse formula (1975). */
function geodesicArc(from: LatLon, to: LatLon, f: number): Arc | null {
  const difference = degToRad(foldLongitude(to[1] - from[1]));
  const u1 = Math.atan((1 - f) * Math.tan(degToRad(from[0])));
  const u2 = Math.atan((1 - f) * Math.tan(degToRad(to[0])));
  const sines = Math.sin(u1) * Math.sin(u2);
  const cosines = Math.cos(u1) * Math.cos(u2);

  let lambda = difference;
  for (let i = 0; i < MAX_ITERATIONS && Number.isFinite(lambda); i++) {
    const sinSigma = Math.hypot(
      Math.cos(u2) * Math.sin(lambda),
      Math.cos(u1) * Math.sin(u2) - Math.sin(u1) * Math.cos(u2) * Math.cos(lambda),
    );
    if (sinSigma === 0) return { sigma: 0, sinSigma, cosSigma: 1, cosSqAlpha: 0, cosMidpoint: 0 };
    const cosSigma = sines + cosines * Math.cos(lambda);
    const sigma = Math.atan2(sinSigma, cosSigma);
    const sinAlpha = (cosines * Math.sin(lambda)) / sinSigma;
    const cosSqAlpha = 1 - sinAlpha * sinAlpha;
    // A geodesic along the equator crosses it nowhere.
    const cosMidpoint = cosSqAlpha === 0 ? 0 : cosSigma - (2 * sines) / cosSqAlpha;
    const c = (f / 16) * cosSqAlpha * (4 + f * (4 - 3 * cosSqAlpha));
    const turn = sigma + c * sinSigma * (cosMidpoint + c * cosSigma * (2 * cosMidpoint ** 2 - 1));
    const next = difference + (1 - c) * f * sinAlpha * turn;
    if (Math.abs(next - lambda) < 1e-12) return { sigma, sinSigma, cosSigma, cosSqAlpha, cosMidpoint };
    lambda = next;
  }
  return null;
}

function arcLength({ sigma, sinSigma, cosSigma, cosSqAlpha, cosMidpoint }: Arc, a: number, b: number): number {
  const uSq = (cosSqAlpha * (a * a - b * b)) / (b * b);
  const scale = 1 + (uSq / 16384) * (4096 + uSq * (-768 + uSq * (320 - 175 * uSq)));
  const bend = (uSq / 1024) * (256 + uSq * (-128 + uSq * (74 - 47 * uSq)));
  const first = cosSigma * (2 * cosMidpoint ** 2 - 1);
  const second = (bend / 6) * cosMidpoint * (4 * sinSigma ** 2 - 3) * (4 * cosMidpoint ** 2 - 3);
  return b * scale * (sigma - bend * sinSigma * (cosMidpoint + (bend / 4) * (first - second)));
}

function sphericalDistance(from: LatLon, to: LatLon, radius: number): number {
  const [phi1, phi2] = [degToRad(from[0]), degToRad(to[0])];
  const alongMeridian = Math.sin((phi2 - phi1) / 2) ** 2;
  const acrossMeridian = Math.cos(phi1) * Math.cos(phi2) * Math.sin(degToRad(to[1] - from[1]) / 2) ** 2;
  return 2 * radius * Math.asin(Math.min(1, Math.sqrt(alongMeridian + acrossMeridian)));
}
