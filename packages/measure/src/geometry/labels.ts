import type { ArcLabels } from "../scales/scale";
import { formatArea, formatLength, formatNumber } from "../units/format";
import type { NumberStyle, Precision } from "../units/precision";
import {
  type AreaUnit,
  convertArea,
  convertLength,
  type Dimension,
  isLandAreaUnit,
  type LengthUnit,
} from "../units/units";
import type { Quantity } from "./quantity";

/** The units of a label; `also` follows in brackets. */
export interface LabelUnits {
  readonly unit: LengthUnit;
  /** Defaults to `unit`. */
  readonly areaUnit?: AreaUnit;
  readonly precision?: Precision;
  readonly areaPrecision?: Precision;
  readonly style?: NumberStyle;
  readonly also?: LabelUnits;
}

/** What holds where the label units say nothing; measure settings will do. */
export interface LabelDefaults {
  readonly precision?: Precision;
  readonly style?: NumberStyle;
  readonly arcLabels?: ArcLabels;
}

const defaultArcLabels: ArcLabels = Object.freeze({ length: "Length", radius: "Radius", angle: "Angle" });

/** What a person can choose for labels: "metric" and "imperial" are shown in metres, and in feet and inches. */
export const labelUnitChoices = [
  { value: "both", label: "Both" },
  { value: "mm", label: "mm" },
  { value: "cm", label: "cm" },
  { value: "metric", label: "m" },
  { value: "km", label: "km" },
  { value: "in", label: "in" },
  { value: "ft", label: "ft" },
  { value: "imperial", label: "ft-in" },
  { value: "yd", label: "yd" },
  { value: "mi", label: "mi" },
  { value: "acre", label: "acre" },
  { value: "ha", label: "hectare" },
  { value: "tsubo", label: "tsubo" },
] as const;

export type LabelUnitChoice = (typeof labelUnitChoices)[number]["value"];

export function isLabelUnitChoice(value: unknown): value is LabelUnitChoice {
  return labelUnitChoices.some((choice) => choice.value === value);
}

/** Null where the choice belongs to no single system. */
export function labelUnitSystem(choice: LabelUnitChoice): "imperial" | "metric" | null {
  if (choice === "both" || isLandAreaUnit(choice)) return null;
  return ["imperial", "ft", "in", "yd", "mi"].includes(choice) ? "imperial" : "metric";
}

export function formatQuantity(
  value: number,
  dimension: Dimension,
  fromUnit: LengthUnit,
  units: LabelUnits,
  defaults: LabelDefaults = {},
): string {
  const text = textInUnits(value, dimension, fromUnit, units, defaults);
  return units.also ? `${text} (${textInUnits(value, dimension, fromUnit, units.also, defaults)})` : text;
}

function textInUnits(
  value: number,
  dimension: Dimension,
  fromUnit: LengthUnit,
  units: LabelUnits,
  defaults: LabelDefaults,
): string {
  const precision = units.precision ?? defaults.precision;
  const style = units.style ?? defaults.style;
  if (dimension === "length") {
    return formatLength(convertLength(value, fromUnit, units.unit), units.unit, precision, style);
  }
  const areaUnit = units.areaUnit ?? units.unit;
  return formatArea(convertArea(value, fromUnit, areaUnit), areaUnit, units.areaPrecision ?? precision, style);
}

/** The label of a measured quantity in other units than those of its scale. */
export function quantityLabel(quantity: Quantity, units: LabelUnits, defaults: LabelDefaults = {}): string {
  const { value, unit, arc } = quantity;
  if (quantity.kind !== "arc" || !arc) return formatQuantity(value, quantity.quantity, unit, units, defaults);
  const format = (length: number) => formatQuantity(length, "length", unit, units, defaults);
  return arcLabel(format(value), format(arc.radius), arc.sweepDegrees, defaults);
}

export function arcLabel(length: string, radius: string, sweepDegrees: number, defaults: LabelDefaults): string {
  const words = defaults.arcLabels ?? defaultArcLabels;
  const degrees = formatNumber(sweepDegrees, 2, { decimalSymbol: defaults.style?.decimalSymbol });
  return `${words.length}: ${length}\n${words.radius}: ${radius}\n${words.angle}: ${degrees}°`;
}

/** Options may be given as a function of their context, such as the world unit of a scale. */
export function valueOrCall<Value extends object | string | number | boolean, Context>(
  option: Value | ((context: Context) => Value | null) | null | undefined,
  context: Context,
): Value | null {
  return (typeof option === "function" ? option(context) : option) ?? null;
}
