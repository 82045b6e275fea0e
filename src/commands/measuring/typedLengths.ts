import { calibratedScale, type DrawingScale, metresPerPoint } from "@quorvel/measure/scales/drawingScale";
import { type DrawingUnit, parseLengthText, plainLengthText } from "@quorvel/measure/scales/lengthText";
import { parseUnitName } from "@quorvel/measure/units/parse";
import { metresPerUnit, unitSystem } from "@quorvel/measure/units/units";

export const calibrationUnits: readonly DrawingUnit[] = ["mm", "cm", "m", "in", "ft", "yd"];

/** Also of a length that isn't typed to its end: "5' 6 1/". */
const FEET = /'|\d\s*(?:ft|feet|foot)/;
const UNIT_AFTER_NUMBER = /\d[.\s]*([^\d.,/\s-].*)$/;

/** The unit that a person typed with a length; null for a bare number. */
export function unitInText(typed: string): DrawingUnit | null {
  const text = plainLengthText(typed);
  if (FEET.test(text)) return "ft";
  const unit = parseUnitName(UNIT_AFTER_NUMBER.exec(text)?.[1]);
  // Points measure paper, never the world.
  return unit === "pt" || unit === "ft-in" ? null : unit;
}

/** In metres. */
export function parseLengthInput(
  typed: string,
  system: "metric" | "imperial",
  unit?: DrawingUnit | null,
): number | null {
  return parseLengthText(typed, unit ?? (system === "imperial" ? "ft" : "m"));
}

export interface TypedLength {
  readonly metres: number | null;
  readonly unit: DrawingUnit;
  /** The scale that makes the length on the page, in points, measure as much. */
  readonly scale: DrawingScale | null;
}

export function knownLengthScale(typed: string, defaultUnit: DrawingUnit, pageLength: number): TypedLength {
  const unit = unitInText(typed) ?? defaultUnit;
  const metres = parseLengthText(typed, defaultUnit);
  return { metres, unit, scale: metres === null ? null : calibratedScale(pageLength, metres, unitSystem(unit)) };
}

/** What people are told of a length that can't be read. */
export function unreadLengthText(typed: string): string {
  const text = typed.trim();
  const pointed = text.replace(
    /^(\d+|\d{1,3}(?:\.\d{3})+),(\d+)/,
    (_, whole: string, decimals: string) => `${whole.replaceAll(".", "")}.${decimals}`,
  );
  if (pointed !== text) return `Decimals take a point: ${pointed}`;
  const ungrouped = text.replace(/^([1-9]\d{0,2})\.(\d{3})$/, "$1$2");
  if (ungrouped !== text) return `Type ${ungrouped} without a point, or with other decimals.`;
  const [, one, ratio] = /^(\d+)\s*\/\s*(\d+)$/.exec(text) ?? [];
  if (ratio) return `Type a scale as ${one}:${ratio}`;
  return `Type a length above 0, such as 5 m or 12' 6".`;
}

/** A comma parts thousands here, as in all fields: tells those who may have meant decimals. Null for all other lengths. */
export function thousandsText(typed: string, unit: DrawingUnit): string | null {
  const [, thousands, rest] = /^([1-9]\d{0,2}),(\d{3})(?![\d.,])/.exec(typed.trim()) ?? [];
  if (!thousands || unit === "mm") return null; // so many millimetres are a usual length
  return `This is ${thousands}${rest} ${unit}. Decimals take a point: ${thousands}.${rest}`;
}

/** The ratios of drawings that people measure on: others mostly come from millimetres taken for metres. */
const USUAL_RATIOS = { least: 1, most: 10_000 };

/** Asks about a scale that hardly any drawing has; null for all others. */
export function unusualScaleText(scale: DrawingScale): string | null {
  const ratio = metresPerPoint(scale) / metresPerUnit.pt;
  if (ratio >= USUAL_RATIOS.least && ratio <= USUAL_RATIOS.most) return null;
  return "Few drawings have such a scale. Is the unit right?";
}

export function lengthPlaceholder(unit: DrawingUnit, takesFractions: boolean): string {
  if (takesFractions && unit === "ft") return "12' 6 1/2\"";
  return takesFractions && unit === "in" ? '6 1/2"' : "Length";
}

export function calibrationPrompt(isDrawn: boolean): string {
  return isDrawn ? "Type its real length." : "Click both ends of a length you know.";
}
