import { unitInText } from "@app/commands/measuring/typedLengths";
import { positiveNumber } from "@app/model/measuring/quantity-units/typedNumbers";
import { customScale, type DrawingScale, imperialScalePresets } from "@quorvel/measure/scales/drawingScale";
import { type DrawingUnit, parseLengthText } from "@quorvel/measure/scales/lengthText";
import { plainFractions } from "@quorvel/measure/units/fractionGlyphs";
import { isImperialUnit, metresPerUnit } from "@quorvel/measure/units/units";

/** One of the two lengths of a scale, as it is being typed. */
export interface ScaleSideText {
  readonly text: string;
  readonly unit: DrawingUnit;
  /** The unit for a text that names none: "2'" is in feet only until it is "2'500". */
  readonly bareUnit: DrawingUnit;
}

export function sideIn(bareUnit: DrawingUnit, text: string): ScaleSideText {
  return { text, unit: unitInText(text) ?? bareUnit, bareUnit };
}

/** Eastern keyboards write wider colons. */
const WHOLE_SCALE = /^(.*\S)\s*([:：∶=])\s*(.*)$/;
/** Some people's 50.000 is fifty, that of others fifty thousand. */
const MAYBE_THOUSANDS = /^\s*[1-9]\d{0,2}\.\d{3}\s*$/;
/** One fiftieth of a millimetre is nobody's length: "1/50" is a scale, written with another sign. */
const BARE_FRACTION = /^\s*\d+\s*\/\s*\d+\s*$/;

/** A scale that is typed in one go, "1:50" or `1/4" = 1'`, as its two lengths; null for a single length. */
export function splitTypedScale(text: string, former: DrawingUnit): [sheet: ScaleSideText, real: ScaleSideText] | null {
  const [, before, sign, after] = WHOLE_SCALE.exec(text) ?? [];
  if (before === undefined || sign === undefined || after === undefined) return null;
  const sheetUnit = unitInText(before) ?? "mm";
  // An inch on the sheet is so many feet: `1/4" = 1`. A ratio is one of equal units.
  const equalsUnit = sheetUnit === "in" ? "ft" : former;
  return [sideIn(sheetUnit, before), sideIn(sign === "=" ? equalsUnit : sheetUnit, after)];
}

/** In its unit; null when it can't be read for certain. */
export function sideLength({ text, unit }: ScaleSideText): number | null {
  if (MAYBE_THOUSANDS.test(text) || (BARE_FRACTION.test(text) && !isImperialUnit(unit))) return null;
  const plain = positiveNumber(text);
  if (plain !== null) return plain;
  const metres = parseLengthText(text, unit);
  return metres === null ? null : Number((metres / metresPerUnit[unit]).toPrecision(12));
}

/** Nobody draws a millimetre as a part of an inch: `1/4"` is the half of a scale that stands on the sheet. */
export function isHalfScale(sheet: ScaleSideText, real: ScaleSideText): boolean {
  return !isImperialUnit(sheet.unit) && real.unit === "in" && plainFractions(real.text).includes("/");
}

/** The scale of two lengths, under the name that it has in the list of scales. */
export function typedScale(sheet: ScaleSideText, real: ScaleSideText): DrawingScale | null {
  const [sheetLength, realLength] = [sideLength(sheet), sideLength(real)];
  if (!sheetLength || !realLength || isHalfScale(sheet, real)) return null;
  const isSame = (preset: DrawingScale) =>
    preset.pageUnit === sheet.unit &&
    preset.worldUnit === real.unit &&
    preset.pageValue * realLength === preset.worldValue * sheetLength;
  return imperialScalePresets.find(isSame) ?? customScale(sheetLength, sheet.unit, realLength, real.unit);
}
