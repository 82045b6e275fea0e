import { clamp } from "@quorvel/core/geometry/numbers";
import { formatArea, formatNumber } from "@quorvel/measure/units/format";
import type { NumberStyle, Precision } from "@quorvel/measure/units/precision";
import type { LengthUnit } from "@quorvel/measure/units/units";
import type { TakeoffKind } from "../operations/takeoff";

const MAX_ANGLE_PLACES = 4;

export function cubicUnitLabel(unit: LengthUnit): string {
  return `cu ${unit === "ft-in" ? "ft" : unit}`;
}

/** A volume always shows its unit, also where lengths and areas are told to leave theirs out. */
export function volumeLabel(value: number, unit: LengthUnit, precision?: Precision, style?: NumberStyle): string {
  const number = formatArea(value, unit, precision, { ...style, unitPosition: "none" });
  const unitText = cubicUnitLabel(unit);
  return style?.unitPosition === "prefix" ? `${unitText} ${number}` : `${number} ${unitText}`;
}

function anglePlaces(precision?: Precision): number {
  return precision?.display === "decimal" ? clamp(precision.places, 0, MAX_ANGLE_PLACES) : 1;
}

export function angleLabel(degrees: number, precision?: Precision, style?: NumberStyle): string {
  return `${formatNumber(degrees, anglePlaces(precision), { decimalSymbol: style?.decimalSymbol })}°`;
}

/** What stands before the length of a radius or a diameter. */
export function lengthPrefix(kind: TakeoffKind | null): string {
  if (kind === "radius") return "R ";
  return kind === "diameter" ? "Ø " : "";
}
