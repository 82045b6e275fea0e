/*
 * Reads the grid unit and the projection parameters out of a parsed projected system. The unit has
 * to be read first, because projectionParameters needs it to convert a false easting or northing
 * that carries a length unit of its own. A missing unit falls back to metres and a missing
 * parameter is left out of the map, so the caller chooses its default.
 */
import { FOOT, METRE, US_SURVEY_FOOT } from "./constants";
import type { MapLengthUnit } from "./coordinateSystem";
import { childNodes, type WktNode, wktName, wktNumber } from "./wktParser";

const MAX_UNIT_NAME = 16;

/** The newer notation's names, and what the older one calls the same parameter. */
const OLDER_NAMES: ReadonlyMap<string, string> = new Map([
  ["latitude of natural origin", "latitude_of_origin"],
  ["latitude of false origin", "latitude_of_origin"],
  ["longitude of natural origin", "central_meridian"],
  ["longitude of false origin", "central_meridian"],
  ["scale factor at natural origin", "scale_factor"],
  ["false easting", "false_easting"],
  ["easting at false origin", "false_easting"],
  ["false northing", "false_northing"],
  ["northing at false origin", "false_northing"],
  ["latitude of 1st standard parallel", "standard_parallel_1"],
  ["latitude of 2nd standard parallel", "standard_parallel_2"],
]);

/** The unit of a projected system's grid; null when its factor makes no sense. */
export function linearUnit(system: WktNode): MapLengthUnit | null {
  const [axis] = childNodes(system, "AXIS");
  const node = childNodes(system, "UNIT", "LENGTHUNIT")[0] ?? (axis && childNodes(axis, "LENGTHUNIT")[0]);
  if (!node) return METRE;
  const toMetre = wktNumber(node);
  // Written as a negated range so that NaN, from a unit without a number, fails too.
  if (!(toMetre > 0.01 && toMetre < 10)) return null;
  // Returns the shared constant on a match, so callers can compare with METRE by identity. The two
  // feet differ by about 6e-7, far more than the tolerance.
  const known = [METRE, FOOT, US_SURVEY_FOOT].find((unit) => Math.abs(unit.toMetre - toMetre) <= 1e-9);
  return known ?? { name: wktName(node).slice(0, MAX_UNIT_NAME), toMetre };
}

/** Projection parameters under their older names, lengths in the system's unit; null when angles are not in degrees. */
export function projectionParameters(system: WktNode, unit: MapLengthUnit): ReadonlyMap<string, number> | null {
  const holders = [system, ...childNodes(system, "CONVERSION")];
  const parameters = new Map<string, number>();
  for (const node of holders.flatMap((holder) => childNodes(holder, "PARAMETER"))) {
    const value = wktNumber(node);
    if (wktName(node) === "" || Number.isNaN(value)) continue;
    const [angleUnit] = childNodes(node, "ANGLEUNIT");
    if (angleUnit && !(Math.abs(wktNumber(angleUnit) - Math.PI / 180) <= 1e-9)) return null;
    const written = wktName(node).toLowerCase();
    const name = OLDER_NAMES.get(written) ?? written;
    const [lengthUnit] = name.startsWith("false_") ? childNodes(node, "LENGTHUNIT") : [];
    // A false easting of 500000 with its own metre unit, in a grid of 0.3048 metre feet, is stored
    // as 1640419.95 feet.
    parameters.set(name, lengthUnit ? (value * wktNumber(lengthUnit)) / unit.toMetre : value);
  }
  return parameters;
}
