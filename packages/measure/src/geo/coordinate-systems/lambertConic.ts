/*
 * Converts between positions and grid metres for Lambert conformal conic systems. Both directions
 * first derive the same cone from the system's parameters and give null if that fails. Onto the
 * grid, latitude becomes a radius and longitude an angle about the apex; the way back undoes this
 * and finds the latitude by iteration.
 */
import { degToRad, radToDeg } from "@quorvel/core/geometry/numbers";
import type { EastNorth, LambertConicSystem, LatLon } from "./coordinateSystem";
import { areFinite, foldLongitude } from "./numberChecks";

// The formulas are those of the IOGP's geomatics guidance note 7, part 2.

const LARGEST_GRID_VALUE = 1e8;
const MAX_STEPS = 20;

interface Cone {
  readonly eccentricity: number;
  /** The cone's constant: how much of a full turn the flattened cone fills. */
  readonly n: number;
  /**
   * Scale of the radii in metres, with the system's scale factor included. It has the sign of n,
   * so it is negative for a southern cone.
   */
  readonly aF: number;
  /** Radius of the parallel through the origin. */
  readonly originRadius: number;
}

function coneOf(system: LambertConicSystem): Cone | null {
  const { a, f } = system.ellipsoid;
  const e = Math.sqrt(f * (2 - f));
  const [first, second] = system.parallels.map(degToRad);
  const m1 = parallelRadius(e, first);
  const t1 = conformalRatio(e, first);
  // The length test must come first, as second is undefined for a single parallel. Two equal
  // parallels would make the quotient 0 / 0, so they count as one.
  const n =
    system.parallels.length === 1 || Math.abs(first - second) < 1e-12
      ? Math.sin(first)
      : Math.log(m1 / parallelRadius(e, second)) / Math.log(t1 / conformalRatio(e, second));
  const aF = ((a * m1) / (n * t1 ** n)) * system.scale;
  const originRadius = aF * conformalRatio(e, degToRad(system.latitudeOfOrigin)) ** n;
  // With n near 0, as for parallels at 30 and -30, the cone becomes a cylinder and the divisions
  // by n break down.
  return areFinite(n, aF, originRadius) && Math.abs(n) >= 1e-9 ? { eccentricity: e, n, aF, originRadius } : null;
}

/** The radius of a parallel, as a share of the semi-major axis. */
function parallelRadius(e: number, phi: number): number {
  return Math.cos(phi) / Math.sqrt(1 - (e * Math.sin(phi)) ** 2);
}

function conformalRatio(e: number, phi: number): number {
  return Math.tan(Math.PI / 4 - phi / 2) / ellipsoidalTerm(e, phi);
}

function ellipsoidalTerm(e: number, phi: number): number {
  const sine = e * Math.sin(phi);
  return ((1 - sine) / (1 + sine)) ** (e / 2);
}

export function lambertConicToGrid(system: LambertConicSystem, latitude: number, longitude: number): EastNorth | null {
  const cone = coneOf(system);
  if (!cone || !areFinite(latitude, longitude) || Math.abs(latitude) >= 90) return null;
  const radius = cone.aF * conformalRatio(cone.eccentricity, degToRad(latitude)) ** cone.n;
  // Folding takes the short way round: -179 seen from a meridian at 179 is 2 degrees, not -358.
  const theta = cone.n * degToRad(foldLongitude(longitude - system.centralMeridian));
  const east = system.falseEasting + radius * Math.sin(theta);
  const north = system.falseNorthing + cone.originRadius - radius * Math.cos(theta);
  return areFinite(east, north) ? [east, north] : null;
}

export function lambertConicToLatLon(system: LambertConicSystem, east: number, north: number): LatLon | null {
  const cone = coneOf(system);
  // Written as a negated test so that NaN is refused too.
  if (!cone || !(Math.abs(east) <= LARGEST_GRID_VALUE && Math.abs(north) <= LARGEST_GRID_VALUE)) return null;
  const { eccentricity, n, aF, originRadius } = cone;
  // On a southern cone the radii and aF are negative. The sign keeps the base of the power below
  // positive, since a negative one would give NaN.
  const side = n < 0 ? -1 : 1;
  const x = east - system.falseEasting;
  const y = originRadius - (north - system.falseNorthing);
  const theta = Math.atan2(side * x, side * y);
  const t = ((side * Math.hypot(x, y)) / aF) ** (1 / n);
  let phi = Math.PI / 2 - 2 * Math.atan(t);
  // The latitude stands on both sides of the equation, so each round feeds the last value into the
  // ellipsoidal term, starting from the latitude on a sphere.
  for (let i = 0; i < MAX_STEPS; i++) {
    const next = Math.PI / 2 - 2 * Math.atan(t * ellipsoidalTerm(eccentricity, phi));
    const change = Math.abs(next - phi);
    phi = next;
    if (change < 1e-14) break;
  }
  const latitude = radToDeg(phi);
  const longitude = foldLongitude(radToDeg(theta / n) + system.centralMeridian);
  return areFinite(latitude, longitude) && Math.abs(latitude) <= 90 ? [latitude, longitude] : null;
}
