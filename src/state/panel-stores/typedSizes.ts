import { parseWidthOrDepth, riseList, SIZE_PLACES } from "@app/model/measuring/quantity-units/typedNumbers";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { metresPerUnit } from "@quorvel/measure/units/units";
import type { MeasureState } from "./measureStore";

export type SizeUnit = "ft" | "m";

/** The inputs of measuring tools that are typed in the unit of the sheet, with what they are: lengths (1) or areas (2). */
const DIMENSIONS = { depth: 1, height: 1, slopeRise: 1, lengthWidth: 1, lengthDepth: 1, rise: 1, openings: 2 } as const;

export type SizeInput = keyof typeof DIMENSIONS;
/** What was never typed has no unit: it is the same number on every sheet. */
export type TypedUnits = { readonly [input in SizeInput]?: SizeUnit };

/** A wall that is 10 ft high on one sheet is 3.048 m high on the next. */
export function sizeIn<Input extends SizeInput>(
  state: MeasureState,
  input: Input,
  unit: SizeUnit,
): MeasureState[Input] {
  const value: number | string = state[input];
  const typedIn = state.typedIn[input] ?? unit;
  if (typedIn === unit || value === "") return value as MeasureState[Input];
  const factor = (metresPerUnit[typedIn] / metresPerUnit[unit]) ** DIMENSIONS[input];
  const convert = (number: number) => roundTo(number * factor, SIZE_PLACES);
  const converted = typeof value === "string" ? numbersIn(value, input).map(convert).join(", ") : convert(value);
  return converted as MeasureState[Input];
}

function numbersIn(text: string, input: SizeInput): readonly number[] {
  if (input === "rise") return riseList(text) ?? [];
  const typed = parseWidthOrDepth(text);
  return [typed.ok ? (typed.value ?? 0) : Number(text)];
}

export function typedUnits(inputs: object, unit: SizeUnit): TypedUnits {
  return Object.fromEntries(Object.keys(inputs).flatMap((input) => (input in DIMENSIONS ? [[input, unit]] : [])));
}
