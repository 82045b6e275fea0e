/*
 * Reads a system's ellipsoid and the shift from its datum to WGS 84. The shift may stand in a
 * TOWGS84 list inside the system or in a BOUNDCRS around it; both ways end in shiftOf, which
 * checks the numbers and builds the result. The ellipsoid has to be read first, since the shift
 * records it as the side it starts from.
 */
import { WGS_84 } from "./constants";
import type { Ellipsoid, HelmertShift } from "./coordinateSystem";
import { areFinite } from "./numberChecks";
import { childNodes, firstBelow, nodesBelow, type WktNode, wktName, wktNumber } from "./wktParser";

const MAX_TRANSLATION = 1e4;
const MAX_ROTATION = 100;
/**
 * In parts per million, the same limit as the 0.001 that boundShift allows.
 */
const MAX_SCALE = 1e3;

/** A system's ellipsoid; none when its figures are not those of the earth in metres. */
export function ellipsoidOf(system: WktNode): Ellipsoid | undefined {
  const [name, a, inverseFlattening] = (firstBelow(system, "SPHEROID") ?? firstBelow(system, "ELLIPSOID"))?.args ?? [];
  if (typeof a !== "number" || typeof inverseFlattening !== "number") return undefined;
  // WGS 84 has 6378137 and about 298.257. The lower bound also keeps a stated 0 out of the
  // division below.
  const isEarth = a > 6e6 && a < 7e6 && inverseFlattening > 250 && inverseFlattening < 350;
  return isEarth ? { name: typeof name === "string" ? name : "", a, f: 1 / inverseFlattening } : undefined;
}

/** The shift to WGS 84 that the older notation states beside the datum. */
export function towgs84Shift(system: WktNode, from: Ellipsoid): HelmertShift | undefined {
  for (const { args } of nodesBelow(system, "TOWGS84")) {
    const values = args.filter((value) => typeof value === "number");
    // A list of another length, or with something other than numbers in it, is passed over. The
    // first well-formed one decides, even when shiftOf then refuses it.
    if (values.length === args.length && (values.length === 3 || values.length === 7)) return shiftOf(values, from);
  }
  return undefined;
}

/** The shift to WGS 84 that a BOUNDCRS states around its source system. */
export function boundShift(bound: WktNode, from: Ellipsoid): HelmertShift | undefined {
  const [target] = childNodes(bound, "TARGETCRS");
  const [transformation] = childNodes(bound, "ABRIDGEDTRANSFORMATION");
  if (!target || !transformation || !isWgs84(ellipsoidOf(target))) return undefined;

  const value = (start: string) =>
    wktNumber(childNodes(transformation, "PARAMETER").find((node) => wktName(node).toLowerCase().startsWith(start)));
  const translations = ["x", "y", "z"].map((axis) => value(`${axis}-axis translation`));
  const method = wktName(childNodes(transformation, "METHOD")[0]).toLowerCase();
  if (method.startsWith("geocentric translations")) return shiftOf(translations, from);

  // The coordinate frame convention turns the axes, the position vector convention the position: opposite signs.
  const sign = method.startsWith("coordinate frame") ? -1 : 1;
  if (sign === 1 && !method.startsWith("position vector")) return undefined;
  const rotations = ["x", "y", "z"].map((axis) => sign * value(`${axis}-axis rotation`));
  // The text states a factor near one: 1.00002 becomes 0.00002, which is passed on as 20 parts per
  // million. A missing value is NaN and fails the comparison below.
  const scale = value("scale difference") - 1;
  return Math.abs(scale) <= 0.001 ? shiftOf([...translations, ...rotations, scale * 1e6], from) : undefined;
}

function isWgs84(ellipsoid: Ellipsoid | undefined): boolean {
  if (!ellipsoid) return false;
  // Tight enough to tell GRS 1980 apart, whose flattening differs by about 1.6e-11.
  return Math.abs(ellipsoid.a - WGS_84.a) <= 1e-6 && Math.abs(ellipsoid.f - WGS_84.f) <= 1e-12;
}

function shiftOf(values: readonly number[], from: Ellipsoid): HelmertShift | undefined {
  // Three values are a plain translation, so the rotations and the scale default to zero.
  const [tx, ty, tz, rx = 0, ry = 0, rz = 0, sppm = 0] = values;
  const within = (limit: number, ...parts: number[]) => parts.every((part) => Math.abs(part) <= limit);
  // A shift of nothing but zeros counts as no shift at all.
  const isSound =
    areFinite(...values) &&
    within(MAX_TRANSLATION, tx, ty, tz) &&
    within(MAX_ROTATION, rx, ry, rz) &&
    within(MAX_SCALE, sppm) &&
    values.some((value) => value !== 0);
  return isSound ? { tx, ty, tz, rx, ry, rz, sppm, from, to: WGS_84 } : undefined;
}
