/*
 * Converts between positions and grid metres for transverse Mercator systems, UTM zones among
 * them. Onto the grid, a position becomes a pair xi (northward) and eta (eastward) on a sphere,
 * gets the series corrections, and is then scaled and offset. The way back takes these steps in
 * reverse and ends with an iteration for the latitude. Both share the series of an ellipsoid,
 * which are computed once and kept.
 */
import { degToRad, radToDeg } from "@quorvel/core/geometry/numbers";
import type { EastNorth, Ellipsoid, LatLon, TransverseMercatorSystem } from "./coordinateSystem";
import { areBounded, foldLongitude } from "./numberChecks";

/**
 * Krüger's series in the third flattening n, to its sixth power.
 * Each row holds one coefficient's factors of n, n², ... n⁶: Karney, "Transverse Mercator with an accuracy of a few
 * nanometers" (2011), equation 35 for the way onto the grid and 36 for the way back.
 */
const TO_GRID = [
  [1 / 2, -2 / 3, 5 / 16, 41 / 180, -127 / 288, 7891 / 37800],
  [0, 13 / 48, -3 / 5, 557 / 1440, 281 / 630, -1983433 / 1935360],
  [0, 0, 61 / 240, -103 / 140, 15061 / 26880, 167603 / 181440],
  [0, 0, 0, 49561 / 161280, -179 / 168, 6601661 / 7257600],
  [0, 0, 0, 0, 34729 / 80640, -3418889 / 1995840],
  [0, 0, 0, 0, 0, 212378941 / 319334400],
];
const FROM_GRID = [
  [1 / 2, -2 / 3, 37 / 96, -1 / 360, -81 / 512, 96199 / 604800],
  [0, 1 / 48, 1 / 15, -437 / 1440, 46 / 105, -1118711 / 3870720],
  [0, 0, 17 / 480, -37 / 840, -209 / 4480, 5569 / 90720],
  [0, 0, 0, 4397 / 161280, -11 / 504, -830251 / 7257600],
  [0, 0, 0, 0, 4583 / 161280, -108847 / 3991680],
  [0, 0, 0, 0, 0, 20648693 / 638668800],
];

/** The series lose their accuracy farther from the central meridian. */
const MAX_DEGREES_FROM_MERIDIAN = 60;
/**
 * Sixty degrees from the meridian on the equator gives an eta of about 1.32, so this leaves ample
 * room while keeping the hyperbolic functions in the sums from growing out of hand.
 */
const MAX_ETA = 3;
const MAX_STEPS = 20;

/**
 * What depends on the ellipsoid alone. A circle of the rectifying radius is as long as a full
 * meridian.
 */
interface Series {
  readonly eccentricity: number;
  readonly rectifyingRadius: number;
  readonly toGrid: readonly number[];
  readonly fromGrid: readonly number[];
}

/**
 * Keyed by the object, not its values: an equal ellipsoid in another object gets its own entry,
 * and one changed in place would keep outdated series.
 */
const seriesByEllipsoid = new WeakMap<Ellipsoid, Series>();

function seriesOf(ellipsoid: Ellipsoid): Series {
  const known = seriesByEllipsoid.get(ellipsoid);
  if (known) return known;
  const { a, f } = ellipsoid;
  const n = f / (2 - f);
  // Working from the last factor to the first multiplies each by its power of n, so the first ends
  // up with n and the sixth with n to the sixth. For WGS 84, n is about 0.00168 and the first
  // coefficient about 0.00084.
  const coefficients = (rows: number[][]) => rows.map((row) => row.reduceRight((sum, factor) => (sum + factor) * n, 0));
  const series: Series = {
    eccentricity: Math.sqrt(f * (2 - f)),
    rectifyingRadius: (a / (1 + n)) * (1 + n ** 2 / 4 + n ** 4 / 64 + n ** 6 / 256),
    toGrid: coefficients(TO_GRID),
    fromGrid: coefficients(FROM_GRID),
  };
  seriesByEllipsoid.set(ellipsoid, series);
  return series;
}

/** The sums that lead from spherical to ellipsoidal conformal coordinates, or back. */
function corrections(coefficients: readonly number[], xi: number, eta: number): readonly [xi: number, eta: number] {
  let [xiSum, etaSum] = [0, 0];
  coefficients.forEach((coefficient, index) => {
    // The coefficients belong to the multiples 2, 4, 6 and so on up to 12, so their order in the
    // rows matters.
    const multiple = 2 * (index + 1);
    xiSum += coefficient * Math.sin(multiple * xi) * Math.cosh(multiple * eta);
    etaSum += coefficient * Math.cos(multiple * xi) * Math.sinh(multiple * eta);
  });
  return [xiSum, etaSum];
}

function conformal(series: Series, latitude: number, fromMeridian: number): readonly [xi: number, eta: number] {
  const e = series.eccentricity;
  const sine = Math.sin(degToRad(latitude));
  const lambda = degToRad(fromMeridian);
  // Tangent of the conformal latitude. At a pole it is infinite, and the next two lines still give
  // a quarter turn for xi and 0 for eta.
  const tau = Math.sinh(Math.atanh(sine) - e * Math.atanh(e * sine));
  const xi = Math.atan2(tau, Math.cos(lambda));
  const eta = Math.atanh(Math.sin(lambda) / Math.sqrt(1 + tau * tau));
  const [xiSum, etaSum] = corrections(series.toGrid, xi, eta);
  return [xi + xiSum, eta + etaSum];
}

export function transverseMercatorToGrid(
  system: TransverseMercatorSystem,
  latitude: number,
  longitude: number,
): EastNorth | null {
  // Zone 1 has its meridian at -177, so longitude 179.9 differs by 356.9 and folds to -3.1.
  // Unfolded it would fail the next test.
  const fromMeridian = foldLongitude(longitude - system.centralMeridian);
  if (Math.abs(fromMeridian) > MAX_DEGREES_FROM_MERIDIAN) return null;
  const series = seriesOf(system.ellipsoid);
  const k = system.scale * series.rectifyingRadius;
  // Northings count from the latitude of origin, so its xi is taken off here and added again on
  // the way back. On the meridian eta is 0 and can be dropped.
  const [originXi] = conformal(series, system.latitudeOfOrigin, 0);
  const [xi, eta] = conformal(series, latitude, fromMeridian);
  const east = system.falseEasting + k * eta;
  const north = system.falseNorthing + k * (xi - originXi);
  return areBounded(east, north) ? [east, north] : null;
}

export function transverseMercatorToLatLon(
  system: TransverseMercatorSystem,
  east: number,
  north: number,
): LatLon | null {
  const series = seriesOf(system.ellipsoid);
  const k = system.scale * series.rectifyingRadius;
  const [originXi] = conformal(series, system.latitudeOfOrigin, 0);
  const gridXi = (north - system.falseNorthing) / k + originXi;
  const gridEta = (east - system.falseEasting) / k;
  // Must come before the corrections, whose hyperbolic terms take up to twelve times eta.
  if (!areBounded(gridXi, gridEta) || Math.abs(gridEta) > MAX_ETA) return null;
  const [xiSum, etaSum] = corrections(series.fromGrid, gridXi, gridEta);
  // The sums for the way back are subtracted, whereas those onto the grid are added.
  const xi = gridXi - xiSum;
  const eta = gridEta - etaSum;
  const conformalTau = Math.sin(xi) / Math.hypot(Math.sinh(eta), Math.cos(xi));
  const tau = geodeticTangent(series.eccentricity, conformalTau);
  if (tau === null) return null;
  const latitude = radToDeg(Math.atan(tau));
  // Near the date line the sum can leave the range: 177 plus 3.5 becomes -179.5.
  const longitude = foldLongitude(system.centralMeridian + radToDeg(Math.atan2(Math.sinh(eta), Math.cos(xi))));
  return areBounded(latitude, longitude) ? [latitude, longitude] : null;
}

/** The tangent of the latitude whose conformal latitude has the given tangent, by Newton's method. */
function geodeticTangent(e: number, conformalTau: number): number | null {
  // The conformal latitude is close to the geodetic one, so it serves as the first guess.
  let tau = conformalTau;
  for (let i = 0; i < MAX_STEPS; i++) {
    const secant = Math.sqrt(1 + tau * tau);
    const sigma = Math.sinh(e * Math.atanh((e * tau) / secant));
    // The conformal tangent that the present guess leads to; its distance from the wanted one
    // drives the step.
    const reached = tau * Math.sqrt(1 + sigma * sigma) - sigma * secant;
    const slope = ((1 - e * e) * secant) / (1 + (1 - e * e) * tau * tau);
    const step = (conformalTau - reached) / (Math.sqrt(1 + reached * reached) * slope);
    // Stops an infinite or undefined step from spoiling tau, and the caller passes the null on.
    if (!Number.isFinite(step)) return null;
    tau += step;
    if (Math.abs(step) < 1e-14) break;
  }
  return tau;
}
