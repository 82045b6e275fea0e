import { readStoredJson, storeJson } from "@app/model/storedJson";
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

const STORAGE_KEY = "quorvel-markup.countUnits";

export function readCountUnits(storage: Pick<Storage, "getItem"> | null): CountUnits {
  const stored = readStoredJson(storage, STORAGE_KEY);
  if (!isPlainObject(stored)) return {};
  const lengthUnit = COUNT_LENGTH_UNITS.find((unit) => unit === stored.lengthUnit);
  const areaUnit = COUNT_AREA_UNITS.find((unit) => unit === stored.areaUnit);
  return { ...(lengthUnit && { lengthUnit }), ...(areaUnit && { areaUnit }) };
}

export function saveCountUnits(storage: Pick<Storage, "getItem" | "setItem"> | null, patch: CountUnits): void {
  storeJson(storage, STORAGE_KEY, { ...readCountUnits(storage), ...patch });
}
