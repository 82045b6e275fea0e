import type { FontSpec } from "./fontSpec";
import { standardTextWidth } from "./standardWidth";

/** Gives a width in points. */
export type TextMeasurer = (text: string, font: FontSpec) => number;

let installed: TextMeasurer | null = null;

/** The page puts its canvas in front of the built-in metrics; null takes it away again. */
export function setTextMeasurer(measurer: TextMeasurer | null): void {
  installed = measurer;
}

/** What a function gives by the built-in metrics alone: the same on every machine. */
export function withBuiltInWidths<Result>(measure: () => Result): Result {
  const measurer = installed;
  installed = null;
  try {
    return measure();
  } finally {
    installed = measurer;
  }
}

/** The width in points: by the installed measurer, or by the built-in metrics where it has no usable answer. */
export function textWidth(text: string, font: FontSpec): number {
  if (text === "" || font.size <= 0) return 0;
  return measuredWidth(text, font) ?? standardTextWidth(text, font);
}

function measuredWidth(text: string, font: FontSpec): number | null {
  try {
    const width = installed?.(text, font);
    return width !== undefined && Number.isFinite(width) && width >= 0 ? width : null;
  } catch {
    return null; // the built-in metrics answer in its place
  }
}
