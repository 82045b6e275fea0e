import type { LatLon } from "./coordinateSystem";

/** A measured shift between OSGB36 and WGS 84, finer than the Helmert parameters. Null where it has no data. */
export interface ShiftGrid {
  forward(latitude: number, longitude: number): LatLon | null;
  inverse(latitude: number, longitude: number): LatLon | null;
}

let installed: ShiftGrid | null = null;

export function installShiftGrid(grid: ShiftGrid | null): void {
  installed = grid;
}

export function installedShiftGrid(): ShiftGrid | null {
  return installed;
}
