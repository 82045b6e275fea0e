import { type DrawingScale, isValidDrawingScale } from "@quorvel/measure/scales/drawingScale";
import type { DrawingUnit } from "@quorvel/measure/scales/lengthText";
import { metresPerUnit, unitSystem } from "@quorvel/measure/units/units";
import type { ImportedDimension } from "./importedQuantities";

export interface TakeoffUnit {
  readonly dimension: ImportedDimension;
  /** In metres, to the power of the dimension; 1 for counts. */
  readonly size: number;
}

const POWERS = { length: 1, area: 2, volume: 3 } as const;

function named(dimension: keyof typeof POWERS, unit: DrawingUnit, names: string) {
  const size = metresPerUnit[unit] ** POWERS[dimension];
  return names.split(", ").map((name): [string, TakeoffUnit] => [name, { dimension, size }]);
}

/** As take-off programs and people write them, in lower case and without points. */
const TAKEOFF_UNITS: ReadonlyMap<string, TakeoffUnit> = new Map([
  ...named("length", "mm", "mm, millimetre, millimetres, millimeter, millimeters"),
  ...named("length", "cm", "cm, centimetre, centimetres, centimeter, centimeters"),
  ...named("length", "m", "m, mtr, metre, metres, meter, meters, lm"),
  ...named("length", "m", "linear metre, linear metres, linear meter, linear meters"),
  ...named("length", "km", "km"),
  ...named("length", "in", 'in, inch, inches, "'),
  ...named("length", "ft", "ft, foot, feet, lf, lft, linear foot, linear feet, '"),
  ...named("length", "yd", "yd, yard, yards, ly, linear yard, linear yards"),
  ...named("length", "mi", "mi, mile, miles"),
  ...named("area", "mm", "mm2, sq mm, sqmm, square millimetre, square millimetres"),
  ...named("area", "cm", "cm2, sq cm, sqcm, square centimetre, square centimetres"),
  ...named("area", "m", "m2, sqm, sq m, sq metre, sq metres, sq mtr"),
  ...named("area", "m", "square metre, square metres, square meter, square meters"),
  ...named("area", "in", "in2, sq in, sqin, square inch, square inches"),
  ...named("area", "ft", "ft2, sf, sqft, sq ft, sq foot, square foot, square feet, sq feet, sqf"),
  ...named("area", "yd", "yd2, sy, sqyd, sq yd, square yard, square yards, sq yard, sq yards"),
  ...named("volume", "cm", "cm3, cu cm, cucm, cubic centimetre, cubic centimetres"),
  ...named("volume", "m", "m3, cum, cu m, cu metre, cu metres"),
  ...named("volume", "m", "cubic metre, cubic metres, cubic meter, cubic meters"),
  ...named("volume", "ft", "ft3, cf, cuft, cu ft, cubic foot, cubic feet, cu feet"),
  ...named("volume", "yd", "yd3, cy, cuyd, cu yd, cubic yard, cubic yards, cu yard, cu yards"),
  ..."ea, each, no, nr, pc, pcs, piece, pieces, count, unit, units, item, items, qty, number"
    .split(", ")
    .map((name): [string, TakeoffUnit] => [name, { dimension: "count", size: 1 }]),
]);

export function takeoffUnit(text: string): TakeoffUnit | null {
  const plain = text.toLowerCase().replaceAll("²", "2").replaceAll("³", "3").replaceAll(".", "");
  const name = plain.replace(/\s+/g, " ").trim();
  return TAKEOFF_UNITS.get(name) ?? TAKEOFF_UNITS.get(name.replaceAll(" ", "")) ?? null;
}

/** The units that imported quantities are kept in. */
export type TakeoffTarget = {
  readonly [dimension in ImportedDimension]: { readonly unit: string; readonly size: number };
};

const METRIC: TakeoffTarget = {
  length: { unit: "m", size: 1 },
  area: { unit: "m2", size: 1 },
  volume: { unit: "m3", size: 1 },
  count: { unit: "each", size: 1 },
};
const IMPERIAL: TakeoffTarget = {
  length: { unit: "ft", size: metresPerUnit.ft },
  area: { unit: "sq ft", size: metresPerUnit.ft ** 2 },
  volume: { unit: "cu yd", size: metresPerUnit.yd ** 3 },
  count: { unit: "each", size: 1 },
};

/** As the first page with a scale is drawn. */
export function takeoffTargetUnits(scales: { readonly [page: number]: DrawingScale }): TakeoffTarget {
  const scale = Object.values(scales).find(isValidDrawingScale);
  return scale && unitSystem(scale.worldUnit) === "imperial" ? IMPERIAL : METRIC;
}
