/*
 * Turns well-known text into a coordinate system, and answers with the unsupported kind when the
 * text is malformed or describes something it cannot serve. A BOUNDCRS is unwrapped first, its
 * source is read like any other system, and its shift is added afterwards. For a projected system
 * a known EPSG code wins over the written figures; without one, the method, ellipsoid, unit and
 * parameters are read and then checked. False eastings and northings leave here in metres,
 * whatever unit the text uses.
 */
import { METRE } from "./constants";
import type { CoordinateSystem, LambertConicSystem } from "./coordinateSystem";
import { crsFromEpsg } from "./epsg";
import { areBounded } from "./numberChecks";
import { projectLatLon } from "./projection";
import { linearUnit, projectionParameters } from "./wktParameters";
import { childNodes, firstBelow, isWktNode, parseWkt, type WktNode, wktName, wktNumber } from "./wktParser";
import { boundShift, ellipsoidOf, towgs84Shift } from "./wktShift";

const MAX_NAME = 120;
const DIRECTIONS = ["EAST", "WEST", "NORTH", "SOUTH"];

export function crsFromWkt(text: string): CoordinateSystem {
  const root = parseWkt(text);
  if (!root) return unsupported("unreadable WKT");
  return root.key === "BOUNDCRS" ? readBoundSystem(root) : readSystem(root);
}

function unsupported(name: string): CoordinateSystem {
  return { kind: "unsupported", name };
}

function readBoundSystem(bound: WktNode): CoordinateSystem {
  const source = childNodes(bound, "SOURCECRS")[0]?.args.find(isWktNode);
  if (!source) return unsupported("BOUNDCRS without a source");
  const system = readSystem(source);
  // A shift that the source already has wins over the one stated around it. Kinds other than these
  // two are returned as they are.
  if ((system.kind !== "tm" && system.kind !== "lcc") || system.toWgs84) return system;
  const toWgs84 = boundShift(bound, system.ellipsoid);
  return toWgs84 ? { ...system, toWgs84 } : system;
}

function readSystem(node: WktNode): CoordinateSystem {
  // A system without a name goes by its keyword, so an unsupported one can still be told apart.
  const name = (wktName(node) || node.key).slice(0, MAX_NAME);
  if (node.key === "GEOGCS" || node.key === "GEOGCRS") {
    const ellipsoid = ellipsoidOf(node);
    return ellipsoid ? { kind: "geographic", name, ellipsoid } : unsupported(name);
  }
  if (node.key !== "PROJCS" && node.key !== "PROJCRS") return unsupported(name);
  return registeredSystem(node) ?? readProjectedSystem(node, name) ?? unsupported(name);
}

/** The system that the node's own EPSG code names, when it is one of ours. */
function registeredSystem(node: WktNode): CoordinateSystem | null {
  // Looks at direct children alone, because the base system, the datum and the ellipsoid may carry
  // codes of their own that name something else.
  for (const { args } of childNodes(node, "AUTHORITY", "ID")) {
    if (args[0] !== "EPSG" || isWktNode(args[1])) continue;
    // Number accepts both the older quoted code, as in "27700", and the newer plain one.
    const system = crsFromEpsg(Number(args[1]));
    if (system.kind !== "unsupported") return system;
  }
  return null;
}

function readProjectedSystem(node: WktNode, name: string): CoordinateSystem | null {
  // The newer notation puts the method inside CONVERSION, hence the deeper search. "Lambert Conic
  // Conformal (2SP)" becomes "lambert_conic_conformal_(2sp)", so one set of patterns serves both
  // notations.
  const method = wktName(childNodes(node, "PROJECTION")[0] ?? firstBelow(node, "METHOD"))
    .toLowerCase()
    .replaceAll(" ", "_");
  // Returned before the ellipsoid and the parameters are read, so nothing but the name is taken
  // from the text.
  if (/mercator_auxiliary_sphere|popular_visualisation/.test(method)) return { kind: "webmerc", name };
  const isConic = /^lambert_(conformal_conic|conic_conformal)/.test(method);
  if (!isConic && method !== "transverse_mercator") return null;

  const ellipsoid = ellipsoidOf(node);
  const unit = linearUnit(node);
  const parameters = unit && projectionParameters(node, unit);
  if (!ellipsoid || !parameters || !hasUsualAxes(node) || !hasUsualAngles(node)) return null;

  /** The first of the names that the text gives a value for. */
  const read = (names: string[], otherwise: number) =>
    names.map((key) => parameters.get(key)).find((value) => value !== undefined) ?? otherwise;
  const toWgs84 = towgs84Shift(node, ellipsoid);
  // Parameters arrive in the grid's unit: 1640419.95 feet times 0.3048 gives 500000 metres. The
  // unit and the shift become properties only when there is something to state.
  const shared = {
    name,
    ellipsoid,
    falseEasting: read(["false_easting"], 0) * unit.toMetre,
    falseNorthing: read(["false_northing"], 0) * unit.toMetre,
    ...(unit !== METRE && { unit }),
    ...(toWgs84 && { toWgs84 }),
  };
  const scale = read(["scale_factor"], 1);
  if (!isConic) {
    const centralMeridian = read(["central_meridian", "longitude_of_origin"], 0);
    const latitudeOfOrigin = read(["latitude_of_origin"], 0);
    const system = { kind: "tm", ...shared, centralMeridian, latitudeOfOrigin, scale } as const;
    return hasSoundNumbers(system) ? system : null;
  }
  const latitudeOfOrigin = read(["latitude_of_origin", "latitude_of_false_origin"], 0);
  const firstParallel = parameters.get("standard_parallel_1");
  // With one parallel the cone touches at the latitude of origin, so 46.5 gives [46.5]. Otherwise
  // standard parallels 49 and 44 give [49, 44], and a missing second one repeats the first.
  const oneParallel = method.includes("1sp") || firstParallel === undefined;
  const system: LambertConicSystem = {
    kind: "lcc",
    ...shared,
    centralMeridian: read(["central_meridian", "longitude_of_origin", "longitude_of_false_origin"], 0),
    latitudeOfOrigin,
    parallels: oneParallel ? [latitudeOfOrigin] : [firstParallel, read(["standard_parallel_2"], firstParallel)],
    // Some programs state the one parallel of a scaled cone as a standard parallel.
    scale,
  };
  return isSoundConic(system) ? system : null;
}

/** Grid values are read as east, then north; a text that orders its axes otherwise cannot be served. */
function hasUsualAxes(node: WktNode): boolean {
  if (node.key !== "PROJCRS") return true;
  // Directions are bare keywords and therefore child nodes with upper-case keys. A text that
  // states none passes the check below.
  const directions = childNodes(node, "AXIS").flatMap((axis) => childNodes(axis, ...DIRECTIONS).map(({ key }) => key));
  return directions.length === 0 || directions.join() === "EAST,NORTH";
}

/** Angles are read as degrees from Greenwich; the older notation states others once, for the whole system. */
function hasUsualAngles(node: WktNode): boolean {
  const [unit] = childNodes(node, "GEOGCS").flatMap((base) => childNodes(base, "UNIT"));
  const meridian = firstBelow(node, "PRIMEM");
  // Comparisons with NaN are false, so a text that states no unit or no prime meridian counts as
  // usual. Testing for the usual values instead would refuse such texts. A meridian at 2.337229 is
  // refused.
  const countsOtherwise = Math.abs(wktNumber(unit) - Math.PI / 180) > 1e-6 || Math.abs(wktNumber(meridian)) > 0;
  return !countsOtherwise;
}

function hasSoundNumbers(system: Extract<CoordinateSystem, { kind: "tm" | "lcc" }>): boolean {
  const { centralMeridian, latitudeOfOrigin, scale, falseEasting, falseNorthing } = system;
  if (!areBounded(centralMeridian, latitudeOfOrigin, scale, falseEasting, falseNorthing)) return false;
  // Leaves ample room around real factors such as the 0.9996 of UTM.
  return scale > 0.5 && scale < 1.5;
}

function isSoundConic(system: LambertConicSystem): boolean {
  const { parallels, latitudeOfOrigin, centralMeridian } = system;
  // An origin at the pole needs two parallels of its own, since a single parallel is the origin
  // itself and must stay below 90.
  const originAtPole = Math.abs(latitudeOfOrigin) === 90 && parallels.length === 2;
  // The trial projection comes last, after the ranges are known to hold. It takes a point on the
  // cone itself, the first parallel at the central meridian, and a null result rejects the system.
  return (
    hasSoundNumbers(system) &&
    (originAtPole || Math.abs(latitudeOfOrigin) < 90) &&
    parallels.every((parallel) => Math.abs(parallel) < 90) &&
    projectLatLon(system, parallels[0], centralMeridian) !== null
  );
}
