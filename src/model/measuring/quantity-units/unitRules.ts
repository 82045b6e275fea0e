import { isLandAreaUnit, landAreaSquareMetres, metresPerUnit } from "@quorvel/measure/units/units";

/** Which quantities may be added up: names and units come as texts, also from files. */

export interface UnitDimension {
  readonly dimension: "Length" | "Area" | "Volume";
  /** In metres, to the power of the dimension. */
  readonly size: number;
}

const UNIT = /^(?:(sq|square|cu|cubic)\.?\s?)?(mm|cm|m|km|in|ft|yd|mi)$/;

/** Null for a unit that converts into no other. */
export function unitDimension(unit: string): UnitDimension | null {
  const name = unit.trim().toLowerCase();
  if (isLandAreaUnit(name)) return { dimension: "Area", size: landAreaSquareMetres[name] };
  const [, power, length] = UNIT.exec(name) ?? [];
  if (!length) return null;
  const metres = metresPerUnit[length as keyof typeof metresPerUnit];
  if (!power) return { dimension: "Length", size: metres };
  return power.startsWith("s") ? { dimension: "Area", size: metres ** 2 } : { dimension: "Volume", size: metres ** 3 };
}

/** What a value is multiplied by to change its unit; null where it can't. */
export function unitRatio(from: string, to: string): number | null {
  if (from === to) return 1;
  const [source, target] = [unitDimension(from), unitDimension(to)];
  return source && source.dimension === target?.dimension ? source.size / target.size : null;
}

/** Quantities whose units have equal keys can be added up. */
export function unitGroupKey(unit: string): string {
  const known = unitDimension(unit);
  return known ? `~${known.dimension}` : `=${unit.trim().toLowerCase()}`;
}

/** Names with equal keys are the same to a reader. */
export function groupKey(name: string): string {
  return shownUnitName(name).toLocaleLowerCase("en");
}

export function shownUnitName(name: string): string {
  return name.normalize("NFC").replace(/\s+/g, " ").trim();
}
