/** "ft-in" is a way to show feet; as a quantity it is the foot. */
export type LengthUnit = "pt" | "in" | "ft" | "ft-in" | "yd" | "mi" | "mm" | "cm" | "m" | "km";

/** Units that measure land and have no length behind them. */
export type LandUnit = "acre" | "ha" | "tsubo";

/** A length unit stands for its square. */
export type AreaUnit = LengthUnit | LandUnit;

export type Dimension = "length" | "area";

/** English Metric Units per unit: whole numbers, so that conversions between inches and millimetres stay exact. */
const EMU_PER_UNIT: Readonly<Record<LengthUnit, number>> = Object.freeze({
  pt: 12700,
  in: 914400,
  ft: 10972800,
  "ft-in": 10972800,
  yd: 32918400,
  mi: 57936384000,
  mm: 36000,
  cm: 360000,
  m: 36000000,
  km: 36000000000,
});

export const landAreaSquareMetres: Readonly<Record<LandUnit, number>> = Object.freeze({
  acre: 43560 * 0.3048 * 0.3048,
  ha: 10000,
  tsubo: 400 / 121,
});

export const metresPerUnit: Readonly<Record<Exclude<LengthUnit, "ft-in">, number>> = Object.freeze({
  pt: 0.0254 / 72,
  mm: 0.001,
  cm: 0.01,
  m: 1,
  km: 1000,
  in: 0.0254,
  ft: 0.3048,
  yd: 0.9144,
  mi: 1609.344,
});

export function isLengthUnit(value: unknown): value is LengthUnit {
  return typeof value === "string" && Object.hasOwn(EMU_PER_UNIT, value);
}

export function isLandAreaUnit(value: unknown): value is LandUnit {
  return typeof value === "string" && Object.hasOwn(landAreaSquareMetres, value);
}

export function isImperialUnit(unit: unknown): boolean {
  return unit === "ft-in" || unitSystem(unit) === "imperial";
}

/** "ft-in" counts as metric here: only units that a drawing scale can have are told apart. */
export function unitSystem(unit: unknown): "imperial" | "metric" {
  return unit === "in" || unit === "ft" || unit === "yd" || unit === "mi" ? "imperial" : "metric";
}

export function convertLength(value: number, from: LengthUnit, to: LengthUnit): number {
  return from === to ? value : (value * emuPer(from)) / emuPer(to);
}

export function convertArea(value: number, from: AreaUnit, to: AreaUnit): number {
  if (from === to) return value;
  if (isLandAreaUnit(from) || isLandAreaUnit(to)) return (value * squareMetresPer(from)) / squareMetresPer(to);
  return value * lengthRatio(from, to) ** 2;
}

/** The text written behind a number: "m", "ft-in", "sq ft", "acre". */
export function unitLabel(unit: AreaUnit, dimension: Dimension): string {
  if (dimension === "area" && isLandAreaUnit(unit)) return unit;
  if (!isLengthUnit(unit)) throw unknownUnit(unit);
  if (dimension === "length") return unit;
  return `sq ${unit === "ft-in" ? "ft" : unit}`;
}

function squareMetresPer(unit: AreaUnit): number {
  return isLandAreaUnit(unit) ? landAreaSquareMetres[unit] : lengthRatio(unit, "m") ** 2;
}

function lengthRatio(from: LengthUnit, to: LengthUnit): number {
  return from === to ? 1 : emuPer(from) / emuPer(to);
}

function emuPer(unit: LengthUnit): number {
  if (!isLengthUnit(unit)) throw unknownUnit(unit);
  return EMU_PER_UNIT[unit];
}

function unknownUnit(unit: unknown): RangeError {
  return new RangeError(`unknown length unit: ${String(unit)}`);
}
