/*
 * Answers what a coordinate system offers by its kind, so that callers need not know which kinds
 * carry a unit or a datum shift.
 */
import { METRE } from "../coordinate-systems/constants";
import type { CoordinateSystem, HelmertShift, MapLengthUnit } from "../coordinate-systems/coordinateSystem";

export function isParametric(system: CoordinateSystem): system is Extract<CoordinateSystem, { kind: "tm" | "lcc" }> {
  return system.kind === "tm" || system.kind === "lcc";
}

export function hasGrid(system: CoordinateSystem): boolean {
  return isParametric(system) || system.kind === "webmerc";
}

export function shiftOf(system: CoordinateSystem): HelmertShift | undefined {
  return isParametric(system) ? system.toWgs84 : undefined;
}

/**
 * Web Mercator and systems without a grid get metres, as do parametric ones that name no unit.
 */
export function unitOf(system: CoordinateSystem): MapLengthUnit {
  return (isParametric(system) && system.unit) || METRE;
}
