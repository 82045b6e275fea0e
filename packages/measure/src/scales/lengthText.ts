import { formatLength } from "../units/format";
import { plainFractions } from "../units/fractionGlyphs";
import { parseNumberText, parseUnitName } from "../units/parse";
import { convertLength, metresPerUnit } from "../units/units";

export type DrawingUnit = keyof typeof metresPerUnit;

const FEET_AND_INCHES =
  /^([\d.,]+)\s*(?:'|ft(?:\.(?!\d))?|feet|foot)\s*(?:-\s*)?(?:([\d.,/][\d.,/\s-]*)(?:"|in|inch|inches)?)?$/;
const NUMBER_AND_UNIT = /^([\d.,/\s-]+)([^\d.,/\s-].*)$/;
/** In "2 500" and, as the Swiss write it, "2'500"; the text may still go on to "2'500 mm". */
const THOUSANDS_MARKS = /(?<=\d)[\s'](?=\d{3}(?![\d"/]))/g;
const GROUPED_DIGITS = /(?<![\d.,])[1-9]\d{0,2}(?:,\d{3})+(?![\d,])/g;

/** Reads a length as people type it, in metres; `bareUnit` is the unit of a number without one. */
export function parseLengthText(text: string, bareUnit: DrawingUnit): number | null {
  const plain = plainLengthText(text);
  const metres = parseFeetAndInches(plain) ?? parseSingleLength(plain, bareUnit);
  return metres !== null && metres > 0 ? metres : null;
}

/** In plain signs and small letters, without the full stop of "6 in.", and with no more than commas between thousands. */
export function plainLengthText(text: string): string {
  return plainSigns(text)
    .toLowerCase()
    .replace(/(?<=[a-z])\.$/, "")
    .replace(THOUSANDS_MARKS, "");
}

/** The text with plain fractions and quotes, however a person or a text program wrote them. */
export function plainSigns(text: string): string {
  return plainFractions(text)
    .trim()
    .replace(/[‘’′´]/g, "'")
    .replace(/[“”″]|''/g, '"');
}

function parseFeetAndInches(text: string): number | null {
  const match = FEET_AND_INCHES.exec(text);
  if (!match) return null;
  const feet = parseTypedNumber(match[1]);
  const inches = parseTypedNumber(match[2] ?? "0");
  return feet === null || inches === null ? null : feet * metresPerUnit.ft + inches * metresPerUnit.in;
}

function parseSingleLength(text: string, bareUnit: DrawingUnit): number | null {
  const match = NUMBER_AND_UNIT.exec(text);
  const value = parseTypedNumber(match ? match[1] : text);
  const unit = match ? parseUnitName(match[2]) : bareUnit;
  // Points measure paper, never the world.
  if (value === null || unit === null || unit === "ft-in" || (match && unit === "pt")) return null;
  return value * metresPerUnit[unit];
}

/** Also takes "1,250 1/2" and a number whose decimals are still to come ("5."); any other comma leaves no number. */
function parseTypedNumber(text: string): number | null {
  const ungrouped = text.replace(GROUPED_DIGITS, (digits) => digits.replaceAll(",", ""));
  return parseNumberText(ungrouped.trim().replace(/(?<=\d)\.$/, ""));
}

/** 1.0287 m gives `3'-4 1/2"`. */
export function formatFeetInchesFromMetres(metres: number): string {
  if (!Number.isFinite(metres)) return "";
  return formatLength(
    convertLength(metres, "m", "ft"),
    "ft-in",
    { display: "fraction", denominator: 16 },
    { thousandsSymbol: "" },
  );
}
