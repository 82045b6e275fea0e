import { MEASURING_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { MarkupData } from "@quorvel/annotations/model/markupRecord";
import { convertLength, type LengthUnit, metresPerUnit } from "@quorvel/measure/units/units";

/** A measured length becomes a volume by a width and a depth: a wall, a slab edge, a trench. */

const cubicMetresPerUnit = {
  "cu m": 1,
  "cu ft": metresPerUnit.ft ** 3,
  "cu yd": metresPerUnit.yd ** 3,
} as const;

export type VolumeUnit = keyof typeof cubicMetresPerUnit;

/** In the unit of the length that it belongs to. */
export interface Thickness {
  readonly unit: "m" | "ft";
  readonly width?: number;
  readonly depth?: number;
  readonly volume?: number;
  /** Left out for cubic metres beside "m" and cubic feet beside "ft": see `volumeUnitOf`. */
  readonly volumeUnit?: VolumeUnit;
}

/** Of a width or a depth. */
export const MAX_THICKNESS = 100_000;

export function cubicUnit(lengthUnit: string): string {
  return `cu ${lengthUnit}`;
}

/** A markup's width and depth in metres; null for one that is missing or out of bounds. */
export function widthAndDepthOf({ data }: { readonly data: MarkupData }): {
  readonly width: number | null;
  readonly depth: number | null;
} {
  return { width: readThickness(data[MEASURING_KEYS.width]), depth: readThickness(data[MEASURING_KEYS.depth]) };
}

function readThickness(value: unknown): number | null {
  return typeof value === "number" && value > 0 && value <= MAX_THICKNESS ? value : null;
}

/** A typed width or depth as markups store it. */
export function toMetres(value: number | null, isImperial: boolean): number | null {
  if (value === null) return null;
  const metres = isImperial ? value * metresPerUnit.ft : value;
  return metres > 0 && Number.isFinite(metres) ? metres : null;
}

/** Null for a length without width and depth; both of them make a volume. */
export function volumeDetail(
  length: number,
  unit: Thickness["unit"],
  widthMetres: number | null,
  depthMetres: number | null,
  wantedUnit?: VolumeUnit | null,
): Thickness | null {
  if (widthMetres === null && depthMetres === null) return null;
  const width = widthMetres === null ? null : widthMetres / metresPerUnit[unit];
  const depth = depthMetres === null ? null : depthMetres / metresPerUnit[unit];
  const sides = { unit, ...(width !== null && { width }), ...(depth !== null && { depth }) };
  const volume = length * (width ?? 0) * (depth ?? 0);
  if (!(volume > 0 && Number.isFinite(volume))) return sides;
  const ownUnit = volumeUnitOf({ unit });
  if (!wantedUnit || wantedUnit === ownUnit) return { ...sides, volume };
  return { ...sides, volume: convertVolume(volume, ownUnit, wantedUnit), volumeUnit: wantedUnit };
}

/** As `volumeDetail`, for a length in any unit. */
export function volumeFromMeasure(
  value: number,
  valueUnit: LengthUnit,
  widthMetres: number | null,
  depthMetres: number | null,
  isImperial: boolean,
  wantedUnit?: VolumeUnit | null,
): Thickness | null {
  const unit = isImperial ? "ft" : "m";
  return volumeDetail(convertLength(value, valueUnit, unit), unit, widthMetres, depthMetres, wantedUnit);
}

/** The unit of a thickness record's volume. */
export function volumeUnitOf({ unit, volumeUnit }: Pick<Thickness, "unit" | "volumeUnit">): VolumeUnit {
  return volumeUnit ?? (unit === "ft" ? "cu ft" : "cu m");
}

export function convertVolume(value: number, from: VolumeUnit, to: VolumeUnit): number {
  if (from === to) return value;
  // Through cubic metres, 27 cubic feet would miss the cubic yard by a rounding error.
  if (from === "cu yd" && to === "cu ft") return value * 27;
  if (from === "cu ft" && to === "cu yd") return value / 27;
  return (value * cubicMetresPerUnit[from]) / cubicMetresPerUnit[to];
}

/** The volume unit that goes with label units. */
export function volumeUnitFor(labelUnits: string, isImperial: boolean): VolumeUnit {
  switch (labelUnits) {
    case "yd":
      return "cu yd";
    case "ft":
    case "in":
    case "imperial":
    case "mi":
      return "cu ft";
    case "metric":
    case "mm":
    case "cm":
    case "km":
      return "cu m";
    default:
      return isImperial ? "cu ft" : "cu m";
  }
}
