import { keptSetting } from "@app/model/keptSetting";
import {
  COUNT_AREA_UNITS,
  COUNT_LENGTH_UNITS,
  type CountAreaUnit,
  type CountLengthUnit,
} from "@quorvel/annotations/model/data-records/countStyle";
import { isPlainObject } from "@quorvel/core/plainObject";

/** The units that count markers stand for a length or an area in, as the user last chose them. */
export interface CountUnits {
  readonly lengthUnit?: CountLengthUnit;
  readonly areaUnit?: CountAreaUnit;
}

const kept = keptSetting("quorvel-markup.countUnits", readUnits);

export const readCountUnits = kept.get;

export function saveCountUnits(changed: CountUnits): void {
  kept.set({ ...kept.get(), ...changed });
}

function readUnits(stored: unknown): CountUnits {
  if (!isPlainObject(stored)) return {};
  const lengthUnit = COUNT_LENGTH_UNITS.find((unit) => unit === stored.lengthUnit);
  const areaUnit = COUNT_AREA_UNITS.find((unit) => unit === stored.areaUnit);
  return { ...(lengthUnit && { lengthUnit }), ...(areaUnit && { areaUnit }) };
}
