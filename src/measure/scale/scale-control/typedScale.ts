import { unitInText } from "@app/commands/measuring";
import { positiveNumber } from "@app/model/measuring/quantity-units";
import {
  customScale,
  type DrawingScale,
  type DrawingUnit,
  imperialScalePresets,
  parseLengthText,
} from "@quorvel/measure/scales";
import { isImperialUnit, metresPerUnit } from "@quorvel/measure/units";

/** One of the two lengths of a scale, as it is being typed. */
export interface ScaleSideText {
  readonly text: string;
  readonly unit: DrawingUnit;
}

const WHOLE_SCALE = /^(.*\S)\s*([:=])\s*(.*)$/;
/** Some people's 50.000 is fifty, that of others fifty thousand. */
const MAYBE_THOUSANDS = /^\s*[1-9]\d{0,2}\.\d{3}\s*$/;
/** One fiftieth of a millimetre is nobody's length: "1/50" is a scale, written with another sign. */
const BARE_FRACTION = /^\s*\d+\s*\/\s*\d+\s*$/;
const BLANK_BEFORE_THOUSANDS = /(?<=\d)\s(?=\d{3}(?!\d))/g;

/** A scale that is typed in one go, "1:50" or `1/4" = 1'`, as its two lengths; null for a single length. */
export function splitTypedScale(text: string, former: DrawingUnit): [sheet: ScaleSideText, real: ScaleSideText] | null {
  const [, before, sign, after] = WHOLE_SCALE.exec(text) ?? [];
  if (before === undefined || sign === undefined || after === undefined) return null;
  if (sign === ":") {
    return [
      { text: before, unit: "mm" },
      { text: after, unit: "mm" },
    ];
  }
  const sheetUnit = unitInText(before) ?? "mm";
  return [
    { text: before, unit: sheetUnit },
    { text: after, unit: unitInText(after) ?? former },
  ];
}

/** In its unit; null when it can't be read for certain. */
export function sideLength({ text, unit }: ScaleSideText): number | null {
  if (MAYBE_THOUSANDS.test(text) || (BARE_FRACTION.test(text) && !isImperialUnit(unit))) return null;
  const typed = text.replace(BLANK_BEFORE_THOUSANDS, "");
  const plain = positiveNumber(typed);
  if (plain !== null) return plain;
  const metres = parseLengthText(typed, unit);
  return metres === null ? null : Number((metres / metresPerUnit[unit]).toPrecision(12));
}

/** The scale of two lengths, under the name that it has in the list of scales. */
export function typedScale(sheet: ScaleSideText, real: ScaleSideText): DrawingScale | null {
  const [sheetLength, realLength] = [sideLength(sheet), sideLength(real)];
  if (!sheetLength || !realLength) return null;
  const isSame = (preset: DrawingScale) =>
    preset.pageUnit === sheet.unit &&
    preset.worldUnit === real.unit &&
    preset.pageValue * realLength === preset.worldValue * sheetLength;
  return imperialScalePresets.find(isSame) ?? customScale(sheetLength, sheet.unit, realLength, real.unit);
}
